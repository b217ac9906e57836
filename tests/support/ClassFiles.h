// Writes class libraries to the test's disk, each with the control that holds its private data:
//
//   ClassFile pump("Pump.jqclass", TDRCluster(TDWCluster("data") << TDWInt32("speed")));
//   pump.parent = "Machine.jqclass";
//   pump.members = {{"start.kq", true}, {"helper.kq"}};
//   pump.Write();  // to /c/Pump.jqclass
//
// Call SetMeaningsOfClassFiles first. The members are units that a test makes, or copies to the folder of the library.
#pragma once
#include "core/ByteOrder.h"
#include "core/memory/AutoDeletor.h"
#include "files/paths/PathRef.h"
#include "files/resources/ResourceManager.h"
#include "hyx/BinaryText.h"
#include "linker/graph/LinkIdentity.h"
#include "platform/FileSystem.h"
#include "support/FileMeanings.h"
#include "text/streams/Endianizer.h"
#include "text/streams/OutputBuf.h"
#include "types/core/saved/TDFlatten.h"
#include "types/core/saved/TMTypeList.h"
#include "types/core/variants/JQDataWriter.h"
#include "types/core/variants/JqVariant.h"
#include "types/kinds/containers/TDBlock.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/NumericArrayTDs.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDVoid.h"
#include "types/kinds/texts/TDString.h"
#include <cstring>
#include <fstream>
#include <gtest/gtest.h>
#include <zlib.h>

constexpr uint32_t kClassFileVersion = 0x10008000;

inline void SetMeaningsOfClassFiles()
{
    SetMeaningsOfFiles({{"LIBR", "jqlib"}, {"JQIN", "kq"}, {"LIBP", "jqlibp"}, {"CLIB", "jqclass"}, {"JQCC", "ctl"}, {"JQSC", "jqsc"}});
}

// Returns the flattened data that `write` writes.
template <class Write> std::string FlatBytes(Write write)
{
    HandleOutputBuf buffer{256};
    JQDataWriter writer(&buffer, kClassFileVersion, GetNonSwappingEndianizer());
    write(writer);
    EXPECT_EQ(writer.GetError(), kNoErr);
    const AutoDSHandle<UHandle> bytes(buffer.GetHandle(true));
    return {reinterpret_cast<const char*>(*bytes.Get()), DSGetHandleSize(bytes)};
}

// A control without compiled code. Its type and values are in tags, as in a file from a build.
class PrivateDataControl {
public:
    // The type has to be a cluster. Without values, the control has those of the type.
    explicit PrivateDataControl(const TDR& type, const void* values = nullptr) : m_type(type), m_values(values) {}

    std::string links = NoLinks();  // what it refers to: the classes that the data contain

    // Returns the bytes of the control's file.
    std::string Image() const
    {
        const PathRef path("/c/control.tmp", PathRef::kStringUnix);
        const std::string host = std::string(RootFolder()) + "/c/control.tmp";
        int32_t refnum = 0;
        EXPECT_EQ(RCreateFile(&path, true, MakeQuadChar("JQCC"), MakeQuadChar("JQCC"), 0666), kNoErr);
        EXPECT_EQ(ROpenFile(&path, kFMReadWrite, &refnum, nullptr, nullptr), kNoErr);
        for (const auto& [type, id, bytes] : Resources()) {
            UHandle handle = nullptr;
            EXPECT_EQ(DSCopyBlockToHandle(&handle, bytes.data(), bytes.size()), kNoErr);
            EXPECT_EQ(RAdd(handle, refnum, type, id, nullptr), kNoErr);
        }
        EXPECT_EQ(RCloseFile(refnum), kNoErr);
        std::ifstream file(host, std::ios::binary);
        const std::string image((std::istreambuf_iterator<char>(file)), {});
        std::remove(host.c_str());
        return image;
    }

private:
    struct Resource {
        QuadChar type;
        int32_t id;
        std::string bytes;
    };

