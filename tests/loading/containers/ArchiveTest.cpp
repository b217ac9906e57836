/*
 * Checks archives: files kept as resources of one resource file, with a directory that maps names
 * to numbers. Most of the tests work on an archive in memory that is new for each test, and look
 * at it through lookup, listing and extraction. Some damage the stored data or the directory to
 * see which error comes back. The others write archives to the test's disk and reach the files in
 * them by path, where opened archives are shared between users and may be kept open.
 */
#include "core/ByteOrder.h"
#include "loading/containers/ArchiveComponent.h"
#include "loading/containers/ArchiveData.h"
#include "loading/containers/ContainerFiles.h"
#include "loading/containers/Libraryn.h"
#include "support/DebugLines.h"
#include "support/FailingFiles.h"
#include "support/ZBlock.h"

namespace {

// Owns an empty archive in memory, which is closed before the base class closes the archives
// opened by path.
class Archive : public ContainerTest {
protected:
    Archive() { EXPECT_EQ(ArchiveCreateInMemory(&m_archive), kNoErr); }
    ~Archive() { EXPECT_EQ(RCloseFile(m_archive), kNoErr); }

    // Gives an error as text, such as "error 15", so that one comparison covers both contents and
    // failures.
    std::string Extract(const std::string& name)
    {
        UHandle contents = nullptr;
        const MgErr err = ArchiveExtractResourceHandle(m_archive, PText(name), &contents);
        return err ? "error " + std::to_string(err) : TextOf(contents);
    }
    // Replaces the file's data.
    void Store(int32_t id, QuadChar type, const std::string& bytes)
    {
        UHandle old = nullptr;
        ASSERT_EQ(RGet(m_archive, kPlainData, id, &old), kNoErr);
        uint8_t name[256];
        ASSERT_EQ(RGetInfo(old, nullptr, nullptr, name), kNoErr);
        ASSERT_EQ(RRemove(old, m_archive), kNoErr);
        // RRemove took the resource out of the file, so its handle now has to be disposed of here.
        DSDisposeHandle(old);
        ASSERT_EQ(RAdd(HandleOf(bytes), m_archive, type, id, name), kNoErr);
    }

