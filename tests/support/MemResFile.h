// A resource file in memory, until the end of the scope.
#pragma once
#include "files/resources/ResourceManager.h"
#include "support/ZBlock.h"
#include "types/core/saved/FlatBytes.h"
#include <gtest/gtest.h>

class MemResFile {
public:
    MemResFile()
    {
        ResFile* file = nullptr;
        EXPECT_EQ(ResFileFactory::RCreateMemFile(&file, MakeQuadChar("JQIN"), MakeQuadChar("JQIN")), kNoErr);
        m_refnum = RMapResFile(file);
    }
    ~MemResFile() { EXPECT_EQ(RCloseFile(m_refnum), kNoErr); }
    MemResFile(const MemResFile&) = delete;
    MemResFile& operator=(const MemResFile&) = delete;

    int32_t Refnum() const { return m_refnum; }
    void Add(QuadChar type, const std::string& bytes, int32_t id = 0)
    {
        UHandle handle = nullptr;
        ASSERT_EQ(DSCopyBlockToHandle(&handle, bytes.data(), bytes.size()), kNoErr);
        ASSERT_EQ(RAdd(handle, m_refnum, type, id, nullptr), kNoErr);
    }
    void AddZ(QuadChar type, const char* digits, int32_t id = 0) { Add(type, ZBlock(BytesOf(digits)), id); }

private:
    int32_t m_refnum;
};