    static std::string Packed(const std::string& plain)
    {
        uLongf size = compressBound(plain.size());
        std::string block(4 + size, '\0');
        WriteBE32(block.data(), plain.size());
        EXPECT_EQ(compress(reinterpret_cast<Bytef*>(&block[4]), &size, reinterpret_cast<const Bytef*>(plain.data()), plain.size()), Z_OK);
        block.resize(4 + size);
        return block;
    }
    static std::string Taken(UHandle handle)
    {
        const AutoDSHandle<UHandle> bytes(handle);
        return bytes ? std::string(reinterpret_cast<const char*>(*bytes.Get()), DSGetHandleSize(bytes)) : "";
    }
    static std::string FlatList(JQDataOptions options, const TMTypeList& list, const int32_t* words)
    {
        UHandle handle = nullptr;
        EXPECT_EQ(FlattenListOfTypes(&options, &list, words, &handle, false, nullptr), kNoErr);
        return Taken(handle);
    }
    static std::string Header()
    {
        constexpr uint32_t kStrictTypedef = 0x300000, kNeedsCompile = 0x2000, kControlKind = 6;
        std::string header(136, '\0');
        for (const auto& [place, word] : {std::pair<int, uint32_t>(0, kClassFileVersion), {4, kStrictTypedef}, {24, kNeedsCompile}, {28, 1}, {32, 0x00010000 | kControlKind}, {36, 0xFFFFFFFF}})
            WriteBE32(&header[place], word);
        return header;
    }
    static std::string NoLinks()
    {
        return FlatBytes([](JQDataWriter& writer) {
            writer.WriteI16(1);
            writer.Write4Char(MakeQuadChar("JQCC"));
            writer.WriteZeros(8);
            writer.WriteI16(3);
        });
    }
    std::string Tags() const
    {
        const std::string type = FlatBytes([&](JQDataWriter& writer) { writer.WriteTD(m_type); });
        AutoDSHandle<LStrHandle> text(reinterpret_cast<LStrHandle>(DSNewHandle(4 + type.size())));
        (*text.Get())->cnt = type.size();
        std::memcpy((*text.Get())->str, type.data(), type.size());
        const int32_t size = m_type.DataSize();
        return FlatBytes([&](JQDataWriter& writer) {
            writer.WriteI32(3);
            WriteTag(writer, "JQClassPrivateDataTypeDesc", text.Slot(), GetStringTD());
            WriteTag(writer, "JQClassPrivateDataDfltDataSize", &size, GetiL());
            WriteTag(writer, "JQClassPrivateDataDfltData", m_values, m_type);
        });
    }
    static void WriteTag(JQDataWriter& writer, const char* name, const void* value, const TDR& type)
    {
        JqVariant variant;
        EXPECT_EQ(variant.SetContents(value, type), kNoErr);
        writer.WriteLStrFromNarrow(name);
        WriteJqVariant(&writer, &variant);
    }
    std::vector<Resource> Resources() const
    {
        constexpr int32_t kHeaderSize = 516, kNoDefaults = 0x800;
        TMTypeList types;
        EXPECT_EQ(types.AddTD(TDRBlock(TDWBlock(kHeaderSize, nullptr)).GetTDImpPtr()), kNoErr);
        EXPECT_EQ(types.AddTD(GetVoidTD().GetTDImpPtr()), kNoErr);
        const TMTypeList entries(types);
        EXPECT_EQ(types.AddTD(m_type.GetTDImpPtr()), kNoErr);
        const int32_t words[] = {0, kNoDefaults};
        JQDataOptions byPlace(&types, nullptr, kClassFileVersion, false, false);
        UHandle pane = nullptr;
        EXPECT_EQ(FlattenSingleTD(&byPlace, m_type, &pane, nullptr), kNoErr);
        std::string version(4, '\0');
        WriteBE32(version.data(), kClassFileVersion);
        return {{MakeQuadChar("JQSR"), 0, Header()},
                {MakeQuadChar("vers"), 4, version},
                {MakeQuadChar("VCTP"), 0, Packed(FlatList(JQDataOptions(kClassFileVersion), types, nullptr))},
                {MakeQuadChar("TM80"), 0, Packed(FlatList(JQDataOptions(&types, nullptr, kClassFileVersion, false, false), entries, words))},
                {MakeQuadChar("CONP"), 0, Taken(pane)},
                {MakeQuadChar("KQTS"), 0, Tags()},
                {MakeQuadChar("LIkq"), 0, links}};
    }

    const TDR m_type;
    const void* const m_values;
};

struct ClassMember {
    std::string name;
    bool isDynamic = false;
    int32_t scope = 1;  // public
    std::string more = "";   // further properties of the member's item
    std::string folder = "";  // such as "sub/", relative to the library's folder
};

class ClassFile {
public:
    explicit ClassFile(const std::string& itsName, const TDR& data = TDRCluster(TDWCluster("data")), const void* values = nullptr)
        : name(itsName), image(PrivateDataControl(data, values).Image())
    {
    }

