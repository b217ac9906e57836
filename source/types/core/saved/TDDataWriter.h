// Writes descriptors to a stream. Each one is written once, after the descriptors that it refers to. Kinds use this
// class to write their parts.
#pragma once
#include "types/core/variants/JQDataWriter.h"
#include <unordered_map>

class TDDataWriter : public JQDataWriter {
public:
    using JQDataWriter::JQDataWriter;

    // Returns the index under which an equal descriptor was written, or -1 if there is none yet.
    int32_t GetTypeIndex(const TDImp* td) const;
    // Adds a written descriptor to the table and stores its index in *index. `index` may be null. Returns kArgErr if
    // the descriptor is null.
    [[nodiscard]] MgErr AddType(const TDImpPtr& td, OrNull<int32_t*> index);
    int32_t GetNumTypes() const { return m_types.size(); }

    // Writes a size or an index: 2 bytes for values below 0x8000, otherwise 4. A negative value is an error.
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
