// Units that a development host has sent have no file here: for those who show their panels from elsewhere a copy is kept. Main loop.
#pragma once
#include "components/Forward.h"
#include <span>

[[nodiscard]] MgErr KeepKQImage(const Gexon* unit, std::span<const uint8_t> file);  // instead of an older one. kMemErr
[[nodiscard]] MgErr CopyKQImage(const Gexon* unit, UHandle* file);  // a new handle. kNotFoundErr, kMemErr
void ForgetKQImage(const Gexon* unit);
