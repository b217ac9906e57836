// Writes descriptors, each one once, after those it refers to. A kind writes its parts with it.
#pragma once
#include "types/core/variants/JQDataWriter.h"
#include <unordered_map>

class TDDataWriter : public JQDataWriter {
public:
    using JQDataWriter::JQDataWriter;

    int32_t GetTypeIndex(const TDImp* td) const;  // of an equal descriptor; -1: none has been written yet
    // Enters a descriptor that has been written; its index goes to *index, unless that is null. kArgErr: null
    [[nodiscard]] MgErr AddType(const TDImpPtr& td, OrNull<int32_t*> index);
    int32_t GetNumTypes() const { return m_types.size(); }

    // Sizes and indices take 2 bytes, from 0x8000 on 4. Negative ones are an error.
    // value: from 0; others are refused.
    uint32_t WriteVariableSizeField(int32_t value);
    static int32_t GetVariableSizeFieldSize(int32_t value) { return value > INT16_MAX ? 4 : 2; }

private:
    struct Hash {
        using is_transparent = void;
        size_t operator()(const TDImp* td) const { return td->GetHashValue(); }
        size_t operator()(const TDImpPtr& td) const { return td->GetHashValue(); }
    };
    struct Same {
        using is_transparent = void;
        bool operator()(const TDImpPtr& a, const TDImpPtr& b) const { return a == b || a->IsSameAs(*b); }
        bool operator()(const TDImp* a, const TDImpPtr& b) const { return a == b.Get() || a->IsSameAs(*b); }
    };

    std::unordered_map<TDImpPtr, int32_t, Hash, Same> m_types;
};
