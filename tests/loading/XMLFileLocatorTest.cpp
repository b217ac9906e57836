/*
 * Checks that a locator finds an XML file and hands out its contents, whether the file lies in a
 * search folder or in a zip. A locator is made from a name and an expected path; LocateFile must
 * succeed before ReadContents gives the bytes.
 */
#include "context/ContextTesting.h"
#include "linker/LinkerImports.h"
#include "linker/TestGraph.h"
#include "loading/XMLFileLocator.h"
#include "support/TempRoot.h"
#include "support/ZipImage.h"
#include <fstream>

namespace {

struct Folders : IPaths {
    std::vector<PathRef> KQSearchPaths() override { return {UnixPath("/libs")}; }
};

class XMLFileLocatorTest : public LinkGraphTest {
protected:
    TempRoot m_root;
    const Provided<IPaths, Folders> m_folders;
};

}  // namespace

TEST_F(XMLFileLocatorTest, OpensTheFileWhereverItIs)
{
    std::filesystem::create_directory(m_root.HostPath() / "libs");
    // The stream is a temporary, so the file is closed and complete before the locator looks for
    // it.
    std::ofstream(m_root.HostPath() / "libs/Lib.xml") << "<Library/>";
    LoadState load(LinkIdentity(), LoadStateFlags::kNoDialog);
    // Nothing exists at /old/Lib.xml, so the file can be found only through the search folder.
    XMLFileLocator locator(Ident("Lib.xml", "/old/Lib.xml"), 0, &load);
    ASSERT_EQ(locator.LocateFile(), kNoErr);
    AutoDSHandle<UHandle> contents;
    ASSERT_EQ(locator.ReadContents(contents.Slot()), kNoErr);
    EXPECT_EQ(DSGetHandleSize(contents), 10);
    AutoDSHandle<UHandle> again;
    // The contents are handed out once; a second call must report an error instead of giving them
    // again.
    EXPECT_EQ(locator.ReadContents(again.Slot()), kNotFoundErr);
    // The identity now has the place where the file was found, not the expected one.
    EXPECT_TRUE(locator.GetIdentity().GetPath()->IsEqual(UnixPath("/libs/Lib.xml"), kExactCase));
}

TEST_F(XMLFileLocatorTest, ReadsAFileInAnother)
{
    std::ofstream(m_root.HostPath() / "a.zip") << ZipImage().Add("Lib.xml", "<a/>\n").Bytes();
    LoadState load(LinkIdentity(), LoadStateFlags::kNoDialog);
    XMLFileLocator locator(Ident("Lib.xml", "/a.zip/Lib.xml"), 0, &load);
    ASSERT_EQ(locator.LocateFile(), kNoErr);
    AutoDSHandle<UHandle> contents;
    ASSERT_EQ(locator.ReadContents(contents.Slot()), kNoErr);
    // The four characters of the tag and the line's end make 5 bytes.
    EXPECT_EQ(DSGetHandleSize(contents), 5);
}
