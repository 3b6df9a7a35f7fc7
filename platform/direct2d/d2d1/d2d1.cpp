#include "d2d1.h"

// Brings in the library behind this one, where its functions are found.
[[gnu::used]] static const auto g_create_factory = &D2D1CreateFactory;
