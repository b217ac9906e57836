// What external and compiled code calls by name answers 2 when memory is short, and never throws.
#include "core/memory/MemoryManager.h"
#include "files/manager/FileManager.h"
#include "files/manager/SystemDirs.h"
#include "files/paths/PathFunctions.h"
#include "files/resources/ResourceManager.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include <functional>

TEST(FilesWithoutMemory, AnswerInPlaceOfThrowing)
{
    static const PathRef folder("/c/f", PathRef::kStringUnix), file("/c/f/x.rsc", PathRef::kStringUnix);
    ASSERT_EQ(FNewDirAndParents(&folder), 0);
    ASSERT_EQ(RCreateFile(&file, 1, 0, 0, 0), 0);
    gStartupAppSetting = [] { return std::string(100, 'x'); };
    const struct {
        const char* name;
        std::function<MgErr(Path*)> call;  // with a path variable that holds null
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
        {"RGetFileTypeAndCreator", [](Path*) { return RGetFileTypeAndCreator(&file, nullptr, nullptr); }},
        {"FNewDirAndParents", [](Path*) { return FNewDirAndParents(&folder); }},
        {"FCopy", [](Path*) { return FCopy(&file, &file) == kMemErr ? kMemErr : kNoErr; }},
    };
    DebugLines reports;
    for (const auto& c : cases)
        ForEachFailingAllocation([&] {
            Path path = nullptr;
            MgErr err = kFailureErr;
            EXPECT_NO_THROW(err = c.call(&path)) << c.name;
            EXPECT_TRUE(err == kNoErr || err == kMemErr) << c.name << ' ' << err;
            FDestroyPath(&path);
            return err == kNoErr;
        });
    gStartupAppSetting = nullptr;
}