    int32_t m_archive = 0;
};

// Gives the number as four bytes, highest first: 9 becomes 00 00 00 09.
std::string Word(uint32_t value)
{
    std::string bytes(4, '\0');
    WriteBE32(bytes.data(), value);
    return bytes;
}

TEST_F(Archive, KeepsFilesUnderNamesAndNumbers)
{
    // Numbers are given in the order of adding, starting with 1.
    EXPECT_EQ(AddText(m_archive, "one", "first"), 1);
    EXPECT_EQ(AddText(m_archive, "three", "second", kAddTopLevel), 2);
    EXPECT_EQ(Extract("one"), "first");
    EXPECT_EQ(Extract("three"), "second");
    EXPECT_EQ(Extract("Three"), "error 15") << "names must be compared with upper and lower case";

    CFInfoRec info;
    ASSERT_EQ(ArcGetInfoRefNum(m_archive, GetADEntryForName(m_archive, PText("three")), &info), kNoErr);
    EXPECT_EQ(info.type, MakeQuadChar("TEXT"));
    // AddText passes the times 20 and 10, in this order: modified, then created.
    EXPECT_EQ(info.created, 10u);
    EXPECT_EQ(info.modified, 20u);
    int32_t flags = 0;
    // The bits of the last argument end up off although the one before contains them: 0x30 without
    // 0x20 leaves 0x10.
    EXPECT_EQ(ArcSetEntryFlags(m_archive, PText("three"), 0x30, 0x20), kNoErr);
    ASSERT_EQ(ArcGetEntryFlags(m_archive, PText("three"), &flags), kNoErr);
    EXPECT_EQ(flags, 0x10);
    // There is no such name, so the lookup gives no entry, and that result is passed on as it is.
    EXPECT_EQ(ArcGetInfoRefNum(m_archive, GetADEntryForName(m_archive, PText("two")), &info), kNotFoundErr);
}

// The directory's own lookup serves as the measure for the index. The names include two that
// differ only in case, some that are absent, and an empty one.
TEST_F(Archive, IsSearchedByItsIndexAsByItsDirectory)
{
    for (const char* const name : {"three", "one", "Three", "two"})
        (void)AddText(m_archive, name, name);
    ArchiveIndex index;
    for (const char* const name : {"one", "two", "Three", "three", "four", "", "zero"})
        EXPECT_EQ(index.Find(m_archive, PText(name)), GetADEntryForName(m_archive, PText(name))) << name;
    (void)AddText(m_archive, "four", "added later");
    // The index was used before this file was added. It must notice that the directory has
    // changed.
    EXPECT_TRUE(index.Find(m_archive, PText("four")));
}

TEST_F(Archive, ListsInOrder)
{
    AddText(m_archive, "b", "");
    AddText(m_archive, "C", "", kAddTopLevel);
    AddText(m_archive, "a", "");
    // Order 0 is that of adding. Orders 1 and 3 ignore case here: by character codes, C would come
    // before a.
    const std::pair<int32_t, const char*> orders[] = {{0, "b C a"}, {1, "a b C"}, {2, "C a b"}, {3, "a b C"}};
    for (const auto& [order, names] : orders) {
        Listing listing;
        ASSERT_EQ(ArcRefNumDirList(m_archive, listing.names, listing.records, nullptr, ListingOrder(order), 0), kNoErr);
        EXPECT_EQ(listing.Names(), names) << order;
    }
    Listing listing;
    // The pattern B* matches b, so patterns ignore case, unlike the lookup of a name.
    ASSERT_EQ(ArchiveDirList(m_archive, listing.names, listing.records, nullptr, kOrderAsStored, 0, PText("B*")), kNoErr);
    EXPECT_EQ(listing.Names(), "b");
    EXPECT_EQ((*listing.records)[0].id, 1);
    // The records must shrink to the one match, not keep room for the three files.
    EXPECT_EQ(DSGetHandleSize(listing.records), sizeof(ContainedFileType));
}

TEST_F(Archive, ReadsEveryStoredForm)
{
    const int32_t id = AddText(m_archive, "data", "x");
    struct StoredCase { const char* name; QuadChar type; std::string stored, text; };
    // In the packed form, a size is followed by a map with one bit per byte and then by the bytes
    // that aren't zero. Size 9 needs two map bytes: 05 sets bits 0 and 2, for a and b, and 01 sets
    // bit 8, for c. The map FF 01 asks for nine bytes where three are stored. For size FFFFFFFF,
    // rounding up to whole map bytes would overflow in 32 bits. The literals are split because a
    // hex escape would take the letters a, b and c as more digits.
    const StoredCase cases[] = {
        {"without zeros", kZeroPackedData, Word(9) + "\x05\x01" + "abc", std::string("a\0b\0\0\0\0\0c", 9)},
        {"zlib", kZlibData, ZBlock("packed packed packed"), "packed packed packed"},
        {"no size", kZeroPackedData, Word(0), "error 13"},
        {"bytes missing", kZeroPackedData, Word(9) + "\xFF\x01" + "abc", "error 74"},
        {"too large for its map", kZeroPackedData, Word(0xFFFFFFFF) + "abc", "error 74"},
        {"cut", kZlibData, "xy", "error 13"},
        {"damaged", kZlibData, Word(20) + "no zlib data", "error 74"},
    };
    for (const StoredCase& c : cases) {
        SCOPED_TRACE(c.name);
        Store(id, c.type, c.stored);
        DebugLines lines;
        EXPECT_EQ(Extract("data"), c.text);
        // Puts plain data back under the same number and name, because Store looks for kPlainData
        // in the next round.
        ASSERT_EQ(RemoveEntryResources(m_archive, id), kNoErr);
        ASSERT_EQ(RAdd(HandleOf("x"), m_archive, kPlainData, id, PText("data")), kNoErr);
    }
}

TEST_F(Archive, RefusesDirectoriesThatReachTooFar)
{
    AddText(m_archive, "one", "first");
    ArchiveDirectory directory;
    ASSERT_EQ(directory.Read(m_archive), kNoErr);
    // The header lies in the archive's own directory, not in a copy. So the false count also
    // affects the later lookup by name, which must find nothing rather than read behind the one
    // entry.
    directory.Header()->count = 2;
    EXPECT_EQ(directory.Read(m_archive), kCorruptErr);
    EXPECT_EQ(GetADEntryForName(m_archive, PText("one")), nullptr);
    // The pointer to the header must still work after the failed Read, since the right count is
    // restored through it.
    directory.Header()->count = 1;
    ADEntry* const last = GetADEntryForName(m_archive, PText("one"));
    ASSERT_NE(last, nullptr);
    uint8_t& length = const_cast<uint8_t&>(last->Name()[0]);
    // The name has 3 letters. 8 goes a little too far, and 255 is the most that a length byte can
    // hold.
    for (const int32_t tooLong : {8, 255}) {
        length = uint8_t(tooLong);
        EXPECT_EQ(directory.Read(m_archive), kCorruptErr) << "a name that continues behind the directory's end was accepted";
    }
    // With the right length the entry must be found at the same address, so the refused reads have
    // moved nothing.
    length = 3;
    EXPECT_EQ(GetADEntryForName(m_archive, PText("one")), last);
}

// The archive's menus can't be changed here. So a change that would affect a menu is refused, and changes nothing else.
TEST_F(Archive, ChangesNothingWhenAMenuWouldHaveTo)
{
    AddText(m_archive, "one", "first");
    // The name is taken, so this would replace the file.
    EXPECT_EQ(ArchiveAddMemoryFile(m_archive, HandleOf("other"), PText("one"), {0, 0, MakeQuadChar("TEXT"), 0, false, kAddPlain}, nullptr, nullptr),
              kNotSupportedErr);
    EXPECT_EQ(ArchiveRemoveFile(m_archive, PText("one")), kNotSupportedErr);
    // An absent file gives an error of its own, different from that of a refused removal.
    EXPECT_EQ(ArchiveRemoveFile(m_archive, PText("two")), kResourceNotFoundErr);
    EXPECT_EQ(Extract("one"), "first");

    // Starts as true, so that the call has to write the answer.
    bool exists = true;
    EXPECT_EQ(ExistsPALMEntry(m_archive, PText("one"), kUnitFileType, &exists), kNoErr);
    EXPECT_FALSE(exists);
    UHandle menu = nullptr;
    ASSERT_EQ(RGet(m_archive, MakeQuadChar("CPST"), -1, &menu), kNoErr);
    // Changes the menu in place through its resource handle, since the archive's functions refuse
    // to. Only now does the rename have a menu entry to work on.
    ASSERT_EQ(CPStrInsert(CPStrHandle(menu), PText("one"), 0), kNoErr);
    EXPECT_EQ(RenamePALMEntry(m_archive, kUnitFileType, PText("one"), PText("longer")), kNoErr);
    EXPECT_EQ(ExistsPALMEntry(m_archive, PText("longer"), kUnitFileType, &exists), kNoErr);
    EXPECT_TRUE(exists);
}

// Opening the same path twice gives one number with two users, so the archive closes with the
// second CloseArchive, not with the first.
TEST_F(Archive, StaysOpenForTheNextUser)
{
    PutArchive("/c/a.brx", {"first"});
    PutArchive("/c/b.brx", {"second"});
    // The 7 shows later that a refused OpenArchive leaves the caller's number alone.
    int32_t first = 0, again = 0, other = 0, unchanged = 7;
    ASSERT_EQ(OpenArchive(PathOf("/c/a.brx"), &first, kFMReadOnly), kNoErr);
    ASSERT_EQ(OpenArchive(PathOf("/c/a.brx"), &again, kFMReadOnly), kNoErr);
    EXPECT_EQ(first, again);
    DebugLines lines;
    // The first archive still has two users when another one is opened, which must give a warning
    // but no error.
    ASSERT_EQ(OpenArchive(PathOf("/c/b.brx"), &other, kFMReadOnly), kNoErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "Multiple people are referencing an archive being flushed."}}));
    // The archives here contain a.txt, so a lookup that finds nothing means that the number is no
    // longer open.
    const auto isOpen = [](int32_t refnum) { return GetADEntryForName(refnum, PText("a.txt")) != nullptr; };
    EXPECT_EQ(CloseArchive(first), kNoErr);
    EXPECT_TRUE(isOpen(first)) << "the archive was closed although it has another user";
    EXPECT_EQ(CloseArchive(again), kNoErr);
    EXPECT_FALSE(isOpen(first));

    // While caching is on, an archive stays open without a user; it is closed when caching stops.
    StartArcCaching();
    EXPECT_EQ(CloseArchive(other), kNoErr);
    EXPECT_TRUE(isOpen(other));
    StopArcCaching();
    EXPECT_FALSE(isOpen(other));
    EXPECT_EQ(OpenArchive(PathOf("/c/a.brx"), &unchanged, kFMReadWrite), kNotSupportedErr);
    EXPECT_EQ(unchanged, 7);
    EXPECT_EQ(OpenArchive(PathOf("/c"), &unchanged, kFMReadOnly), kNotFoundErr);
}

