// Reads typed data and descriptors from a stream of flattened data.
#pragma once
#include "text/BinDataReader.h"

class JQContext;

class JQDataReader : public BinDataReader {
public:
    // The version is that of the data. Options are for the readers of the kinds.
    JQDataReader(InputBuf* buffer, uint32_t version, const JQContext* context, const Endianizer* endianizer, int32_t options)
        : BinDataReader(buffer, endianizer), m_version(version), m_context(context), m_options(options)
    {
    }
    virtual uint32_t GetVersion() const { return m_version; }
    virtual const JQContext* GetContext() const { return m_context; }
    virtual int32_t GetOptions() const { return m_options; }

private:
    uint32_t m_version;
    const JQContext* m_context;
    int32_t m_options;
};
