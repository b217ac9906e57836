// Remembers which descriptor was built from a record of a type list, so that an equal record needn't be built again.
#pragma once
#include "types/core/saved/TDDataReader.h"
#include <string>

inline constinit bool gEnableFlatTypeCache = false;

class FlattenedTypeCache {
public:
    [[nodiscard]] static MgErr Init();
    static void Uninit();
    static void Clear();
};

// Call with true before unused descriptors are collected, and with false afterwards. In between the cache stays
// empty, as it would keep descriptors alive.
void SetGarbageCollectingTDs(bool collecting);

// Skips the parts of a record, as its kind does in ConvertTDIndicesToTDImpPtrs, and builds the record's cache key.
// Equal bytes mean equal descriptors only after each index into the type list has been replaced by the descriptor at
// that index.
class FlatDataCacheHelper : public JQDataReader {
public:
    // `key` holds the record's bytes.
    FlatDataCacheHelper(TDDataReader* types, InputBuf* record, std::string* key)
        : JQDataReader(types->GetDataOptions(), record, types->GetEndianizer(), 0), m_types(types), m_key(key)
    {
    }
    void ConvertTypeRef();  // skips a reference to another type

private:
    TDDataReader* m_types;
    std::string* m_key;
};

// Looks up and stores one record in the cache. Create it when the reader has just read the record's type code word.
class InterfaceFlatCache {
public:
    // `codeAndFlags` is the first word of a saved type: its TDTypeCode in the low byte, flags in the high byte.
    InterfaceFlatCache(TDDataReader* reader, uint32_t recordEnd, uint16_t codeAndFlags);
    // Skips a known record and returns its descriptor. Returns null for other records.
    TDImpPtr LookUpFlatData();
    void Remember(const TDImpPtr& tdOrNone);  // call after the record was read

private:
    TDDataReader* m_reader;
    uint32_t m_end;
    std::string m_key;  // empty if the record can't be cached
};
