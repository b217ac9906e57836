/*
 * Checks the resources in a unit's file that was made by the build, comparing their bytes with
 * expected digits. For each resource the file is copied to a temporary disk, opened through the
 * engine's path and resource functions, and closed again. Some resources are compared as they are
 * stored, others after they are uncompressed. The path, file and resource managers must run
 * meanwhile.
 */
#include "files/manager/FileManager.h"
#include "files/paths/PathFunctions.h"
#include "loading/SmallestUnit.h"
#include "support/MemResFile.h"
#include "support/Places.h"
#include "support/TempRoot.h"
#include "text/streams/ZUncompress.h"
#include "types/kinds/TestDatum.h"
#include <filesystem>

// Returns a resource of a unit's file, which the build made from a description and C code.
static std::string Contents(const char* unit, QuadChar type, bool compressed)
{
    const TempRoot root;
    std::filesystem::copy_file(std::string(UNIT_FILES) + "/" + unit, root.HostPath() / "c" / unit);
    const std::string name = std::string("/c/") + unit;
    Path path = nullptr;
    int32_t refnum = 0;
    UHandle handle = nullptr, plain = nullptr;
    EXPECT_EQ(FTextToPath(name.data(), name.size(), &path), kNoErr);
    EXPECT_EQ(ROpenFile(path, kFMReadOnly, &refnum, nullptr, nullptr), kNoErr);
    EXPECT_EQ(RGet(refnum, type, 0, &handle), kNoErr);
    EXPECT_EQ(compressed ? ZUncompressDataChecked(handle, &plain) : kNoErr, kNoErr);
    const UHandle bytes = compressed ? plain : handle;
    // The digits must be taken before the file is closed, since the handle from RGet belongs to
    // the open file. Only the uncompressed copy is disposed of here.
    const std::string digits = bytes ? DigitsOf(*bytes, DSGetHandleSize(bytes)) : "";
    DSDisposeHandle(plain);
    EXPECT_EQ(RCloseFile(refnum), kNoErr);
    FDestroyPath(&path);
    return digits;
}

TEST(UnitFile, HasTheTablesThatTheLoaderReads)
{
    // Resources need files and files need paths, so the managers start in this order and stop in
    // the opposite one. The cast gives the list's elements one common type.
    for (BasicService* service : {static_cast<BasicService*>(PathManager_Service::Instance()), FileManagerService(), ResourceManagerService()})
        ASSERT_EQ(service->Init(), kNoErr);
    const std::pair<QuadChar, const char*> plain[] = {{MakeQuadChar("CONP"), "000F"}, {MakeQuadChar("LIds"), "0001 4B514453 0000 0000 00000000 0003"}};
    for (const auto& [type, digits] : plain)
        EXPECT_EQ(Contents("addone.kq", type, false), Compact(digits)) << type;
    EXPECT_EQ(Contents("addone.kq", MakeQuadChar("VCTP"), true), Compact(kSmallestUnitTypes));
    EXPECT_EQ(Contents("addone.kq", MakeQuadChar("TM80"), true), Compact(kSmallestUnitMap));
    for (BasicService* service : {ResourceManagerService(), FileManagerService(), static_cast<BasicService*>(PathManager_Service::Instance())})
        EXPECT_EQ(service->Uninit(), kNoErr);
}
