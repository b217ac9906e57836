#include "context/IPaths.h"
#include "linker/LinkerImports.h"
#include "linker/TestGraph.h"
#include "loading/XMLFileLocator.h"
#include "support/TempRoot.h"
#include <fstream>

namespace {

constexpr QuadChar kZip = MakeQuadChar("JQZP");

// "/a.zip" holds one file, and units are looked for in "/libs".
class OneZip final : public IPaths, public IContainedFiles {
public:
    OneZip()
    {
        Component<IPaths>::Provide(this);
        Component<IContainedFiles>::Provide(this);
    }
    ~OneZip() override
    {
        Component<IContainedFiles>::Provide(nullptr);
        Component<IPaths>::Provide(nullptr);
    }
    int32_t FExistsUseContainer(ConstPath path, QuadChar* kind, JQContext* context) override
    {
        if (!path->IsEqual(UnixPath("/a.zip/Lib.xml"), kExactCase))
            return IPaths::FExistsUseContainer(path, kind, context);
        return *kind = kZip, int32_t(kFileThere);
    }
    MgErr Read(QuadChar container, const LinkIdentity&, UHandle* contents) override
    {
        EXPECT_EQ(container, kZip);
        *contents = DSNewHandle(5);
        return kNoErr;
    }
    std::vector<PathRef> KQSearchPaths() override { return {UnixPath("/libs")}; }
};

class XMLFileLocatorTest : public LinkGraphTest {
protected:
    TempRoot m_root;
    OneZip m_zip;
};

}  // namespace

TEST_F(XMLFileLocatorTest, OpensTheFileWhereverItIs)
{
    std::filesystem::create_directory(m_root.HostPath() / "libs");
    std::ofstream(m_root.HostPath() / "libs/Lib.xml") << "<Library/>";
    LoadState load(LinkIdentity(), LoadStateFlags::kNoDialog);
    XMLFileLocator locator(Ident("Lib.xml", "/old/Lib.xml"), 0, &load);
    ASSERT_EQ(locator.LocateFile(), kNoErr);
    AutoDSHandle<UHandle> contents;
    ASSERT_EQ(locator.ReadContents(contents.Slot()), kNoErr);
    EXPECT_EQ(DSGetHandleSize(contents), 10);
    AutoDSHandle<UHandle> again;
    EXPECT_EQ(locator.ReadContents(again.Slot()), kNotFoundErr);
    EXPECT_TRUE(locator.GetIdentity().GetPath()->IsEqual(UnixPath("/libs/Lib.xml"), kExactCase));
}

TEST_F(XMLFileLocatorTest, ReadsAFileInAnother)
{
    LoadState load(LinkIdentity(), LoadStateFlags::kNoDialog);
    XMLFileLocator locator(Ident("Lib.xml", "/a.zip/Lib.xml"), 0, &load);
    ASSERT_EQ(locator.LocateFile(), kNoErr);
    AutoDSHandle<UHandle> contents;
    ASSERT_EQ(locator.ReadContents(contents.Slot()), kNoErr);
    EXPECT_EQ(DSGetHandleSize(contents), 5);
}
