// Reads descriptors. Kinds use this class to read their parts in ConstructTD.
#pragma once
#include "types/core/variants/JQDataReader.h"
#include <vector>

// The reader keeps all types read so far, and later types refer to them by index. An index that doesn't exist is an
// error, and so is a type that nests too deeply or contains too many others.
class TDDataReader : public JQDataReader {
public:
    // Room reserved at once for a list, whatever length the data give: that length may be wrong, and nearly all lists
    // are shorter.
    static constexpr uint32_t kMostlyEnough = 64;

    using JQDataReader::JQDataReader;
    explicit TDDataReader(JQDataReader* outer) : JQDataReader(outer) {}  // continues at the outer reader's position

    // Each returns null after an error. The returned references are valid until the next type is added.
    const TDImpPtr& AddType(const TDImpPtr& td);
    const TDImpPtr& GetTypeByIndex(int32_t index);
    const TDImpPtr& ReadTypeRef() { return GetTypeByIndex(ReadVariableSizeField()); }
    TDImpPtr ReadTDImpPtr() { return ReadTypeRef(); }
    TDR ReadTDR() { return TDR(ReadTypeRef()); }

    void ReadTypes();       // reads a count and then that many types
    // Reads a list of types and returns the one marked as the result, or null if none is marked.
    TDR ReadOneTypeList();

    void ForgetReferences() { m_reach = {}; m_references.count = 0; }  // call before reading the same type again

    // The indices that the type being read has referred to so far. `count` goes on beyond kMost, but only the first
    // kMost are stored.
    struct References {
        static constexpr uint32_t kMost = 8;
        uint32_t count = 0;
        int32_t places[kMost];
    };
    const References& GetReferences() const { return m_references; }
    const TDImp* TypeAt(int32_t index) const { return uint32_t(index) < m_types.size() ? m_types[index].td.Get() : nullptr; }

private:
    // The size of a type with all types that it refers to: how deeply they are nested, and how many types a walk
    // through them visits.
    struct Reach {
        uint32_t depth = 0;
        uint64_t types = 0;
    };
    struct Type {
        TDImpPtr td;
        Reach reach;
    };

    std::vector<Type> m_types;
    Reach m_reach;  // of the type that is being read
    References m_references;
};

// Reads one type with its label and typedef, checks it in and adds it to the reader's types. If the type can't be
// read, returns null and the reader has an error.
const TDImpPtr& UnFlattenListOfTypes(TDDataReader* reader);
