// Reads typed data and descriptors from a stream of flattened data.
#pragma once
#include "text/BinDataReader.h"

class JQContext;
class TDR;

class JQDataReader : public BinDataReader {
public:
    using BinDataReader::BinDataReader;
    virtual uint32_t GetVersion() const = 0;
    virtual const JQContext* GetContext() const = 0;
    virtual int32_t GetOptions() const = 0;
};
