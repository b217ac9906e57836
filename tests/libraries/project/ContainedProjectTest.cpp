/*
 * Opens projects that live inside container files, by the same kind of path as ordinary files. The
 * fixture starts the linker before a test and stops it afterwards, and Open leaves its result in
 * m_document. One test reads entries of a zip, the other a packed library whose description names
 * its own type.
 */
#include "libraries/project/ProjectDocument.h"
#include "linker/TestGraph.h"
#include "loading/containers/Containers.h"
#include "loading/containers/ContainerFiles.h"
#include "loading/containers/PackedLibraryPaths.h"

class ContainedProjectTest : public ContainerTest {
protected:
    ContainedProjectTest() { InitLinker(); }  // the linker knows which libraries are loaded
    ~ContainedProjectTest() override { UninitLinker(); }

    MgErr Open(const char* path)
    {
        const PathRef file = PathOf(path);
        return OpenProjectDataFromPath(m_document.Out(), &file, true);
    }
    InterfacePtr<IjqProjectData> m_document;
};

TEST_F(ContainedProjectTest, ReadsFilesInZips)
{
    // An Item without attributes and an empty entry are both corrupt, whereas an absent entry is
    // not found.
    Put("/c/a.zip", ZipImage().Add("a.jqproj", "<Project/>").Add("bad.jqproj", "<Project><Item/></Project>").Add("empty.jqproj", "").Bytes());
    EXPECT_EQ(Open("/c/a.zip/a.jqproj"), kNoErr);
    EXPECT_EQ(Open("/c/a.zip/bad.jqproj"), kCorruptErr);
    EXPECT_EQ(Open("/c/a.zip/empty.jqproj"), kCorruptErr);
    EXPECT_EQ(Open("/c/a.zip/none.jqproj"), kNotFoundErr);
}

TEST_F(ContainedProjectTest, APackedLibraryDescribesItself)
{
    int32_t refnum = 0;
    ASSERT_EQ(ArchiveCreateInMemory(&refnum), kNoErr);
    const std::string zip = ZipImage().Add(kEmbeddedDescription, "<Library><Wiglet/></Library>").Scrambled();
    ASSERT_EQ(RAdd(HandleOf(zip), refnum, kZipResource, 0, nullptr), kNoErr);
    PutResFile("/c/Motor.jqlibp", refnum);
    // The library is opened by its path after this, when the archive in memory is closed.
    RCloseFile(refnum);
    ASSERT_EQ(Open("/c/Motor.jqlibp"), kNoErr);
    _jqProjectDataType type;
    EXPECT_EQ(m_document->GetType(&type), kYesResult);
    EXPECT_EQ(type, kLibraryElement);
}
