// Writes attributes as they are in a record, and reads them from such bytes.
#pragma once
#include "types/core/saved/FlatBytes.h"
#include "types/core/saved/TDDataReader.h"
#include "types/core/saved/TDDataWriter.h"
#include <gtest/gtest.h>

// Writing uses this version and reading takes it by default, so the two fit together.
constexpr uint32_t kNow = 0x10008000;

inline std::string AttributeDigits(const TDAttributeImp& attribute)
{
    HandleOutputBuf buffer(0);
    TDDataWriter writer(&buffer, kNow, GetNonSwappingEndianizer());
    EXPECT_EQ(attribute.FlattenTDPartsForSaving(&writer), kNoErr);
    const UHandle flat = buffer.GetHandle(false);
    return DigitsOf(*flat, DSGetHandleSize(flat));
}

// Passes neither writer nor index, so it suits only attributes that find their size without them.
inline int32_t FlatSizeOf(const TDAttributeImp& attribute)
{
    int32_t size = 0;
    EXPECT_EQ(attribute.GetFlatSizeForSaving(&size, nullptr, nullptr), kNoErr);
    return size;
}

inline MgErr ReadAttribute(TDAttributeImp& attribute, const char* digits, uint32_t version = kNow)
{
    // Has to outlive the buffer, which is given a pointer into it.
    std::string bytes = BytesOf(digits);
    MemInputBuf buffer(bytes.data(), bytes.size());
    JQDataOptions options(version);
    TDDataReader reader(&options, &buffer, GetNonSwappingEndianizer(), 0);
    const MgErr err = attribute.ConstructAttr(&reader);
    // An error of the attribute comes first. Otherwise the error of the reader counts, which
    // covers a failed read that the attribute didn't report itself.
    return err ? err : reader.GetError();
}
