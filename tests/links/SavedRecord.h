// Builds the records of references as files contain them, by version.
#pragma once
#include "core/memory/MemoryManager.h"
#include "linker/TestGraph.h"
#include "types/core/saved/TMTypeList.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"

constexpr uint32_t kToday = 0x10008000;

// Collects the bytes of one record and reads them back. Name and Typed return the record so that
// calls can be chained; further fields go through writer, in the order in which the info class
// reads them.
class Record {
public:
    explicit Record(uint32_t version) : writer(&m_buffer, version, GetNonSwappingEndianizer()) {}

    Record& Name(const std::string& name)
    {
        // The alignment belongs to the format: four bytes before the name, two before the path.
        writer.Align(4);
        EXPECT_EQ(NameOf(name).Flatten(&writer), kNoErr);
        writer.Align(2);
        PathRef path = UnixPath("/c/" + name);
        writer.WritePath(&path);
        return *this;
    }
    Record& Typed(const std::string& name)  // writes the whole name, no type, and no information about the library
    {
        Name(name).writer.WriteU32(0);
        writer.WriteU16(0);
        writer.WriteZeros(24);
        return *this;
    }
    template <class Info> MgErr Read(Info* info, const char* refer = "Lib:Unit")
    {
        // The buffer keeps the handle, so nothing is disposed of here.
        const UHandle bytes = m_buffer.GetHandle(false);
        MemInputBuf input(*bytes, DSGetHandleSize(bytes));
        JQDataOptions options(&m_types, nullptr, writer.GetVersion(), false, false);
        JQDataReader reader(&options, &input, GetNonSwappingEndianizer(), 0);
        const MgErr err = info->UnFlatten(&reader, Ident(refer));
        // A successful read must use up every byte. An info class that skips or forgets a field
        // fails here even if it returns kNoErr.
        EXPECT_TRUE(err || input.GetBytesRead() == input.GetSize());
        return err;
    }

private:
    HandleOutputBuf m_buffer{64};
    TMTypeList m_types;

public:
    // Declared after m_buffer, because members are built in the order of their declaration and the
    // writer is given the buffer.
    JQDataWriter writer;
};
