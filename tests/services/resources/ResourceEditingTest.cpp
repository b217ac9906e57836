/*
 * Saves lists of resource records to files and loads them again, to check that nothing is lost,
 * overwritten or left half written. The tests build their lists by hand, as a handle with a count
 * and the records behind it. The second test repeats one save while step after step of the file
 * work fails.
 */
#include "services/resources/ResourceEditing.h"
#include "core/memory/MemoryManager.h"
#include "support/FailingFiles.h"
#include "support/SettingsServices.h"
#include "text/strings/StringUtils.h"
#include <gtest/gtest.h>

namespace {

// Frees the names and data that the records own before the list itself. A null list has no records
// to go through.
void Dispose(ResourceRecords** list)
{
    for (int32_t i = 0; list && i < (*list)->count; i++)
        DSDisposeHandle((*list)->records[i].name), DSDisposeHandle((*list)->records[i].data);
    DSDisposeHandle(list);
}

TEST(ResourceEditing, AListBecomesAFileAndAListAgain)
{
    SettingsServices services;
    const PathRef path("/c/parts.rsc", PathRef::kStringUnix), empty("/c/empty.rsc", PathRef::kStringUnix);
    const auto list = reinterpret_cast<ResourceRecords**>(DSNewHClr(sizeof(int32_t) + 2 * sizeof(ResourceRecord)));
    (*list)->count = 2;
    (*list)->records[0] = {MakeQuadChar("PUMP"), -3, nullptr, nullptr};
    (*list)->records[1] = {MakeQuadChar("PUMP"), 7, nullptr, nullptr};
    // The first record keeps neither name nor data, and must come back without a name.
    ASSERT_EQ(CToLHStr("second", &(*list)->records[1].name) | CToLHStr("water", &(*list)->records[1].data), kNoErr);
    ASSERT_EQ(REdSaveResFile(&path, list, MakeQuadChar("TEST")), kNoErr);
    EXPECT_NE(REdSaveResFile(&path, list, MakeQuadChar("TEST")), kNoErr) << "an existing file must not be overwritten";
    // No list at all is saved as a file without resources, and loading that leaves read null.
    ASSERT_EQ(REdSaveResFile(&empty, nullptr, MakeQuadChar("TEST")), kNoErr);

    ResourceRecords** read = nullptr;
    EXPECT_EQ(REdLoadResFile(&empty, &read, kFMReadOnly), kNoErr);
    EXPECT_FALSE(read);
    // Loading appends to the list it is given. After the second round there are four records, and
    // the new pair is at 2 and 3.
    for (int32_t times = 1; times <= 2; times++) {
        ASSERT_EQ(REdLoadResFile(&path, &read, kFMReadOnly), kNoErr);
        ASSERT_EQ((*read)->count, 2 * times);
        const ResourceRecord &first = (*read)->records[2 * times - 2], &second = (*read)->records[2 * times - 1];
        EXPECT_EQ(first.id, -3);
        EXPECT_FALSE(first.name);
        EXPECT_EQ(StdStringFromLStr(second.name), "second");
        EXPECT_EQ(StdStringFromLStr(second.data), "water");
    }
    const PathRef missing("/c/missing.rsc", PathRef::kStringUnix);
    EXPECT_EQ(REdLoadResFile(&missing, &read, kFMReadOnly), kNotFoundErr);
    // A load that fails leaves the earlier records in place.
    EXPECT_EQ((*read)->count, 4);
    Dispose(read), Dispose(list);
}

// Otherwise the next attempt would find half a file, and refuse to replace it.
TEST(ResourceEditing, ASaveThatFailsLeavesNoFile)
{
    SettingsServices services;
    const PathRef path("/c/half.rsc", PathRef::kStringUnix);
    const auto list = reinterpret_cast<ResourceRecords**>(DSNewHClr(sizeof(int32_t) + sizeof(ResourceRecord)));
    (*list)->count = 1;
    (*list)->records[0] = {MakeQuadChar("PUMP"), 7, nullptr, nullptr};
    ASSERT_EQ(CToLHStr("water", &(*list)->records[0].data), kNoErr);
    ForEachFailingFileStep([&] {
        const MgErr err = REdSaveResFile(&path, list, MakeQuadChar("TEST"));
        // Ends the faults first, so that they can't hit the checks and the removal below.
        FileFaults::Stop();
        EXPECT_EQ(path.Exists(), !err) << err;
        // Only a save without an error leaves a file to remove.
        EXPECT_EQ(err ? kNoErr : FRemove(&path), kNoErr);
        return err == kNoErr;
    }, ENOSPC);
    Dispose(list);
}

}  // namespace
