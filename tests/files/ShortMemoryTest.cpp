// Functions that external and compiled code calls by name return 2 when memory is short, and never throw.
#include "core/memory/MemoryManager.h"
#include "files/manager/FileManager.h"
#include "files/manager/SystemDirs.h"
#include "files/paths/PathFunctions.h"
#include "files/resources/ResourceManager.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include "support/Texts.h"
#include <functional>

// Adds a resource, looks it up in several ways and takes it out again, so that one run reaches the
// allocations of all these calls. The handle belongs to this function until RAdd succeeds, and
// again once RRemove has.
static MgErr ChangeResources(int32_t refnum)
{
    static constexpr QuadChar kType = MakeQuadChar("TYPE");
    UHandle handle = nullptr, found = nullptr;
    // The length is passed because the data start with a zero byte: 0, 1, 3 and three letters make
    // 6.
    MgErr err = DSCopyBlockToHandle(&handle, "\0\1\3one", 6);
    if (!err)
        err = RAdd(handle, refnum, kType, 1, PText("name"));
    if (err)
        return DSDisposeHandle(handle), err;
    int32_t exists = 0, size = 0;
    std::string text;
    // The list is complete before the loop starts, so all five calls run even if one fails, and
    // the last error counts. Finding nothing is no lack of memory.
    for (MgErr e : {RGetNamed(refnum, kType, PText("name"), &found), RExists(refnum, kType, 1, &exists), RSize(handle, &size),
                    RUpdateFile(refnum), RGetIndStringToStdString(refnum, &text, 1, 1)})
        if (e && e != kResourceNotFoundErr)
            err = e;
    const MgErr removed = RRemove(handle, refnum);
    if (!removed)
        DSDisposeHandle(handle);
    return err ? err : removed;
}

static MgErr UseResources(ConstPath path)
{
    int32_t refnum = 0;
    if (MgErr err = ROpenFile(path, kFMReadWrite, &refnum, nullptr, nullptr))
        return err;
    // Initialized from left to right: the file is closed after the changes, also when they failed.
    const MgErr err = ChangeResources(refnum), closed = RCloseFile(refnum);
    return err ? err : closed;
}

TEST(FilesWithoutMemory, AnswerInPlaceOfThrowing)
{
    // Static, so that the lambdas below can use them without a capture; they are made before
    // allocations start to fail.
    static const PathRef folder("/c/f", PathRef::kStringUnix), file("/c/f/x.rsc", PathRef::kStringUnix);
    ASSERT_EQ(FNewDirAndParents(&folder), 0);
    ASSERT_EQ(RCreateFile(&file, 1, 0, 0, 0), 0);
    // 100 characters are too many for the room inside a std::string, so making this one has to
    // allocate.
    gStartupAppSetting = [] { return std::string(100, 'x'); };
    // FAppCStr and FCopy count other errors than kMemErr as success, for example that the target
    // of the copy exists.
    const struct {
        const char* name;
        std::function<MgErr(Path*)> call;  // gets a path variable that is null
    } cases[] = {
        {"FSystemDir", FSystemDir},
        {"FGetTempDir", FGetTempDir},
        {"FGetWorkingDir", FGetWorkingDir},
        {"FResDir", FResDir},
        {"GetSystemDir", [](Path* path) { return GetSystemDir(5, 0, path); }},
        {"FAppCStr", [](Path*) { char text[1024]; return FAppCStr(text, sizeof text) == kMemErr ? kMemErr : kNoErr; }},
        {"FPathToNewCStr", [](Path*) { char* text = nullptr; MgErr err = FPathToNewCStr(&file, &text); return DSDisposePtr(text), err; }},
        {"FMGetVolInfo64", [](Path*) { uint64_t free; return FMGetVolInfo64(&file, &free, nullptr, nullptr); }},
        {"RChain",
         [](Path*) {
             int32_t refnum = 0, chain = 0;
             MgErr err = ROpenFile(&file, kFMReadOnly, &refnum, nullptr, nullptr);
             if (!err) {
                 err = RChain(&refnum, 1, &chain);
                 (void)RCloseFile(refnum);
             }
             if (!err)
                 (void)RDisposeFile(chain);
             return err;
         }},
        {"resources", [](Path*) { return UseResources(&file); }},
        {"RGetFileTypeAndCreator", [](Path*) { return RGetFileTypeAndCreator(&file, nullptr, nullptr); }},
        {"FNewDirAndParents", [](Path*) { return FNewDirAndParents(&folder); }},
        {"FCopy", [](Path*) { return FCopy(&file, &file) == kMemErr ? kMemErr : kNoErr; }},
    };
    DebugLines reports;
    for (const auto& c : cases)
        ForEachFailingAllocation([&] {
            Path path = nullptr;
            // Stays if the call throws, so that the check of the result fails too.
            MgErr err = kFailureErr;
            EXPECT_NO_THROW(err = c.call(&path)) << c.name;
            EXPECT_TRUE(err == kNoErr || err == kMemErr) << c.name << ' ' << err;
            FDestroyPath(&path);
            return err == kNoErr;
        });
    gStartupAppSetting = nullptr;
}
