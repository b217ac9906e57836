// A sound file's bytes, damaged in all ways that one place allows: cut off at each length, then with each single byte changed. The
// short run takes each 13th place only.
#pragma once
#include "support/Sequences.h"

enum class Damage { kCutOff, kChanged };

// tryBytes(damaged, kind)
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
