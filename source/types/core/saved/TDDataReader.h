// Reads descriptors. A kind reads its parts with it, in ConstructTD.
#pragma once
#include "types/core/variants/JQDataReader.h"
#include <vector>

// Its types are those read so far, in their order; later ones refer to them by their place. A place that does
// not exist is an error, and so is a type that reaches too far.
class TDDataReader : public JQDataReader {
public:
    // Nearly all lists are shorter: they get their room at once. What data say of a longer one may be wrong.
    static constexpr uint32_t kMostlyEnough = 64;

    using JQDataReader::JQDataReader;
    explicit TDDataReader(JQDataReader* outer) : JQDataReader(outer) {}  // reads on where the other one stands

    // References hold until the next type is added. Each is null after an error.
    const TDImpPtr& AddType(const TDImpPtr& td);
    const TDImpPtr& GetTypeByIndex(int32_t index);
    const TDImpPtr& ReadTypeRef() { return GetTypeByIndex(ReadVariableSizeField()); }
    TDImpPtr ReadTDImpPtr() { return ReadTypeRef(); }
    TDR ReadTDR() { return TDR(ReadTypeRef()); }

    void ReadTypes();       // a count, then so many types
    TDR ReadOneTypeList();  // these, and which one of them is meant, if any

    void ForgetReferences() { m_reach = {}; m_references.count = 0; }  // before a type is read once more

    // The places that the type which is being read has referred to so far, as far as there is room for them.
    struct References {
        static constexpr uint32_t kMost = 8;
        uint32_t count = 0;
        int32_t places[kMost];
    };
    const References& GetReferences() const { return m_references; }
    const TDImp* TypeAt(int32_t index) const { return uint32_t(index) < m_types.size() ? m_types[index].td.Get() : nullptr; }

private:
    // How far a type reaches through others: how deep they nest, and how many a walk through it meets.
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

// Reads one type with its label and typedef, checks it in and adds it to the reader's types. The result is
// null, and the reader has an error, when it cannot be read.
const TDImpPtr& UnFlattenListOfTypes(TDDataReader* reader);
