// Converts types and data to their flattened form, as hexadecimal digits, and back.
#pragma once
#include "types/core/saved/FlatBytes.h"
#include "types/core/saved/TDDataReader.h"
#include "types/core/saved/TDDataWriter.h"
#include <gtest/gtest.h>

constexpr uint32_t kThisVersion = 0x10008000;

// Returns the type's own record, without a type list around it.
inline std::string FlatRecord(const TDR& td, uint32_t version = kThisVersion)
{
    HandleOutputBuf buffer(0);
    TDDataWriter writer(&buffer, version, GetNonSwappingEndianizer());
    EXPECT_EQ(td.FlattenTDForSaving(&writer, nullptr), kNoErr);
    const UHandle flat = buffer.GetHandle(false);
    return DigitsOf(*flat, DSGetHandleSize(flat));
}

// Returns null for a damaged record.
inline TDR ReadRecord(const std::string& digits, uint32_t version = kThisVersion, bool mayBeLonger = false)
{
    const std::string bytes = BytesOf(digits.c_str());
    MemInputBuf buffer(bytes.data(), bytes.size());
    TDDataReader reader(&buffer, version, nullptr, GetNonSwappingEndianizer(), 0);
    const TDR td(UnFlattenListOfTypes(&reader));
    EXPECT_TRUE(mayBeLonger || reader.GetError() || buffer.GetBytesRead() == bytes.size()) << digits;
    return reader.GetError() ? TDR() : td;
}

inline std::string FlatData(const TDR& td, const void* data, int32_t count, uint32_t version = kThisVersion,
                            const Endianizer* order = GetNonSwappingEndianizer())
{
    HandleOutputBuf buffer(0);
    JQDataWriter writer(&buffer, version, order);
    const uint32_t written = writer.WriteData(td, data, count);
    const UHandle flat = buffer.GetHandle(false);
    EXPECT_EQ(written, uint32_t(DSGetHandleSize(flat)));
    return DigitsOf(*flat, DSGetHandleSize(flat));
}

// Returns the error. If `used` isn't null, it gets the number of bytes that were read.
inline MgErr ReadFlatData(const TDR& td, const char* digits, void* data, int32_t count, const Endianizer* order = GetNonSwappingEndianizer(),
                          int32_t* used = nullptr, uint32_t version = kThisVersion)
{
    const std::string bytes = BytesOf(digits);
    MemInputBuf buffer(bytes.data(), bytes.size());
    JQDataReader reader(&buffer, version, nullptr, order, 0);
    const int32_t read = reader.ReadData(td, data, count);
    if (used)
        *used = read;
    return reader.GetError();
}
