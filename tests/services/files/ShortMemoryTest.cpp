// Calls routines as programs do, while memory is short.
#include "core/Guarded.h"
#include "services/files/ByteStreams.h"
#include "services/files/Datalogs.h"
#include "services/files/FilePositions.h"
#include "services/files/FilesFixture.h"
#include "services/files/Folders.h"
#include "support/FailingMemory.h"
#include "types/kinds/containers/TDArray.h"

class ShortMemoryTest : public FilesFixture {
protected:
    // These are indexes into m_map, so both must keep the same order.
    enum { kString, kStrings, kLog };
    SomeMap m_map{GetStringTD(), TDRArray(1, GetStringTD()), TDRDataLogRefnum(GetStringTD(), "")};
};

TEST_F(ShortMemoryTest, LosesNoRecordsAndNoRefnums)
{
    const PathRef path = At("log");
    const LText text("record");
    uint32_t refnum;
    ASSERT_EQ(RTFPOpen(&path, kCreateFile, kFMReadWrite, kFMDenyAll, &m_map, kString, &refnum, 0, nullptr), kNoErr);
    // The log is closed again so that each round below can open the existing file itself.
    EXPECT_EQ(FPClose(refnum), kNoErr);
    int32_t written = 0;
    ForEachFailingAllocation([&] {
        // refnum still holds the number of an earlier open, so the 0 has to come from the failing
        // call.
        if (const MgErr err = Guarded<&RTFPOpen, kErrorCode>(&path, kOpenFile, kFMReadWrite, kFMDenyAll, &m_map, kString, &refnum, 0, nullptr)) {
            EXPECT_EQ(refnum, 0u) << err;
            return false;
        }
        LStrArrayHandle texts = nullptr;
        int32_t count = -1;
        // An error code of 0 becomes true and adds 1 to written; a failed write adds nothing.
        const bool hasWritten = !Guarded<&FPWriteDatalog, kErrorCode>(refnum, &m_map, kLog, kString, &text.h);
        written += hasWritten;
        const MgErr readErr = Guarded<&FPReadDatalog, kErrorCode>(refnum, &count, &texts, &m_map, kStrings, -1, kLog, 0, nullptr);
        // The array is given back before the result is judged, since texts may be null or filled
        // here.
        EXPECT_EQ(LStrArrayResize(&texts, 0), kNoErr);
        EXPECT_EQ(FPClose(refnum), kNoErr);
        // A round counts as done if both the write and the read got through.
        return hasWritten && !readErr;
    });
    ASSERT_EQ(RTFPOpen(&path, kOpenFile, kFMReadWrite, kFMDenyAll, &m_map, kString, &refnum, 0, nullptr), kNoErr);
    LStrArrayHandle texts = nullptr;
    int32_t count = -1;
    EXPECT_EQ(FPReadDatalog(refnum, &count, &texts, &m_map, kStrings, -1, kLog, 0, nullptr), kNoErr);
    // Too many records would mean that a write reported as failed left one behind, too few that a
    // reported success was lost.
    EXPECT_EQ(count, written);
    EXPECT_EQ(LStrArrayResize(&texts, 0), kNoErr);
    EXPECT_EQ(FPClose(refnum), kNoErr);
}

TEST_F(ShortMemoryTest, ReadsAllOrNothing)
{
    Put("a", "one\ntwo");
    const PathRef path = At("a"), folder = At("");
    const int32_t all = -1;
    ForEachFailingAllocation([&] {
        LStrArrayHandle lines = nullptr, files = nullptr;
        MgErr err = Guarded<&FPReadText, kErrorCode>(AsFile(path), 1, &all, 1, 0, &lines, &m_map, kStrings, -1, nullptr, nullptr);
        // The text has two lines, so a success gives 2 and a failure must not hand out the first
        // line alone.
        EXPECT_EQ(lines ? (*lines)->count : 0, err ? 0 : 2);
        if (!err) {
            err = Guarded<&FPListFolder, kErrorCode>(&folder, nullptr, nullptr, -1, &files, nullptr);
            EXPECT_EQ(files != nullptr, !err);
        }
        EXPECT_EQ(LStrArrayResize(&lines, 0), kNoErr);
        EXPECT_EQ(LStrArrayResize(&files, 0), kNoErr);
        return !err;
    });
}

TEST_F(ShortMemoryTest, ReadsALineWithTheNextCall)
{
    Put("a", std::string(9000, 'x') + "\nshort\n");  // the first line is longer than the file's buffer
    const PathRef path = At("a");
    uint32_t refnum;
    ASSERT_EQ(FPOpenFilePrim(&path, kOpenFile, kFMReadWrite, &refnum, false), kNoErr);
    // The first line has 9000 characters and a line end, so the second one starts at 9001.
    for (const int64_t start : {0, 9001}) {
        bool wasHit = true;
        // The failure comes later in each round, until a read ends without having met it.
        for (int32_t after = 0; wasHit; after++) {
            int64_t at = start;
            LText line("");
            const auto read = [&] { return Guarded<&FPReadText, kErrorCode>(refnum, 0, nullptr, 1, 0, &line.h, &m_map, kString, -1, nullptr, nullptr); };
            // The previous round has moved the position, so each one starts by going back to its
            // line.
            ASSERT_EQ(FPSeek(refnum, &m_map, kString, kPositionFromStart, nullptr, &at, 0), kNoErr);
            MgErr err;
            {
                // The block limits the shortage to the first read. HasFailed is asked inside it,
                // while this object still exists.
                const FailingAllocation noMemory(after);
                err = read();
                wasHit = FailingAllocation::HasFailed();
            }
            // The second read doesn't seek, so whatever the failed one had already taken must
            // still be delivered.
            EXPECT_EQ(err ? read() : err, kNoErr) << after;
            // Both sizes include the line end: "short" and its LF make 6.
            EXPECT_EQ(line.Str().size(), start ? 6u : 9001u) << after;
        }
    }
    EXPECT_EQ(FPClose(refnum), kNoErr);
}
