#pragma once

#include "CKivMem.h"

namespace torva {

class CKivAlignedMem : public CKivMem {
public:
    using CKivMem::CKivMem;
};

}  // namespace torva