TEST_F(Archive, GivesFilesByPath)
{
    PutArchive("/c/a.brx", {"first", "second"});
    const PathRef inside = PathOf("/c/a.brx/b.txt"), out = PathOf("/c/out.txt");
    EXPECT_EQ(FindPlace(inside, nullptr).exists, kFileThere);
    EXPECT_EQ(FindPlace(PathOf("/c/a.brx/z.txt"), nullptr).exists, kNothingThere);
    QuadChar type = 0;
    ASSERT_EQ(ArchiveExtractFile(inside, &out, nullptr, &type), kNoErr);
    EXPECT_EQ(type, MakeQuadChar("TEXT"));
    EXPECT_EQ(Get("/c/out.txt"), "second");
    uint8_t text[256];
    // Other contents than those of the archived file, so that a move that wrote before it was
    // refused would be seen.
    Put("/c/out.txt", "mine");
    EXPECT_EQ(ArchiveMoveFile(inside, &out, text, kArchiveMove, &type), kNotSupportedErr);
    EXPECT_EQ(Get("/c/out.txt"), "mine") << "a failed move overwrote the target";
    EXPECT_EQ(FRemoveUseArc(inside), kNotSupportedErr);

    UHandle contents = nullptr;
    Put("/c/plain", "abc");
    ASSERT_EQ(ReadFileIntoHandle(PathOf("/c/plain"), &contents, true), kNoErr);
    // With true as the last argument, the bytes follow their length: 3 as four bytes, then abc, 7
    // bytes in total.
    EXPECT_EQ(TextOf(contents), Word(3) + "abc");
}

