/*
 * Exercises the calls that open a file, change its deny mode and close it, checking error codes,
 * the state of the refnum and the bytes left in the file. A test gets a refnum from the fixture's
 * Open or from an open call, passes it to the calls under test and then closes it. The last two
 * tests do this while other threads look up the same refnums through UsedFile, which converts to
 * false when it has no file to offer.
 */
#include "files/manager/SystemDirs.h"
#include "services/files/FilePositions.h"
#include "services/files/FilesFixture.h"
#include "support/LeakCheck.h"
#include <thread>

using FileOpeningTest = FilesFixture;

struct OpenCase {
    int32_t operation;
    MgErr whenMissing, whenThere;
    const char* left;  // what is left of the contents "old" if the file existed
};

TEST_F(FileOpeningTest, DoesWhatTheOperationSays)
{
    // Plain open and replace need an existing file, and kCreateFile needs a missing one. For
    // kReplaceFile the missing file gives kNotFoundErr, while "old" is cut to nothing.
    for (const OpenCase& c : {OpenCase{kOpenFile, kNotFoundErr, kNoErr, "old"}, {kReplaceFile, kNotFoundErr, kNoErr, ""}, {kCreateFile, kNoErr, kExistsErr, "old"},
                              {kOpenOrCreateFile, kNoErr, kNoErr, "old"}, {kReplaceOrCreateFile, kNoErr, kNoErr, ""}, {kReplaceOrCreateAfterAsking, kNoErr, kNoErr, ""}}) {
        const PathRef missing = At("missing"), there = At("there");
        Put("there", "old");
        uint32_t refnum = 77;
        EXPECT_EQ(FPOpenFilePrim(&missing, FileOperation(c.operation), kFMReadWrite, &refnum, 0), c.whenMissing) << c.operation;
        EXPECT_EQ(FIsARefNum(refnum), !c.whenMissing);
        // A failed open must leave no refnum that can be closed, so closing then gives kArgErr.
        EXPECT_EQ(FPClose(refnum), c.whenMissing ? kArgErr : kNoErr);
        // The caller may pass no place for the refnum; the operation must still take effect.
        EXPECT_EQ(FPOpenFilePrim(&there, FileOperation(c.operation), kFMReadWrite, nullptr, 0), c.whenThere) << c.operation;
        EXPECT_EQ(Contents("there"), c.left) << c.operation;
        // The creating operations leave this file behind, and the next case needs it missing
        // again.
        std::filesystem::remove(HostPath("missing"));
    }
}

TEST_F(FileOpeningTest, RefusesWhatNamesNoFile)
{
    uint32_t refnum;
    const PathRef relative("a/b", PathRef::kStringUnix), root(PathRef::kAbsolute), folder = At(""), file = At("file");
    EXPECT_EQ(FPOpenFilePrim(&relative, kOpenFile, kFMReadWrite, &refnum, 0), kNotAbsolutePathErr);
    EXPECT_EQ(FPOpenFilePrim(&root, kOpenFile, kFMReadWrite, &refnum, 0), kNotAbsolutePathErr);
    EXPECT_EQ(FPOpenFilePrim(nullptr, kOpenFile, kFMReadWrite, &refnum, 0), kNotAbsolutePathErr);
    EXPECT_EQ(FPOpenFilePrim(&folder, kReplaceOrCreateFile, kFMReadWrite, &refnum, 0), kWrongFileKindErr);
    // The mode must be refused before anything is created, or the file would exist below.
    EXPECT_EQ(FPOpenFilePrim(&file, kCreateFile, FileOpenMode(4), &refnum, 1), kArgErr);
    // The variable starts without a value, so the zero must come from a failed open.
    EXPECT_EQ(refnum, 0u);
    EXPECT_FALSE(file.Exists());
    EXPECT_EQ(RTFPOpen(&file, kCreateFile, kFMReadWrite, FileDenyMode(3), nullptr, 0, &refnum, 0, nullptr), kArgErr);
}

