// Routines that only some targets have. A pointer is null if this target lacks the routine.
#pragma once
#include "platform/TextConversion.h"

namespace fq::hyx::osdep {

struct RTSymbolLoader {
    decltype(&::MultiByteToWideChar) MultiByteToWideChar;
    decltype(&::WideCharToMultiByte) WideCharToMultiByte;

    static RTSymbolLoader& instance();  // looks the routines up on the first call
};

}  // namespace fq::hyx::osdep
