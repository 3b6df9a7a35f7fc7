#pragma once

#include "CStore.h"

namespace zelStore {

// Values that the next run finds again. They lie in the registry.
void KeepValue(const StoreKey& key, const ConfigData& value);
ConfigData ReadKeptValue(const StoreKey& key);

}  // namespace zelStore