// Repeats the extraction with failures at different file steps, as if the disk were full, until
// one run succeeds.
TEST_F(Archive, LeavesWhatWasThereWhenACopyFails)
{
    PutArchive("/c/a.brx", {"first", "second"});
    const PathRef inside = PathOf("/c/a.brx/b.txt"), out = PathOf("/c/out.txt");
    ForEachFailingFileStep([&] {
        // The target is written anew in each run, because an earlier run may have replaced it.
        Put("/c/out.txt", "mine");
        const MgErr err = ArchiveExtractFile(inside, &out, nullptr, nullptr);
        // The faults must end before the target is read, or the check itself could fail.
        FileFaults::Stop();
        const std::string left = Get("/c/out.txt");  // must be all of the old file or all of the new one
        // The new contents are accepted even with an error, for a step that fails after the target
        // was replaced. The old contents are accepted only with one.
        EXPECT_TRUE(left == "second" || (err && left == "mine")) << err << left;
        return err == kNoErr;
    }, ENOSPC);
}

// Two large files are opened from the disk, others and those for which the disk has no room from memory.
TEST_F(Archive, OpensLargeFiles)
{
    int32_t image = 0, opened[4] = {};
    ASSERT_EQ(ArchiveCreateInMemory(&image), kNoErr);
    // The text alone has kMaxSizeInMemory bytes, so the archive around it is larger than that
    // limit.
    const std::string text(kMaxSizeInMemory, 'x');
    AddText(image, "big", text);
    UHandle file = nullptr;
    ASSERT_EQ(RGetResFile(image)->RGetMemFileHandle(&file), kNoErr);
    const int32_t id = AddText(m_archive, "large.brx", TextOf(file));
    // Half of the limit is less than the archive needs, so the first opening can't put it on the
    // disk. Of the three openings that follow, two can use the disk and the last has to use
    // memory.
    FileFaults::LimitDisk(kMaxSizeInMemory / 2);
    ASSERT_EQ(ArchiveExtractResource(m_archive, id, nullptr, &opened[0]), kNoErr);
    FileFaults::Stop();
    for (int32_t i = 1; i < 4; i++)
        ASSERT_EQ(ArchiveExtractResource(m_archive, id, nullptr, &opened[i]), kNoErr);
    for (int32_t refnum : opened) {
        UHandle contents = nullptr;
        EXPECT_EQ(ArchiveExtractResourceHandle(refnum, PText("big"), &contents), kNoErr);
        // Compares to a bool, so that a failure doesn't print the whole text.
        EXPECT_EQ(TextOf(contents) == text, true);
        RCloseFile(refnum);
    }
    RCloseFile(image);
}

