// Writes typed data and descriptors to a stream of flattened data.
#pragma once
#include "text/BinDataWriter.h"

class JQDataWriter : public BinDataWriter {
public:
    using BinDataWriter::BinDataWriter;
    virtual uint32_t GetVersion() const = 0;
};
