/*
 * Checks path and file functions of the runtime in four passes that build on each other. UsePaths
 * works on path values; UseFolders creates, copies, moves and deletes under /c/yard and leaves
 * that folder empty. AskForFacts writes facts.txt there, and UseRefnums opens the same file and
 * adds a datalog beside it. yard and file are handed on from pass to pass, while result, word and
 * failed serve as scratch, so the order matters.
 */
#include "Checks.h"
#include "folders.h"

enum { kOpen, kReplace, kCreate, kOpenOrCreate, kReplaceOrCreate };
enum { kBadArgument = 1, kEndOfFile = 4, kNotEmpty = 6, kNoFile = 7, kExists = 10, kFixedType = 12, kNoPath = 1430 };
enum { kAbsolute, kRelative, kNotAPath, kByteStream = 2, kDatalog = 1 };

/* Gives 1 if the path equals expected. It overwrites failed, so what FPCopy puts there has to be
   checked before this is called again. */
static int IsPath(struct PathRef* path, const char* expected)
{
    return SetPath(&failed, expected) ? 0 : !FPathCmpLexical(path, failed);
}
/* Returns 0 on success and leaves the new path in file, which the callers go on to use. */
static int WriteFile(const char* name, const char* contents)
{
    SetText(&word, name);
    SetText(&text, contents);
    return FPBuildPath(yard, word, MAP, TypeOf_word, file) || WriteText(file, text);
}

static void UsePaths(void)
{
    int type = 7;
    unsigned char isRelative = 7;
    SetPath(&file, "/c/a/b.txt");
    CHECK(!FPStripPath(file, result, &word) && IsText(word, "b.txt") && IsPath(result, "/c/a"));
    CHECK(!FPPathToArr(file, &isRelative, &names) && !isRelative && (*names)->size[0] == 3 && IsText((*names)->items[2], "b.txt"));
    /* An empty name steps up one level: c, up, b.txt gives /b.txt. With the first name empty too
       there is nothing to step up from, which is an error for an absolute path but accepted for a
       relative one. */
    SetText(&(*names)->items[1], "");
    CHECK(!FPArrToPath(names, 0, result) && IsPath(result, "/b.txt"));
    SetText(&(*names)->items[0], "");
    CHECK(FPArrToPath(names, 0, result) == kBadArgument);
    CHECK(!FPArrToPath(names, 1, result) && !FPPathType(result, &type) && type == kRelative && FIsAPath(result) && !FIsEmptyPath(result));
    /* FNotAPath changes result itself, so its type is a different one from here on. */
    CHECK(FNotAPath(result) && !FPPathType(result, &type) && type == kNotAPath && !FIsAPath(result));
    CHECK(!FPathToDSString(file, &word) && IsText(word, "/c/a/b.txt"));
    CHECK(!FPTmpDir(result) && FIsAPath(result) && !FPDefaultFolder(result) && FIsAPath(result));
    CHECK(!FPKQLib(result) && FIsAPath(result));
    CHECK(!FPKQPath(file, result) && IsPath(result, "/c/a/b.txt") && !FPKQPath(0, result) && !FIsAPath(result));
}

