#include "host/HostFixture.h"
#include "core/ByteOrder.h"
#include "external/ExtCode.h"
#include "external/Installed.h"
#include "files/paths/PathFlatten.h"
#include "files/resources/ResFile.h"
#include "links/external/CINLinkObj.h"
#include <fstream>

namespace {

std::string Word(uint32_t word) { return {reinterpret_cast<const char*>(&word), 4}; }  // this machine is big-endian
std::string WithSize(const std::string& text) { return Word(uint32_t(text.size())) + text; }
std::string Flat(const char* file)
{
    PathRef path(PathRef::kAbsolute);
    path.Append("lib");
    if (*file)
        path.Append(file);
    std::string flat(FFlattenPath(&path, nullptr), '\0');
    (void)FFlattenPath(&path, flat.data());
    return flat;
}

class CodeDownloads : public HostTest {
protected:
    CodeDownloads()
    {
        EXPECT_EQ(InitExtCode(), kNoErr);
        std::ifstream in(std::string(TEST_OBJECTS "/node.o"), std::ios::binary);
        m_code = {std::istreambuf_iterator<char>(in), {}};
    }
    Host::Message Ask(int32_t opCode, const std::string& data)
    {
        host.SendCommand(opCode, data);
        return host.ReceiveMessage();
    }
    static std::string Image(const std::string& name, bool isFile, const std::string& content, uint32_t channel = 77)
    {
        std::string text = char(name.size()) + name;
        text.resize(256);
        return Word(channel) + Word(isFile) + text + Word(0) + WithSize(content);
    }
    std::string FileWith(const std::string& name)
    {
        ResFile* file = nullptr;
        EXPECT_EQ(ResFileFactory::RCreateMemFile(&file, MakeQuadChar("JQSB"), MakeQuadChar("JQSB")), kNoErr);
        const int32_t refnum = RMapResFile(file);
        const std::string text = char(name.size()) + name;
        for (const QuadChar type : {MakeQuadChar("JQSB"), MakeQuadChar("PLAT")})
            EXPECT_EQ(file->RAddPtr(m_code.data(), int32_t(m_code.size()), type, 1, reinterpret_cast<ConstPStr>(text.data())), kNoErr);
        UHandle bytes = nullptr;
        EXPECT_EQ(file->RGetMemFileHandle(&bytes), kNoErr);
        const std::string content(reinterpret_cast<char*>(*bytes), DSGetHandleSize(bytes));
        DSDisposeHandle(bytes);
        EXPECT_EQ(RCloseFile(refnum), kNoErr);
        return content;
    }
    LinkObj* Node(const char* name) const
    {
        return LinkObjFindByName(LinkIdentity(QualifiedName(std::string(name)), m_context, nullptr), CINLinkObj::kType);
    }

    Host& host = ConnectAndEstablish();
    std::string m_code;
};

}  // namespace

TEST_F(CodeDownloads, MakeNodes)
{
    const std::string bare = Image("bare", false, WithSize(m_code));
    for (const std::string& image : {bare, bare, Image("filed", true, FileWith("filed"))}) {
        const Host::Message answer = Ask(kOpDownLoadJQSB, image);
        EXPECT_EQ(answer.header.opCode, kOpDownLoadedJQSBAck);
        EXPECT_EQ(answer.header.error, kNoErr);
        EXPECT_EQ(answer.header.hostChannel, 77u);
    }
    for (const char* name : {"bare", "filed"}) {
        ASSERT_TRUE(Node(name)) << name;
        EXPECT_EQ(Node(name)->RemoveNoRecurse(), kNoErr);
    }
}

TEST_F(CodeDownloads, RefuseWhatIsNoCode)
{
    EXPECT_EQ(Ask(kOpDownLoadJQSB, Image("a", false, WithSize(m_code), 0)).header.error, 74);
    const std::string whole = Image("a", false, WithSize(m_code)), file = Image("a", true, FileWith("b"));
    for (const std::string& image : {std::string(), whole.substr(0, 100), whole.substr(0, 272), whole.substr(0, whole.size() / 2), file,
                                     file.substr(0, 300), Image("a", false, ""), Image("a", true, "x"), Image("a", false, WithSize("code"))})
        EXPECT_NE(Ask(kOpDownLoadJQSB, image).header.error, kNoErr) << image.size();
    EXPECT_FALSE(Node("a"));
}

TEST_F(CodeDownloads, TellWhichLibrariesCanBeLoaded)
{
    InstallModule("plain.out");
    const Host::Message answer = Ask(kOpTestDLLLoadable, Word(3) + Flat("plain.out") + Flat("none.out") + Flat(""));
    EXPECT_EQ(answer.header.opCode, kOpTestDLLLoadableAck);
    ASSERT_EQ(answer.tail.size(), 16u);
    EXPECT_EQ(answer.tail.substr(0, 4), Word(3));
    EXPECT_NE(answer.tail.substr(4, 4), Word(0));
    EXPECT_EQ(answer.tail.substr(8), Word(0) + Word(0));
    EXPECT_EQ(Ask(kOpTestDLLLoadable, Word(0)).tail, Word(0));
    EXPECT_EQ(Ask(kOpTestDLLLoadable, Word(0xFFFFFFFF) + "PTH0\xFF\xFF\xFF").tail, Word(0));
}
