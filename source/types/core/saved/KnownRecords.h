// A cache of the types in the last type lists, found by their records. Most units contain the same few types.
// Recognising a record is much faster than building its type, finding the equal one in the dictionary and deleting
// the new one.
#pragma once
#include "types/core/saved/TDDataReader.h"
#include <array>
#include <span>

// Looks up and stores one record in the cache. Create it when the reader has just read the record's type code word.
class KnownRecord {
public:
    KnownRecord(TDDataReader* reader, uint32_t recordEnd, uint16_t codeAndFlags);
    // Skips a known record and returns its type. Returns null for other records.
    TDImpPtr Find() const;
    void Remember(const TDImpPtr& tdOrNone) const;  // call after the record was read

private:
    static constexpr uint32_t kWords = 16, kHead = 2;
    using Key = std::array<uint32_t, kWords>;  // consists of the type code word and the length, the version, and the record's bytes
    struct Known;
    static Known gKnown[];

    uint32_t Hash() const;
    static std::span<Known> RowOf(uint32_t hash);
    bool IsSame(const Known& known) const;

    TDDataReader* m_reader;
    // The end of the record, and the number of bytes after its type code word.
    uint32_t m_end, m_left = 0;
    uint32_t m_words = 0;        // length of the key; 0 if the record can't be cached
    Key m_key;
};
