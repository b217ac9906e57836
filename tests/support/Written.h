// Returns the bytes that a piece of code writes to a stream.
#pragma once
#include "text/streams/BinDataWriter.h"
#include <gtest/gtest.h>
#include <string>

template <class Write> std::string Written(Write write)
{
    HandleOutputBuf output(256);
    BinDataWriter writer(&output, GetNonSwappingEndianizer());
    write(writer);
    EXPECT_EQ(writer.GetError(), kNoErr);
    return {reinterpret_cast<const char*>(*output.GetHandle(false)), output.GetBytesWritten()};
}
