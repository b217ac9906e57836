// Remembers which descriptor a record of a type list gave, so that an equal record need not be built again.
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

// The cache holds nothing while unused descriptors are collected, or it would keep them alive.
void SetGarbageCollectingTDs(bool collecting);

// Passes over the parts of a record, as its kind does in ConvertTDIndicesToTDImpPtrs. Equal bytes mean equal
// descriptors only once every place in the type list is exchanged for the descriptor there.
class FlatDataCacheHelper : public JQDataReader {
public:
    // The key holds the record's bytes.
    FlatDataCacheHelper(TDDataReader* types, InputBuf* record, std::string* key)
        : JQDataReader(types->GetDataOptions(), record, types->GetEndianizer(), 0), m_types(types), m_key(key)
    {
    }
    void ConvertTypeRef();  // passes over a reference to another type

private:
    TDDataReader* m_types;
    std::string* m_key;
};

// One record's way through the cache. Made when the reader stands behind the record's type code word.
class InterfaceFlatCache {
public:
    // codeAndFlags: what a saved type begins with: its TDTypeCode in the low byte, and flags above.
    InterfaceFlatCache(TDDataReader* reader, uint32_t recordEnd, uint16_t codeAndFlags);
    TDImpPtr LookUpFlatData();          // passes over a record that is known; null for others
    void Remember(const TDImpPtr& tdOrNone);  // when the record has been read

private:
    TDDataReader* m_reader;
    uint32_t m_end;
    std::string m_key;  // empty: of no use to the cache
};
