// Damages the bytes of a sound file: cuts them off at each length, and then changes each single byte. The short run takes only each
// 13th place.
#pragma once
#include "support/Sequences.h"

enum class Damage { kCutOff, kChanged };

// Calls tryBytes(damaged, kind) for each damage.
template <class Try> void ForEachDamage(const std::string& sound, Try tryBytes)
{
    const size_t step = SoakTime() ? 1 : 13;
    for (size_t length = 0; length < sound.size() && !testing::Test::HasFailure(); length += step) {
        SCOPED_TRACE(std::to_string(length) + " of " + std::to_string(sound.size()) + " bytes");
        tryBytes(sound.substr(0, length), Damage::kCutOff);
    }
    Sequence sequence(1);
    for (size_t at = 0; at < sound.size() && !testing::Test::HasFailure(); at += step) {
        std::string damaged = sound;
        damaged[at] = char(damaged[at] ^ (1 + sequence.Below(255)));
        SCOPED_TRACE("byte " + std::to_string(at) + " is " + std::to_string(uint8_t(damaged[at])));
        tryBytes(damaged, Damage::kChanged);
    }
}
