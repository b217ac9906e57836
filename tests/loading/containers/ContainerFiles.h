// Container files on the test's disk, and short ways to look into them.
#pragma once
#include "files/paths/PathFunctions.h"
#include "loading/containers/ArchiveEdit.h"
#include "loading/containers/ArchiveFiles.h"
#include "loading/containers/Containers.h"
#include "loading/containers/Zip.h"
#include "support/FileMeanings.h"
#include "support/SettingsServices.h"
#include "support/TempRoot.h"
#include "support/Texts.h"
#include "support/ZipImage.h"
#include "text/strings/StringUtils.h"
#include <fstream>
#include <gtest/gtest.h>

// Gives tests a temporary disk with the folders c and c/tmp, and the settings that the path
// functions need. Paths are written as the engine sees them, such as /c/a.brx; the helpers turn
// them into paths on the host.
class ContainerTest : public testing::Test {
protected:
    ContainerTest() { SetMeaningsOfFiles({{"JQAR", "brx"}, {"JQSC", "jqsc"}, {"JQIN", "kq"}}); }
    // Archives opened by path may still be open for later use. They are closed here, before the
    // members are destroyed and the disk with them.
    ~ContainerTest() override { CloseArchiveFiles(); }

    static PathRef PathOf(const std::string& text) { return PathRef(text, PathRef::kStringUnix); }
    // The leading slash is cut off because joining a host path with an absolute one would drop the
    // host's part: /c/x has to become c/x below the root. The stream closes at the end of the
    // statement, so the file is complete on return.
    void Put(const std::string& path, const std::string& bytes) { std::ofstream(m_root.HostPath() / path.substr(1)) << bytes; }
    // A file that doesn't exist gives an empty string.
    std::string Get(const std::string& path)
    {
        std::ifstream file(m_root.HostPath() / path.substr(1));
        return {std::istreambuf_iterator<char>(file), {}};
    }
    // Writes the image of an open resource file, which stays open; the caller closes it.
    void PutResFile(const std::string& path, int32_t refnum)
    {
        UHandle image = nullptr;
        ASSERT_EQ(RGetResFile(refnum)->RGetMemFileHandle(&image), kNoErr);
        Put(path, TextOf(image));
    }

    // Reads the bytes of a file inside or outside of a container.
    static std::string Read(const FilePlace& place)
    {
        UHandle contents = nullptr;
        const MgErr err = place.Read(&contents);
        return err ? "error " + std::to_string(err) : TextOf(contents);
    }
    // Returns the handle's text, and disposes of the handle.
    static std::string TextOf(UHandle data)
    {
        // No handle gives "none", which differs from the empty text of an empty handle.
        const std::string text = data ? std::string(reinterpret_cast<char*>(*data), DSGetHandleSize(data)) : "none";
        DSDisposeHandle(data);
        return text;
    }
    // The new handle passes to the caller, which adds it to a file or disposes of it.
    static UHandle HandleOf(const std::string& text)
    {
        UHandle handle = nullptr;
        EXPECT_EQ(DSCopyBlockToHandle(&handle, text.data(), text.size()), kNoErr);
        return handle;
    }

    // Adds a text file to the archive, and returns its number.
    static int32_t AddText(int32_t archive, const std::string& name, const std::string& text, uint32_t flags = 0)
    {
        int32_t id = 0;
        // The fixed times 20 and 10 are those that tests expect back as modified and created.
        EXPECT_EQ(ArchiveAddMemoryFile(archive, HandleOf(text), PText(name), {20, 10, MakeQuadChar("TEXT"), 0x10008000, false, ArchiveAddFlags(flags)}, &id, nullptr), kNoErr);
        return id;
    }
    // Writes an archive to the disk that contains these texts as a.txt, b.txt and so on.
    void PutArchive(const std::string& path, std::initializer_list<const char*> texts)
    {
        int32_t archive = 0;
        ASSERT_EQ(ArchiveCreateInMemory(&archive), kNoErr);
        std::string name = "a.txt";
        for (const char* text : texts) {
            AddText(archive, name, text);
            // Counts up the first letter, so a.txt is followed by b.txt; this gives letters for up
            // to 26 texts.
            name[0]++;
        }
        PutResFile(path, archive);
        RCloseFile(archive);
    }

    // The folders are made while the member is constructed, so they exist before the settings and
    // a derived test's constructor need them.
    struct Disk : TempRoot {
        Disk() { std::filesystem::create_directories(HostPath() / "c/tmp"); }
    };
    Disk m_root;
    SettingsServices m_services;
};

// Receives a directory's listing and owns both handles. They start empty and are filled by the
// listing call; an entry in names belongs to the record at the same index.
struct Listing {
    Listing() : names(NewHandleOf<CPStr>()), records(NewHandleOf<ContainedFileType>()) {}
    ~Listing()
    {
        DSDisposeHandle(names);
        DSDisposeHandle(records);
    }
    // Joins the names with single spaces in the listing's order, so b, C and a give "b C a".
    std::string Names() const
    {
        std::string all;
        for (int32_t i = 0; i < (*names)->count; i++)
            all += (i ? " " : "") + StdStringFromPStr(CPStrIndex(names, i));
        return all;
    }
    CPStrHandle names;
    ContainedFileType** records;
};
