// Writes typed data and descriptors to a stream of flattened data.
#pragma once
#include "text/BinDataWriter.h"

class JQDataWriter : public BinDataWriter {
public:
    // The version is the one to write for.
    JQDataWriter(OutputBuf* buffer, uint32_t version, const Endianizer* endianizer) : BinDataWriter(buffer, endianizer), m_version(version) {}
    virtual uint32_t GetVersion() const { return m_version; }

private:
    uint32_t m_version;
};
