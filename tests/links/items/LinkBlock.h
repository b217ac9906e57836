// Builds a block of link records, part by part, in the form of files of any version.
#pragma once
#include "links/items/ItemKinds.h"
#include "links/StandardKinds.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"
#include "units/graph/LinkedUnits.h"

// Blocks get this version unless a test names another. It lies above both limits in Name, so names
// then end with four zero bytes.
constexpr uint32_t kNewestFile = 0x10008000;

// The parts return the block, so a record is one chain that starts with Begin. Read or Finish
// comes last and once, because Finish appends the closing tag.
class LinkBlock {
public:
    explicit LinkBlock(uint32_t version = kNewestFile) : writer(&m_buffer, version, GetNonSwappingEndianizer())
    {
        // The header is a tag of 2 bytes, a type of 4 and 4 zeros. The count thus lies at offset
        // 10, where Finish fills it in; a change here must change that offset too.
        writer.WriteI16(1);
        writer.Write4Char(kKQLinkObjType);
        writer.WriteZeros(4);
        writer.WriteI32(0);  // the count is filled in later
    }

    // -- The parts of records
    LinkBlock& Begin(QuadChar kind)
    {
        // Tag 2 opens a record, as 1 opens the block and 3 closes it. Records written without
        // Begin would be missing from the count.
        m_count++;
        writer.WriteI16(2);
        writer.Write4Char(kind);
        return *this;
    }
    LinkBlock& Name(const std::string& name, const std::string& path = "")
    {
        // What follows the path depends on the version: nothing at 0x08002184, one zero byte at
        // 0x08506018, four at kNewestFile.
        constexpr uint32_t kLastWithoutCount = 0x08502024, kFirstLongCount = 0x08602031;
        Align(4).FlatName(name).Align(2).Path(path);
        if (writer.GetVersion() > kLastWithoutCount)
            writer.WriteZeros(writer.GetVersion() < kFirstLongCount ? 1 : 4);
        return *this;
    }
    LinkBlock& TypedName(const std::string& name, const std::string& path = "") { return Name(name, path).Zeros(2 + 24); }
    LinkBlock& OldTypedName(const std::string& name)
    {
        writer.WritePStrFromNarrow(name, 2);
        Zeros(4 + 2).Path("");  // no offsets, no type
        writer.Align(2);
        return Zeros(12);
    }
    LinkBlock& FlatName(const std::string& name)
    {
        EXPECT_EQ(NameOf(name).Flatten(&writer), kNoErr);
        return *this;
    }
    LinkBlock& Path(const std::string& path)
    {
        // An empty text stands for the empty path and doesn't go through UnixPath.
        PathRef its = path.empty() ? PathRef() : UnixPath(path);
        writer.WritePath(&its);
        return *this;
    }
    LinkBlock& Text(const std::string& text) { return writer.WriteLStrFromNarrow(text), *this; }
    // Writes the bytes alone, without the length that Text puts in front.
    LinkBlock& Raw(const std::string& bytes) { return writer.WriteBytes(bytes.data(), bytes.size()), *this; }
    LinkBlock& Number(uint32_t number) { return writer.WriteU32(number), *this; }
    LinkBlock& Align(uint32_t n) { return writer.Align(n), *this; }
    LinkBlock& Zeros(uint32_t n) { return writer.WriteZeros(n), *this; }

    // -- The whole block
    UHandle Finish()
    {
        writer.WriteI16(3);
        // The caller owns this handle and must dispose of it, as Read does with AutoDSHandle.
        const UHandle block = m_buffer.GetHandle(true);
        WriteBE(*block + 10, m_count);
        return block;
    }
    MgErr Read(LinkObj* refer, LoadState* load = nullptr)
    {
        const AutoDSHandle<UHandle> block(Finish());
        // Passing on the writer's version keeps the layout that was written and the one that is
        // read the same.
        return Read(block, writer.GetVersion(), refer, load);
    }
    static MgErr Read(UHandle block, uint32_t version, LinkObj* refer, LoadState* load = nullptr)
    {
        TMTypeList types;
        JQDataOptions options(&types, nullptr, version, false, false);
        // Declared outside the condition, since load points into it until the references are read.
        std::optional<LoadState> own;
        if (!load)
            load = &own.emplace(refer->Identity(), LoadStateFlags::kNoDialog);
        return refer->UnFlattenRefs(&options, block, load);
    }

private:
    static void WriteBE(uint8_t* to, int32_t value)
    {
        // The highest byte goes first: a count of 3 becomes 0, 0, 0, 3.
        for (int i = 0; i < 4; i++)
            to[i] = uint8_t(value >> (24 - 8 * i));
    }

    // Must stay above writer. Members are built in the order of their declaration, and writer gets
    // the address of this buffer.
    HandleOutputBuf m_buffer{256};
    int32_t m_count = 0;

public:
    JQDataWriter writer;
};

// Units that get their references from such blocks.
class LinkBlocks : public LinkedUnits {
protected:
    LinkBlocks()
    {
        RegisterLinkRefKinds(StandardLinkRefKinds());
        RegisterItemLinkRefKinds();
    }
    // One call takes back both the standard kinds and the item kinds.
    ~LinkBlocks() override { UnregisterLinkRefKinds(); }

    // Gives null if the reference is of another kind than Ref.
    template <class Ref> static Ref* RefOf(Gexon* unit, int32_t index = 0) { return dynamic_cast<Ref*>(unit->m_linkObj->GetRefs().At(index)); }
};