    const std::string name;
    std::string image;   // file of the private data control, or empty
    std::string parent;  // name of a library in the same folder, which may belong to another library; or empty
    std::string library;  // the packed library that contains both, or empty
    std::vector<ClassMember> members;
    std::string more;    // further properties and items of the library

    std::string Text() const
    {
        std::string text = "<?xml version='1.0' encoding='UTF-8'?><JQClass JQVersion='10008000'>" + more;
        if (!library.empty())
            text += Property("FQ.Lib.ContainingLib", "Str", library);
        if (!image.empty())
            text += Property("FQ.JQClass.FlattenedPrivateDataCTL", "Bin", Binary(image));
        if (!parent.empty())
            text += Property("FQ.JQClass.ParentClassLinkInfo", "Bin", Binary(ParentLinkInfo()));
        text += Item(name.substr(0, name.rfind('.')) + ".ctl", "Class Private Data", "");
        for (const ClassMember& member : members)
            text += Item(member.name, "KQ",
                         Property("FQ.ClassItem.IsStaticMethod", "Bool", member.isDynamic ? "false" : "true") +
                             Property("FQ.LibItem.Scope", "Int", std::to_string(member.scope)) + member.more,
                         "../" + member.folder + member.name);
        return text + "</JQClass>";
    }
    void Write() const { std::ofstream(HostPath()) << Text(); }
    std::string HostPath() const { return std::string(RootFolder()) + "/c/" + name; }
    std::string Path() const { return "/c/" + name; }

    static std::string Property(const std::string& key, const std::string& type, const std::string& value)
    {
        return "<Property Name='" + key + "' Type='" + type + "'>" + value + "</Property>";
    }
    static std::string Item(const std::string& itsName, const std::string& type, const std::string& contents, const std::string& url = "")
    {
        return "<Item Name='" + itsName + "' Type='" + type + "'" + (url.empty() ? "" : " URL='" + url + "'") + ">" + contents + "</Item>";
    }
    // Returns the form in which a class's file keeps the connector pane of a member.
    static std::string PaneBytes(const TDR& type)
    {
        TMTypeList types;
        if (type) {
            EXPECT_EQ(types.AddTD(type.GetTDImpPtr()), kNoErr);
        }
        JQDataOptions options(kClassFileVersion);
        UHandle handle = nullptr;
        EXPECT_EQ(FlattenListOfTypes(&options, &types, nullptr, &handle, false, nullptr), kNoErr);
        const AutoDSHandle<UHandle> bytes(handle);
        return {reinterpret_cast<const char*>(*bytes.Get()), DSGetHandleSize(bytes)};
    }
    // Returns the form in which projects keep bytes: an array in a variant, flattened, as text.
    static std::string Binary(const std::string& bytes)
    {
        AutoDSHandle<UHandle> array(DSNewHandle(4 + bytes.size()));
        const int32_t count = bytes.size();
        std::memcpy(*array.Get(), &count, 4);
        std::memcpy(*array.Get() + 4, bytes.data(), count);
        JqVariant variant;
        EXPECT_EQ(variant.SetContents(array.Slot(), GetUbyt1DTD()), kNoErr);
        const std::string flat = FlatBytes([&](JQDataWriter& writer) { WriteJqVariant(&writer, &variant); });
        fq::hyx::String text;
        fq::hyx::EncodeBinaryText(text, flat.data(), flat.size());
        std::string escaped;
        for (const char c : std::string(text.c_str()))
            escaped += c == '<' ? "&lt;" : c == '>' ? "&gt;" : c == '&' ? "&amp;" : std::string(1, c);
        return escaped;
    }

private:
    LinkIdentity Identity(const std::string& its) const
    {
        const PathRef path("/c/" + (library.empty() ? "" : library + "/") + its.substr(its.rfind(':') + 1), PathRef::kStringUnix);
        QualifiedName whole;
        EXPECT_EQ(whole.FromString(its), kNoErr);
        if (!library.empty()) {
            EXPECT_EQ(whole.InsertPart(library, 0), kNoErr);
        }
        return LinkIdentity(whole, nullptr, &path);
    }
    std::string ParentLinkInfo() const
    {
        return FlatBytes([&](JQDataWriter& writer) {
            const LinkIdentity own = Identity(name);
            EXPECT_EQ(Identity(parent).Flatten(&writer, &own), kNoErr);
        });
    }
};