// Programs pass these numbers as 16 bits. The other half of the register may contain anything.
TEST_F(FileOpeningTest, TakesTheLowHalfOfItsNumbers)
{
    // Sets just the lowest bit of the upper half: 0x10000 | kCreateFile has the low half of
    // kCreateFile alone.
    constexpr int32_t kRest = 0x10000;
    const PathRef file = At("file");
    uint32_t refnum;
    EXPECT_EQ(FPOpenFilePrim(&file, FileOperation(kRest | kCreateFile), FileOpenMode(kRest), nullptr, 0), kNoErr);
    EXPECT_TRUE(file.Exists());
    const auto open = [&](int32_t access, int32_t deny) {
        return RTFPOpen(&file, FileOperation(kRest | kOpenFile), FileOpenMode(access), FileDenyMode(deny), nullptr, 0, &refnum, 0, nullptr);
    };
    // The low half of -1 is 0xFFFF, so dropping the upper half does not make it a valid mode.
    EXPECT_EQ(open(-1, kFMDenyNone), kArgErr);
    EXPECT_EQ(open(kFMReadWrite, -1), kArgErr);
    ASSERT_EQ(open(kRest | kFMReadWrite, kRest | kFMDenyNone), kNoErr);
    EXPECT_EQ(FPDenyAccess(refnum, FileDenyMode(-1)), kArgErr);
    EXPECT_EQ(FPDenyAccess(refnum, FileDenyMode(kRest | kFMDenyAll)), kNoErr);
    int64_t size = 3;
    EXPECT_EQ(FPEOF(refnum, nullptr, -1, FilePositionMode(kRest | kPositionFromStart), 1, nullptr, &size), kNoErr);
    EXPECT_EQ(FPSeek(refnum, nullptr, -1, FilePositionMode(kRest | kPositionFromEnd), &size, nullptr, 0), kEndOfFileErr);
    EXPECT_EQ(FPClose(refnum), kNoErr);
}

TEST_F(FileOpeningTest, ClosedRefnumsAreKnownAsSuch)
{
    const uint32_t refnum = Open("a");
    PathRef path;
    Path out = &path;
    EXPECT_EQ(FPRefnumToPath(refnum, &out), kNoErr);
    EXPECT_TRUE(path.IsEqual(At("a"), kExactCase));
    EXPECT_EQ(RTFPClose(refnum), kNoErr);
    EXPECT_EQ(RTFPClose(refnum), kArgErr);
    EXPECT_EQ(FPFlush(refnum), kArgErr);
    EXPECT_EQ(FPDenyAccess(refnum, kFMDenyAll), kArgErr);
    // Unlike the other calls, this one succeeds on a closed refnum. The path was filled in above,
    // so the call itself must have emptied it.
    EXPECT_EQ(FPRefnumToPath(refnum, &out), kNoErr);
    EXPECT_FALSE(FIsAPath(&path));
    File file;
    EXPECT_EQ(FRefNumToFD(refnum, &file), kArgErr);
    EXPECT_EQ(file, nullptr);
}

TEST_F(FileOpeningTest, OtherDenyModesKeepPositionAndContents)
{
    const uint32_t refnum = Open("a", kReplaceOrCreateFile, kFMTruncate);
    File file;
    ASSERT_EQ(FRefNumToFD(refnum, &file), kNoErr);
    ASSERT_EQ(FMWrite(file, 5, nullptr, "first"), kNoErr);
    EXPECT_EQ(FPDenyAccess(refnum, kFMDenyWrite), kNoErr);
    EXPECT_EQ(FPDenyAccess(refnum, FileDenyMode(3)), kArgErr);
    // Looked up again, so that the write uses whatever file the refnum stands for after the
    // change.
    ASSERT_EQ(FRefNumToFD(refnum, &file), kNoErr);
    // Nothing seeks first. If the position had gone back to 0, these 7 bytes would cover "first"
    // and leave just " second".
    ASSERT_EQ(FMWrite(file, 7, nullptr, " second"), kNoErr);
    EXPECT_EQ(FPClose(refnum), kNoErr);
    EXPECT_EQ(Contents("a"), "first second");
}

TEST_F(FileOpeningTest, NamesTheFileInErrors)
{
    LText text;
    const PathRef path = At("some file");
    // The error passed in is also the result, and without an error no text is made.
    EXPECT_EQ(SetFileIOErrorText(&text.h, 0, &path, kNoErr), kNoErr);
    EXPECT_EQ(text.h, nullptr);
    EXPECT_EQ(SetFileIOErrorText(&text.h, 0, &path, kNotFoundErr), kNotFoundErr);
    EXPECT_EQ(text.Str(), "/c/some file");
    const uint32_t refnum = Open("a");
    // With both given, the refnum wins over the path: the text names "a", not "some file".
    EXPECT_EQ(SetFileIOErrorText(&text.h, refnum, &path, kIOErr), kIOErr);
    EXPECT_EQ(text.Str(), "/c/a");
    EXPECT_EQ(FPClose(refnum), kNoErr);
    // A closed refnum and no path leave nothing to name, so the former text must go too.
    EXPECT_EQ(SetFileIOErrorText(&text.h, refnum, nullptr, kIOErr), kIOErr);
    EXPECT_EQ(text.h, nullptr);
}