TEST_F(Archive, IsManagedByPrograms)
{
    PutArchive("/c/a.brx", {"first", "second"});
    PathRef file = PathOf("/c/a.brx/B.TXT"), archive = PathOf("/c/a.brx"), out = PathOf("/c/new/out.txt");
    LibrarynInfo info{};
    LibrarynList** const list = reinterpret_cast<LibrarynList**>(DSNewHandle(0));
    uint8_t failed = 9;
    int32_t error = 9;
    LText text("old");
    // The function itself returns 0 even for a failed operation; the outcome is in error, and
    // failed must be set exactly when error is positive. The outputs are shared by the calls
    // below, so what one call leaves shows whether the next one clears it.
    const auto call = [&](int32_t operation, PathRef* path) {
        EXPECT_EQ(Libraryn(LibrarynOperation(operation), path, &out, &info, list, &failed, &error, text.h), 0);
        EXPECT_EQ(failed, error > 0);
        return error;
    };
    // The path says B.TXT and the archive has b.txt: a path finds the file without regard to case.
    ASSERT_EQ(call(kLibrarynGetInfo, &file), kNoErr);
    ASSERT_EQ(DSGetHandleSize(list), sizeof((*list)->count));  // a program sees an array without elements
    EXPECT_EQ((*list)->count, 0);
    EXPECT_EQ(info.size, 6u);
    EXPECT_EQ(info.modified, 20u);
    EXPECT_EQ(std::string((*info.type)->str, (*info.type)->str + 4), "TEXT");
    // The text held "old" before and must be emptied by a call that succeeds.
    EXPECT_EQ(text.Str(), "");
    ASSERT_EQ(call(kLibrarynList, &archive), kNoErr);
    ASSERT_EQ((*list)->count, 2);
    EXPECT_EQ(std::string((*(*list)->entries[1].name)->str, (*(*list)->entries[1].name)->str + 5), "b.txt");
    file = PathOf("/c/a.brx/b.txt");
    // The folder new doesn't exist yet, so the copy has to create it.
    ASSERT_EQ(call(kLibrarynCopy, &file), kNoErr);
    // The list had two elements from the call before.
    EXPECT_EQ((*list)->count, 0);
    EXPECT_EQ(Get("/c/new/out.txt"), "second");
    EXPECT_EQ(call(kLibrarynSetInfo, &file), kNotSupportedErr);
    EXPECT_EQ(call(kLibrarynRemove, &file), kNotSupportedErr);
    // 6 is none of the operations and must be refused as a wrong argument.
    EXPECT_EQ(call(6, &file), kArgErr);
    DSDisposeHandle(list);
    DSDisposeHandle(info.type);
    DSDisposeHandle(info.creator);
}

}  // namespace