static void UseFolders(void)
{
    SetPath(&yard, "/c/yard/deep");
    SetPath(&other, "/c/yard");
    /* Removes what an earlier run left. The answer is ignored because there may be nothing to
       remove. */
    FPDeleteWithContents(other, 1);
    /* /c/yard is gone as well, so the missing parent has to be created along with deep. */
    CHECK(!FPCreateFolder(yard) && FPCreateFolder(yard) == kExists);
    /* An empty list may come back as null or as an array of size 0. */
    CHECK(!FPListFolder(yard, 0, 0, 0, &names, &folders) && (!names || !(*names)->size[0]) && (!folders || !(*folders)->size[0]));
    CHECK(!WriteFile("one.txt", "first"));
    SetPath(&other, "/c/yard/deep/two.log");
    CHECK(!FPCopy(file, other, result, 0, failed) && IsPath(result, "/c/yard/deep/two.log") && !ReadText(other, word) && IsText(word, "first"));
    /* Copying a file onto itself, or onto an existing one without the overwrite flag, gives
       kExists, and failed then names the target in the way. With the flag set, the contents are
       replaced. */
    CHECK(FPCopy(file, file, result, 0, 0) == kExists && !FIsAPath(result));
    CHECK(FPCopy(file, other, result, 0, failed) == kExists && !FPathCmpLexical(failed, other));
    CHECK(!WriteFile("one.txt", "second") && !FPCopy(file, other, 0, 1, 0) && !ReadText(other, word) && IsText(word, "second"));
    SetText(&word, "*.txt");
    /* two.log is in the folder too, but doesn't match the pattern. */
    CHECK(!FPListFolder(yard, word, 0, 0, &names, &folders) && (*names)->size[0] == 1 && IsText((*names)->items[0], "one.txt"));
    SetPath(&other, "/c/yard/shed");
    /* An existing folder as target takes the item in under its own name: one.txt becomes
       shed/one.txt and, in the next step, deep becomes shed/deep. */
    CHECK(!FPCreateFolder(other) && !FPMove(file, other, result, 0, 0) && IsPath(result, "/c/yard/shed/one.txt") && ReadText(file, word) == kNoFile);
    CHECK(!FPMove(yard, other, result, 0, 0) && IsPath(result, "/c/yard/shed/deep"));
    /* result lies inside other, and a folder can't be moved into itself. */
    CHECK(FPMove(other, result, 0, 0, 0) == kBadArgument);
    SetPath(&yard, "/c/yard");
    CHECK(!FPListFolder(yard, 0, 0, 0, &names, &folders) && (!names || !(*names)->size[0]) && (*folders)->size[0] == 1 && IsText((*folders)->items[0], "shed"));
    /* file still names a place in the folder that was moved away, so the listing fails and the
       folders found before are cleared. */
    CHECK(FPListFolder(file, 0, 0, 0, &names, &folders) == kNoFile && (!folders || !(*folders)->size[0]));
    /* Without the flag, shed is refused because of its contents. With it, the contents go too, and
       yard is left empty for the next pass. */
    CHECK(FPDeleteWithContents(other, 0) == kNotEmpty && !FPDeleteWithContents(other, 1) && !FPListFolder(yard, 0, 0, 0, 0, &folders));
    CHECK(!folders || !(*folders)->size[0]);
    FEmptyPath(other);
    CHECK(FPDeleteWithContents(other, 1) == kNoPath && FPCreateFolder(other) == kNoPath && FPCopy(other, yard, 0, 0, 0) == kNoPath);
}

static void AskForFacts(void)
{
    unsigned char isFolder = 7, isLink = 7;
    short rights = 0;
    unsigned long long total = 0, used = 0, unused = 0;
    unsigned block = 0;
    CHECK(!WriteFile("facts.txt", "12345"));
    CHECK(!FPInfo(file, &isFolder, &length, &moment, result, &isLink) && !isFolder && length == 5 && !isLink && !FPathCmpLexical(result, file));
    /* The difference is unsigned, so a time in the future wraps to a huge value and fails as well.
       For a folder, the length is the number of its items, here one. */
    CHECK(TimeInSecs() - (unsigned)moment.seconds < 1000 && !FPInfo(yard, &isFolder, &length, 0, 0, 0) && isFolder == 1 && length == 1);
    CHECK(!FPTypeAndCreator(file, 0, 0, &word, &text) && TextLength(word) == 4 && TextLength(text) == 4);
    /* word still has the four characters read above, which are well formed but can't be set. The
       three characters of abc are refused as a bad argument instead. */
    CHECK(FPTypeAndCreator(file, word, 0, 0, 0) == kFixedType);
    SetText(&word, "abc");
    CHECK(FPTypeAndCreator(file, word, 0, 0, 0) == kBadArgument);
    CHECK(!FPGetVolumeInfo(file, result, &total, &used, &unused, &block) && total == used + unused && total && block && FIsAPath(result));
    CHECK(!FPAccessRights(file, 0, 0, 0, &word, &text, &rights) && rights && TextLength(word));
    SetPath(&other, "/c/yard/none");
    /* For a missing file the outputs have to be cleared, not left with the values of earlier
       calls. */
    CHECK(FPInfo(other, &isFolder, &length, 0, result, 0) == kNoFile && !length && !FIsAPath(result));
    CHECK(FPAccessRights(other, 0, 0, 0, &word, &text, &rights) && !word && !rights);
}

