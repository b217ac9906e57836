// The types of the last type lists, by their records. Each unit brings the same few again, and to build one, find its equal and let it go
// again takes far longer than to see that it is the same.
#pragma once
#include "types/core/saved/TDDataReader.h"
#include <array>
#include <span>

// One record's way. Made when the reader stands behind the record's type code word.
class KnownRecord {
public:
    KnownRecord(TDDataReader* reader, uint32_t recordEnd, uint16_t codeAndFlags);
    TDImpPtr Find() const;                     // passes over a record that is known; null for others
    void Remember(const TDImpPtr& tdOrNone) const;  // when the record has been read

private:
    static constexpr uint32_t kWords = 16, kHead = 2;
    using Key = std::array<uint32_t, kWords>;  // word and length, the version, the bytes
    struct Known;
    static Known gKnown[];

    uint32_t Hash() const;
    static std::span<Known> RowOf(uint32_t hash);
    bool IsSame(const Known& known) const;

    TDDataReader* m_reader;
    uint32_t m_end, m_left = 0;  // of the record; what follows the word
    uint32_t m_words = 0;        // of the key; 0: such a record can't be known
    Key m_key;
};
