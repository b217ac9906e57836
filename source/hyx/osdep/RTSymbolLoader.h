// Routines that a target may have or lack; null when it lacks them.
#pragma once
#include "platform/TextConversion.h"

namespace fq::hyx::osdep {

struct RTSymbolLoader {
    decltype(&::MultiByteToWideChar) MultiByteToWideChar;
    decltype(&::WideCharToMultiByte) WideCharToMultiByte;

    static RTSymbolLoader& instance();  // looked up once
};

}  // namespace fq::hyx::osdep