static void UseRefnums(void)
{
    CHECK(!FPOpenFilePrim(file, kOpen, 0, &refnum, 0) && !FPRefnumToPath(refnum, &result) && !FPathCmpLexical(result, file));
    CHECK(FPIsARefnumDSP(gDataSpace, refnum, kByteStream, 0) && !FPIsARefnumDSP(gDataSpace, refnum + 1, kByteStream, 0));
    /* Past the first 2 of the 5 bytes, 345 is left to read. */
    length = 2;
    CHECK(!FPSeek(refnum, MAP, TypeOf_refnum, 0, &length, 0, 0) && !FPDenyAccess(refnum, 1) && FPDenyAccess(refnum, 3) == kBadArgument);
    const int all = -1;
    CHECK(!FPReadText(refnum, 0, &all, 0, 0, &word, MAP, TypeOf_word, TypeOf_refnum, 0, gDataSpace) && IsText(word, "345"));
    /* The number is appended at 5 and read back in the opposite byte order, so 0x01020304 comes
       out as 0x04030201. The file is then 5 + 4 = 9 bytes long. */
    number = 0x01020304;
    CHECK(!FPWriteBinary(refnum, 0, &number, MAP, TypeOf_number, 0, 0, 0) && !FPFlush(refnum));
    length = 5;
    CHECK(!FPSeek(refnum, MAP, TypeOf_refnum, 0, &length, 0, 0));
    number = 0;
    CHECK(!FPReadBinary(refnum, 0, 0, 0, &number, MAP, TypeOf_number, TypeOf_number, TypeOf_number, 2, 0, gDataSpace) && number == 0x04030201);
    length = 0;
    CHECK(!FPGetOrSetFileSize(refnum, 0, MAP, TypeOf_refnum, 0, 0, &length, 0) && length == 9);
    /* Returns the error it was given and sets the text to the path of the refnum. Once the file is
       closed, the error is still returned but the text is null. */
    CHECK(SetFileIOErrorText(&text, refnum, 0, 5) == 5 && IsText(text, "/c/yard/facts.txt") && !SetFileIOErrorText(&text, refnum, 0, 0));
    CHECK(!RTFPClose(refnum) && !FPRefnumToPath(refnum, &result) && !FIsAPath(result));
    CHECK(SetFileIOErrorText(&text, refnum, 0, 5) == 5 && !text);

    SetPath(&other, "/c/yard/lines.log");
    CHECK(!RTFPOpen(other, kReplaceOrCreate, 0, 0, MAP, TypeOf_word, &log, 0, gDataSpace));
    SetText(&word, "line");
    for (int i = 0; i < 130; i++)
        CHECK(!FPWriteDatalog(log, MAP, TypeOf_log, TypeOf_word, &word));
    /* The datalog can be cut but not extended this way: 131 is more than its 130 records, while 3
       leaves three, and the next write makes four. */
    CHECK(FPSetNumRecords(log, MAP, TypeOf_log, 131) == kBadArgument && !FPSetNumRecords(log, MAP, TypeOf_log, 3));
    CHECK(!FPWriteDatalog(log, MAP, TypeOf_log, TypeOf_word, &word) && !FPEOF(log, MAP, TypeOf_log, 0, 0, &number, 0) && number == 4);
    /* With a record type given, the list holds the matching datalog and leaves out facts.txt. */
    CHECK(!FPListFolder(yard, 0, MAP, TypeOf_word, &names, 0) && (*names)->size[0] == 1 && IsText((*names)->items[0], "lines.log"));
    /* the end of the run closes it */
}

ResumePoint Main(struct QElement* element)
{
    UsePaths();
    UseFolders();
    AskForFacts();
    UseRefnums();
    return ChecksAreDone();
}
