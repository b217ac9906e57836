// Writes descriptors, each one once, after those it refers to.
#pragma once
#include "types/core/JQDataWriter.h"
#include "types/core/TDRefPtr.h"

class TDDataWriter : public JQDataWriter {
public:
    using JQDataWriter::JQDataWriter;
    int32_t GetTypeIndex(const TDImp* td) const;  // -1: not written yet
    // Enters a descriptor that has been written; its index goes to *index, unless that is null.
    [[nodiscard]] MgErr AddType(const TDImpPtr& td, int32_t* index);
    uint32_t WriteVariableSizeField(int32_t value);  // sizes and indices: 2 bytes, or 4 from 0x8000 on
};