TEST_F(FileOpeningTest, FilesWithoutBufferTakeWholeSectors)
{
    const uint32_t buffered = Open("a"), refnum = Open("a", kOpenFile, 4);
    uint32_t sector;
    const PathRef path = At("a");
    ASSERT_EQ(FMGetVolInfo64(&path, nullptr, nullptr, &sector), kNoErr);
    // Just kArgErr is made more precise, and size comes before alignment: with sectors of 512, 513
    // is a wrong size, while 512 leaves alignment to blame if the flag is true.
    EXPECT_EQ(CheckUnbufferedIOSize(kArgErr, refnum, sector + 1, true), kSectorSizeErr);
    EXPECT_EQ(CheckUnbufferedIOSize(kArgErr, refnum, sector, true), kSectorAlignmentErr);
    EXPECT_EQ(CheckUnbufferedIOSize(kArgErr, refnum, sector, false), kArgErr);
    EXPECT_EQ(CheckUnbufferedIOSize(kIOErr, refnum, 1, true), kIOErr);
    EXPECT_EQ(CheckUnbufferedIOSize(kArgErr, buffered, 1, true), kArgErr);
    EXPECT_EQ(FPClose(buffered) + FPClose(refnum), kNoErr);
}

TEST_F(FileOpeningTest, TheLastToCloseGivesBackTheMemoryForWriting)
{
    // Declared first, so it is destroyed after everything else in the test.
    const LeakCheck check;
    const uint32_t refnum = Open("a");
    for (int round = 0; round < 2; round++) {
        // Both buffers live at once and end with the round, second before first. The next round
        // must therefore work after the last one has gone, with the file still open.
        FlattenBuffer first, second;
        for (FlattenBuffer* const buffer : {&first, &second})
            ASSERT_EQ(DSSetHandleSizeOrNewHandle(buffer->Slot(), 200'000), kNoErr);
    }
    EXPECT_EQ(FPClose(refnum), kNoErr);
}

TEST_F(FileOpeningTest, ThreadsMayCloseWhatOthersUse)
{
    for (int round = 0; round < 50; round++) {
        const uint32_t refnum = Open("shared");
        const auto work = [=](auto step) {
            for (int i = 0; i < 50; i++)
                if (const UsedFile file(refnum); file)
                    step(file);
        };
        std::thread writer(work, [](const UsedFile& file) { EXPECT_EQ(FMWrite(file->file, 3, nullptr, "abc"), kNoErr); });
        // The change may run before, during or after the close, so its result is not checked.
        std::thread exchanger([=] {
            for (int i = 0; i < 5; i++)
                (void)FPDenyAccess(refnum, kFMDenyAll);
        });
        (void)FPClose(refnum);
        writer.join();
        exchanger.join();
        // Checked after both joins: a deny mode change that overlaps the close must not bring the
        // refnum back.
        EXPECT_FALSE(FIsARefNum(refnum));
    }
}

// A refnum may end while a thread looks it up. The thread must not get the file that is opened next.
TEST_F(FileOpeningTest, ThreadsReadTheirOwnFileOrNone)
{
    constexpr int kFiles = 4;
    std::atomic<uint32_t> refnums[kFiles] = {};
    std::atomic<int32_t> reads = 0, wrong = 0;
    std::atomic<bool> isOver = false;
    const auto read = [&] {
        for (int i = 0; !isOver; i = (i + 1) % kFiles)
            if (const UsedFile file(refnums[i]); file) {
                // Slot i holds refnums of "file" + i alone, so another name means the number led
                // to a different file. A missing file handle counts as wrong too, since deny modes
                // change during the reads.
                wrong += file->path.Name() != "file" + std::to_string(i) || !file->file;
                reads++;
            }
    };
    std::thread a(read), b(read), c(read);
    // Runs until the readers have succeeded 20000 times, however many opens that takes.
    for (int i = 0; reads < 20000; i = (i + 1) % kFiles) {
        // The new refnum is in the slot before the former is closed, so a reader may still hold
        // the former number. The slots start at 0, which means nothing to close.
        const uint32_t refnum = Open("file" + std::to_string(i)), former = refnums[i].exchange(refnum);
        EXPECT_EQ(former ? FPClose(former) : kNoErr, kNoErr);
        EXPECT_EQ(FPDenyAccess(refnum, kFMDenyAll), kNoErr);
    }
    // Must come before the joins, as the readers loop until it is set.
    isOver = true;
    for (std::thread* const thread : {&a, &b, &c})
        thread->join();
    EXPECT_EQ(wrong, 0);
    for (const uint32_t refnum : refnums)
        (void)FPClose(refnum);
}
