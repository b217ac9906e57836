/*
 * Writes and reads datalogs, files whose records share one type, through the calls that programs
 * use, and checks results, errors and the bytes on disk. Those calls name types by their index in
 * a map, which the fixture or the test provides. Many tests fill a log, close it, change its bytes
 * and open it again, which stands for power cuts, old versions and damage. A refnum keeps the
 * position for reading, while writing adds records at the end. So tests go to record 0 or open the
 * file again before they read back what they wrote.
 */
#include "services/files/Datalogs.h"
#include "core/ByteOrder.h"
#include "services/files/FilePositions.h"
#include "services/files/FilesFixture.h"
#include "support/FailingFiles.h"
#include "types/core/TDHooks.h"
#include "types/core/variants/TDJQVariant.h"
#include "types/flat/OldTypeForm.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/DataCopy.h"
#include "types/kinds/numbers/TDFixedPoint.h"
#include "types/kinds/texts/TDPath.h"
#include "types/kinds/texts/TDSubString.h"
#include <random>
#include <thread>

class DatalogsTest : public FilesFixture {
protected:
    // These are the indexes into m_map, and both lists must keep the same order. Tests also
    // calculate with them: for kString and kInt32, type + 1 is the array of that type and type + 2
    // the refnum of its datalog.
    enum { kString, kStrings, kStringLog, kInt32, kInt32s, kInt32Log, kBool };
    SomeMap m_map{GetStringTD(), TDRArray(1, GetStringTD()), TDRDataLogRefnum(GetStringTD(), ""), GetiL(), TDRArray(1, GetiL()),
                  TDRDataLogRefnum(GetiL(), ""), GetBoolTD()};

    // The default access 0 allows reading and writing. The 0 behind the refnum means that an old
    // datalog is not converted, but gives kConvertFirst. Tests that want the conversion call
    // RTFPOpen themselves and pass 1.
    MgErr OpenLog(const std::string& name, int32_t operation, int32_t type, uint32_t* refnum, int32_t access = 0)
    {
        const PathRef path = At(name);
        return RTFPOpen(&path, FileOperation(operation), FileOpenMode(access), kFMDenyAll, &m_map, type, refnum, 0, nullptr);
    }
    // Replaces the file "log" if there is one, so a test can call this repeatedly. The caller has
    // to close the refnum.
    uint32_t NewLog(int32_t type)
    {
        uint32_t refnum = 0;
        EXPECT_EQ(OpenLog("log", kReplaceOrCreateFile, type, &refnum), kNoErr);
        return refnum;
    }
    MgErr WriteString(uint32_t refnum, const std::string& text)
    {
        const LText record(text);
        return FPWriteDatalog(refnum, &m_map, kStringLog, kString, &record.h);
    }
    MgErr ReadString(uint32_t refnum, std::string* text)
    {
        LText record;
        // Without a count, one record is read as a plain value and not as an array.
        const MgErr err = FPReadDatalog(refnum, nullptr, &record.h, &m_map, kString, kInt32, kStringLog, 0, nullptr);
        *text = record.Str();
        return err;
    }
    // Reads from the present position; a count of -1 asks for all the records up to the end. If
    // there are fewer than asked for, the texts hold those that were found and the error tells
    // about the rest.
    MgErr ReadStrings(uint32_t refnum, int32_t count, std::vector<std::string>* texts)
    {
        LStrArrayHandle array = nullptr;
        const MgErr err = FPReadDatalog(refnum, &count, &array, &m_map, kStrings, kInt32, kStringLog, 0, nullptr);
        texts->clear();
        // The handle starts as null and may still be null after an error, so it is checked before
        // its count is used.
        for (int32_t i = 0; array && i < (*array)->count; i++)
            texts->emplace_back(reinterpret_cast<const char*>(LHStrBuf((*array)->elements[i])), LHStrLen((*array)->elements[i]));
        EXPECT_EQ(LStrArrayResize(&array, 0), kNoErr);
        return err;
    }
    MgErr GoTo(uint32_t refnum, int64_t record, int64_t* reached = nullptr)
    {
        // The call takes the wanted record from this variable and puts the reached one into it.
        // Behind the end these differ.
        int64_t position = record;
        const MgErr err = FPSeek(refnum, &m_map, kStringLog, kPositionFromStart, nullptr, &position, 0);
        if (reached)
            *reached = position;
        return err;
    }
    int32_t Count(uint32_t refnum)
    {
        // Starts with -1, so that a failed call can't look like an empty datalog.
        int32_t count = -1;
        EXPECT_EQ(FPEOF(refnum, &m_map, kStringLog, kPositionFromStart, 0, &count, nullptr), kNoErr);
        return count;
    }
};

// Gives i % 7 letters and then the number: 7 gives "7", 9 gives "xx9" and 130 gives "xxxx130".
// Neighbours differ in size, so the place of a record can't be calculated from its number, and a
// wrong record is noticed by its text.
static std::string TextOf(int i) { return std::string(size_t(i % 7), 'x') + std::to_string(i); }

TEST_F(DatalogsTest, HaveAHeadOfTypeAndCount)
{
    const uint32_t refnum = NewLog(kInt32);
    const int32_t number = 0x01020304;
    EXPECT_EQ(FPClose(refnum), kNoErr);
    const std::string head = Contents("log");
    // The four words are the letters DTLG, the version, the number of records and a word that is
    // zero here. The type follows them.
    EXPECT_EQ(DigitsOf(head.data(), 16), Compact("44544C47 08008005 00000000 00000000"));
    uint32_t again;
    ASSERT_EQ(OpenLog("log", kOpenFile, kInt32, &again), kNoErr);
    EXPECT_EQ(FPWriteDatalog(again, &m_map, kInt32Log, kInt32, &number), kNoErr);
    // The first number is the size of the array, and the two pointers below make a handle of it.
    // Written to the log, it becomes two records, 5 and 6, and its size is not stored.
    const int32_t two[] = {2, 5, 6};
    const int32_t* const master = two;
    const int32_t* const* const array = &master;
    EXPECT_EQ(FPWriteDatalog(again, &m_map, kInt32Log, kInt32s, &array), kNoErr);
    // A string type doesn't fit the records of this log. The count of 3 below, 1 + 2, shows that
    // the refused call has added nothing.
    EXPECT_EQ(FPWriteDatalog(again, &m_map, kInt32Log, kString, &array), kArgErr);
    EXPECT_EQ(FPClose(again), kNoErr);
    const std::string all = Contents("log");
    EXPECT_EQ(DigitsOf(all.data() + 8, 8), Compact("00000003 00000000"));
    // The new bytes begin where the empty log ended, so its head has kept its length.
    EXPECT_EQ(all.substr(head.size()), BytesOf("01020304 00000005 00000006"));
}

TEST_F(DatalogsTest, AreOpenedOnlyAsWhatTheyAre)
{
    EXPECT_EQ(FPClose(NewLog(kString)), kNoErr);
    const std::string log = Contents("log");
    // Any value but 0 will do, since the check below wants to see that a failed opening sets the
    // refnum to 0.
    uint32_t refnum = 77;
    EXPECT_EQ(OpenLog("log", kOpenFile, kInt32, &refnum), kNoDatalogErr);
    // Truncating an existing datalog is refused, even by the operation that could create a new
    // one.
    EXPECT_EQ(OpenLog("log", kOpenFile, kString, &refnum, kFMTruncate), kArgErr);
    EXPECT_EQ(OpenLog("log", kOpenOrCreateFile, kString, &refnum, kFMTruncate), kArgErr);
    EXPECT_EQ(refnum, 0u);
    std::string text;  // a new datalog may also be opened for writing only
    ASSERT_EQ(OpenLog("new", kOpenOrCreateFile, kString, &refnum, kFMTruncate), kNoErr);
    EXPECT_EQ(WriteString(refnum, "a"), kNoErr);
    EXPECT_EQ(GoTo(refnum, 0), kNoErr);
    EXPECT_EQ(ReadString(refnum, &text), kNoErr);
    EXPECT_EQ(FPClose(refnum), kNoErr);
    // These are an empty file, a file that is no datalog, and logs whose version is too old or too
    // new. For the newest one, the first byte of the version is raised from 08 to 20.
    const struct {
        std::string contents;
        MgErr err;
    } cases[] = {{"", kEndOfFileErr}, {"some text of many letters", kNoDatalogErr}, {"DTLG\0\0\0\1" + log.substr(8), kOlderVersionErr},
                 {"DTLG\x20" + log.substr(5), kNewerVersionErr}};
    for (const auto& c : cases) {
        Put("other", c.contents);
        EXPECT_EQ(OpenLog("other", kOpenFile, kString, &refnum), c.err);
        // A refused file must keep its bytes.
        EXPECT_EQ(Contents("other"), c.contents);
    }
}

TEST_F(DatalogsTest, FindRecordsThatDifferInSize)
{
    const uint32_t refnum = NewLog(kString);
    constexpr int kCount = 16700;  // so many that the index has three levels
    // The first 130 records are written one by one and the others in a single call, so the index
    // is built in both ways.
    for (int i = 0; i < 130; i++)
        ASSERT_EQ(WriteString(refnum, TextOf(i)), kNoErr);
    LStrArrayHandle rest = nullptr;
    ASSERT_EQ(LStrArrayResize(&rest, kCount - 130), kNoErr);
    for (int i = 130; i < kCount; i++)
        ASSERT_EQ(CToLHStr(TextOf(i).c_str(), &(*rest)->elements[i - 130]), kNoErr);
    EXPECT_EQ(FPWriteDatalog(refnum, &m_map, kStringLog, kStrings, &rest), kNoErr);
    EXPECT_EQ(LStrArrayResize(&rest, 0), kNoErr);
    EXPECT_EQ(Count(refnum), kCount);
    std::string text;
    // The numbers lie on both sides of 128 and of 128 * 128 = 16384, where the index grows, and
    // 16699 is the last record. Going back to 5 at the end leaves the position at 6 for the reads
    // below.
    for (const int i : {0, 127, 128, 129, 300, 16383, 16384, 16699, 5}) {
        EXPECT_EQ(GoTo(refnum, i), kNoErr);
        EXPECT_EQ(ReadString(refnum, &text), kNoErr);
        EXPECT_EQ(text, TextOf(i));
    }
    std::vector<std::string> texts;
    EXPECT_EQ(ReadStrings(refnum, 2, &texts), kNoErr);
    EXPECT_EQ(texts, (std::vector{TextOf(6), TextOf(7)}));
    EXPECT_EQ(ReadStrings(refnum, -1, &texts), kNoErr);
    // Records 0 to 7 lie before the position now, which leaves 16700 - 8 = 16692.
    ASSERT_EQ(texts.size(), size_t(kCount - 8));
    for (int i = 8; i < kCount; i++)
        ASSERT_EQ(texts[i - 8], TextOf(i));
    EXPECT_EQ(ReadString(refnum, &text), kEndOfFileErr);
    int64_t reached;
    // A seek behind the end fails, but it moves to the end and reports that place.
    EXPECT_EQ(GoTo(refnum, kCount + 5, &reached), kEndOfFileErr);
    EXPECT_EQ(reached, kCount);
    EXPECT_EQ(FPClose(refnum), kNoErr);
}

TEST_F(DatalogsTest, GoOnAfterTheyWereCut)
{
    const uint32_t refnum = NewLog(kString);
    // Every round adds records and then cuts the log to a smaller number than the round before.
    // The first adds 20000 and cuts nothing, the second goes from 21000 to 16384, the last from
    // 1001 to 0. The numbers include places at which the index loses a level.
    for (const int cut : {20000, 16384, 300, 128, 100, 1, 0}) {
        LStrArrayHandle texts = nullptr;
        // The new texts go on from the present count. Record i thus holds TextOf(i) in all rounds,
        // however often the log was cut.
        const int before = Count(refnum), more = cut == 20000 ? 20000 : 1000;
        ASSERT_EQ(LStrArrayResize(&texts, more), kNoErr);
        for (int i = 0; i < more; i++)
            ASSERT_EQ(CToLHStr(TextOf(before + i).c_str(), &(*texts)->elements[i]), kNoErr);
        ASSERT_EQ(FPWriteDatalog(refnum, &m_map, kStringLog, kStrings, &texts), kNoErr);
        EXPECT_EQ(LStrArrayResize(&texts, 0), kNoErr);
        // Cutting can't make a log longer, not even by one record.
        EXPECT_EQ(FPSetNumRecords(refnum, &m_map, kStringLog, uint32_t(before + more + 1)), kArgErr);
        // The index names a string here and not the refnum of a datalog, so nothing may be cut.
        EXPECT_EQ(FPSetNumRecords(refnum, &m_map, kString, 0), kArgErr);
        ASSERT_EQ(FPSetNumRecords(refnum, &m_map, kStringLog, uint32_t(cut)), kNoErr) << cut;
        EXPECT_EQ(Count(refnum), cut);
        std::vector<std::string> all;
        // The position may lie behind the new end, so reading has to start from the first record.
        ASSERT_EQ(GoTo(refnum, 0), kNoErr);
        ASSERT_EQ(ReadStrings(refnum, -1, &all), kNoErr) << cut;
        ASSERT_EQ(all.size(), size_t(cut));
        for (int i = 0; i < cut; i++)
            ASSERT_EQ(all[i], TextOf(i));
    }
    EXPECT_EQ(FPClose(refnum), kNoErr);
}

TEST_F(DatalogsTest, KeepRecordsOfAnyType)
{
    const TDR texts = TDRArray(1, GetStringTD()), both = TDRCluster(TDWCluster("") << TDWBoolean("on") << TDWString("name") << TDWArray(2, GetiW(), "grid"));
    // The digits are the flattened values. In the first path, the size 6 counts the bytes behind
    // it: 0000, 0001, 01 and 61. In the cluster with the grid, 00000001 00000002 are the sizes of
    // one row with two numbers, 7 and 8. Second records are mostly empty values.
    const struct {
        TDR type;
        const char* records[2];
    } cases[] = {
        {GetBoolTD(), {"01", "00"}},
        {GetPathTD(), {"50544830 00000006 0000 0001 01 61", "50544830 00000004 0000 0000"}},
        {texts, {"00000002 00000001 61 00000000", "00000000"}},
        {both, {"01 00000001 61 00000001 00000002 0007 0008", "00 00000000 00000000 00000000"}},
        {TDRCluster(TDWCluster("") << TDWBoolean("on") << TDWInt32("count")), {"01 00000005", "00 FFFFFFFF"}},
    };
    for (const auto& c : cases) {
        // Each type gets a map of its own, with the type at 0 and the refnum at 1, as the calls
        // below expect.
        SomeMap map{c.type, TDRDataLogRefnum(c.type, "")};
        const PathRef path = At("log");
        uint32_t refnum;
        ASSERT_EQ(RTFPOpen(&path, kReplaceOrCreateFile, kFMReadWrite, kFMDenyAll, &map, 0, &refnum, 0, nullptr), kNoErr);
        for (const char* const digits : c.records) {
            TestDatum record(c.type, digits);
            EXPECT_EQ(FPWriteDatalog(refnum, &map, 1, 0, record.Data()), kNoErr) << digits;
        }
        EXPECT_EQ(FPClose(refnum), kNoErr);
        ASSERT_EQ(RTFPOpen(&path, kOpenFile, kFMReadWrite, kFMDenyAll, &map, 0, &refnum, 0, nullptr), kNoErr);
        for (const char* const digits : c.records) {
            TestDatum record(c.type);
            EXPECT_EQ(FPReadDatalog(refnum, nullptr, record.Data(), &map, 0, -1, 1, 0, nullptr), kNoErr) << digits;
            EXPECT_EQ(record.Digits(), Compact(digits));
        }
        EXPECT_EQ(FPClose(refnum), kNoErr);
    }
}

// The file has the layout of today, but the header names an old version.
TEST_F(DatalogsTest, OldOnesAreConvertedBeforeTheyAreWrittenTo)
{
    uint32_t refnum = NewLog(kInt32);
    for (const int32_t number : {7, 8})
        ASSERT_EQ(FPWriteDatalog(refnum, &m_map, kInt32Log, kInt32, &number), kNoErr);
    EXPECT_EQ(FPClose(refnum), kNoErr);
    // A log of today with the same records. The converted file must equal it byte for byte.
    const std::string present = Contents("log");
    // Types in the old form are read by this function, so it has to be set before such a file is
    // opened.
    SetReadOldTDProc(DoReadOldTD);
    const std::string type = BytesOf("0004 0003");  // in the form of versions up to 8.0: size, type code
    // The log is put together from a header with the old version and the count 2, the type in its
    // old form, and the records 7 and 8.
    Put("log", BytesOf("44544C47 0800607F 00000002 00000000") + type + BytesOf("00000007 00000008"));
    const std::string old = Contents("log");
    // For reading only, an old log can be opened without a conversion.
    MgErr err = OpenLog("log", kOpenFile, kInt32, &refnum, kFMReadOnly);
    EXPECT_EQ(err, kNoErr);
    EXPECT_EQ(FPClose(refnum), kNoErr);
    ASSERT_EQ(OpenLog("log", kOpenFile, kInt32, &refnum), kConvertFirst);
    const PathRef path = At("log");
    // The 1 behind the refnum allows the conversion.
    ASSERT_EQ(RTFPOpen(&path, kOpenFile, kFMReadWrite, kFMDenyAll, &m_map, kInt32, &refnum, 1, nullptr), kNoErr);
    EXPECT_EQ(FPClose(refnum), kNoErr);
    EXPECT_EQ(Contents("log"), present);
    // Without its last byte the record 8 is incomplete, so the converted log has one record, the
    // 7.
    Put("log", old.substr(0, old.size() - 1));  // a power cut has cut off the last record
    ASSERT_EQ(OpenLog("log", kOpenFile, kInt32, &refnum), kConvertFirst);
    ASSERT_EQ(RTFPOpen(&path, kOpenFile, kFMReadWrite, kFMDenyAll, &m_map, kInt32, &refnum, 1, nullptr), kNoErr);
    EXPECT_EQ(Count(refnum), 1);
    EXPECT_EQ(FPClose(refnum), kNoErr);
    // Byte 11 is the lowest byte of the count, which becomes 1 instead of 2. The conversion still
    // has to find both records, so the result equals the full log again.
    Put("log", std::string(old).replace(11, 1, 1, 1));  // a power cut has lost the last header
    ASSERT_EQ(OpenLog("log", kOpenFile, kInt32, &refnum), kConvertFirst);
    ASSERT_EQ(RTFPOpen(&path, kOpenFile, kFMReadWrite, kFMDenyAll, &m_map, kInt32, &refnum, 1, nullptr), kNoErr);
    EXPECT_EQ(FPClose(refnum), kNoErr);
    EXPECT_EQ(Contents("log"), present);
    int files = 0;
    // The conversion must not leave a file of its own behind. The datalog itself is named "log"
    // without an extension and isn't counted.
    for (const auto& entry : std::filesystem::recursive_directory_iterator(HostPath("")))
        files += entry.path().extension() == ".log";
    EXPECT_EQ(files, 0);
}

// In the oldest datalogs, booleans have two bytes, and types have another form.
TEST_F(DatalogsTest, OfTheOldestEnginesAreRead)
{
    SetReadOldTDProc(DoReadOldTD);
    const TDR cluster = TDRCluster(TDWCluster("") << TDWBoolean("on") << TDWInt32("count"));
    // Each head holds a version, the count 2, a zero word and the type. Type code 0020 has
    // booleans of two bytes, so 0000 8000 is read as false and true. Code 0021 in the last case
    // has booleans of one byte already, and the stored bytes are the records.
    const struct {
        const char* head;
        TDR type;
        const char *stored, *records;
    } cases[] = {
        {"00000002 00000002 00000000 0004 0020", GetBoolTD(), "0000 8000", "00 01"},
        {"00000002 00000002 00000000 000E 0050 0002 0004 0020 0004 0003", cluster, "8000 00000005 0000 00000006", "01 00000005 00 00000006"},
        {"00000003 00000002 00000000 000E 0050 0002 0004 0021 0004 0003", cluster, "01 00000005 00 00000006", "01 00000005 00 00000006"},
    };
    for (const auto& c : cases) {
        const SomeMap map{c.type, TDRDataLogRefnum(c.type, ""), TDRArray(1, c.type)};
        Put("log", "DTLG" + BytesOf(c.head) + BytesOf(c.stored));
        const PathRef path = At("log");
        uint32_t refnum;
        // Used before and after the conversion, which must not change what is read. It takes the
        // refnum by reference and so uses the one that was opened last.
        const auto read = [&] {
            int32_t count = -1;
            TestDatum all(map.GetTME(2).GetTD());
            EXPECT_EQ(FPReadDatalog(refnum, &count, all.Data(), &map, 2, -1, 1, 0, nullptr), kNoErr) << c.head;
            // The result is an array, so its size 2 comes before the records.
            EXPECT_EQ(all.Digits(), Compact("00000002") + Compact(c.records)) << c.head;
        };
        ASSERT_EQ(RTFPOpen(&path, kOpenFile, kFMReadOnly, kFMDenyAll, &map, 0, &refnum, 0, nullptr), kNoErr) << c.head;
        read();
        EXPECT_EQ(FPClose(refnum), kNoErr);
        // Writing to such a log is possible only after a conversion, which the next call allows.
        ASSERT_EQ(RTFPOpen(&path, kOpenFile, kFMReadWrite, kFMDenyAll, &map, 0, &refnum, 0, nullptr), kConvertFirst);
        ASSERT_EQ(RTFPOpen(&path, kOpenFile, kFMReadWrite, kFMDenyAll, &map, 0, &refnum, 1, nullptr), kNoErr) << c.head;
        read();
        EXPECT_EQ(FPClose(refnum), kNoErr);
    }
}

// A damaged datalog gives errors, or data that it could have contained. Nothing else happens.
TEST_F(DatalogsTest, DamagedOnesAreRefusedWithoutHarm)
{
    uint32_t refnum = NewLog(kString);
    for (int i = 0; i < 140; i++)
        ASSERT_EQ(WriteString(refnum, TextOf(i)), kNoErr);
    EXPECT_EQ(FPClose(refnum), kNoErr);
    const std::string whole = Contents("log");
    // The fixed seed gives the same damages in each run.
    std::mt19937 random(7);
    int opened = 0, failed = 0;
    for (int round = 0; round < 600; round++) {
        std::string bytes = whole;
        // Odd rounds damage only the first 60 bytes, where a wrong byte changes how the rest is
        // understood. Even rounds hit any place.
        const bool inHead = round % 2;
        // One to three bytes are changed, and each fifth round also cuts the file.
        for (int i = 0; i < 1 + round % 3; i++)
            bytes[random() % (inHead ? 60 : bytes.size())] = char(random());
        if (round % 5 == 0)
            bytes.resize(random() % bytes.size());
        Put("bad", bytes);
        const MgErr openErr = OpenLog("bad", kOpenFile, kString, &refnum);
        // A damaged version can look like an old one. Then kConvertFirst is a fair answer and the
        // round goes on.
        if (openErr && openErr != kConvertFirst) {
            failed++;
            continue;
        }
        opened++;
        std::vector<std::string> texts;
        (void)ReadStrings(refnum, -1, &texts);
        // These are the first and last records and those around 128, where another part of the
        // index is used.
        for (const int record : {0, 1, 127, 128, 139})
            if (std::string text; !GoTo(refnum, record))
                (void)ReadString(refnum, &text);
        (void)WriteString(refnum, "more");
        (void)FPSetNumRecords(refnum, &m_map, kStringLog, 130);
        EXPECT_EQ(FPClose(refnum), kNoErr);
        // Writing one short record and cutting the log may let the file grow a little. A damaged
        // size or place must not make it large.
        EXPECT_LT(Contents("bad").size(), whole.size() + 3000);
        m_lines.Take();
    }
    // Both results have to occur. Otherwise the damages would be too weak or too strong to test
    // anything.
    EXPECT_GT(opened, 0);
    EXPECT_GT(failed, 0);
}

// After a power cut, the disk may have the header without the last records.
TEST_F(DatalogsTest, KeepTheirWholeRecordsAfterAPowerCut)
{
    for (const int type : {kInt32, kString}) {
        uint32_t refnum = NewLog(type);
        // The digits 00000000 are the number 0 and also an empty string, so a record takes four
        // bytes in both logs.
        TestDatum record(m_map.GetTME(uint32_t(type)).GetTD(), "00000000"), all(m_map.GetTME(uint32_t(type + 1)).GetTD());
        const auto write = [&] { return FPWriteDatalog(refnum, &m_map, kStringLog, type, record.Data()); };
        const auto readAll = [&] {
            int32_t count = -1;
            EXPECT_EQ(FPReadDatalog(refnum, &count, all.Data(), &m_map, type + 1, kInt32, kStringLog, 0, nullptr), kNoErr);
            return count;
        };
        for (int i = 0; i < 3; i++)
            ASSERT_EQ(write(), kNoErr);
        EXPECT_EQ(FPClose(refnum), kNoErr);
        // The header still counts three records, but the last one has lost two of its bytes.
        std::filesystem::resize_file(HostPath("log"), std::filesystem::file_size(HostPath("log")) - 2);

        // Comes first because opening for writing changes the file.
        ASSERT_EQ(OpenLog("log", kOpenFile, type, &refnum, kFMReadOnly), kNoErr);
        EXPECT_EQ(readAll(), 2);
        EXPECT_EQ(FPClose(refnum), kNoErr);
        ASSERT_EQ(OpenLog("log", kOpenFile, type, &refnum), kNoErr);
        EXPECT_EQ(Count(refnum), 2) << "opening a log for writing must remove an incomplete last record";
        // The new record takes the place of the incomplete one, which gives three whole records
        // again.
        EXPECT_EQ(write(), kNoErr);
        ASSERT_EQ(GoTo(refnum, 0), kNoErr);
        EXPECT_EQ(readAll(), 3);
        EXPECT_EQ(FPClose(refnum), kNoErr);
    }
}

// One bit in the header is wrong. Opening the file for writing must not remove any records.
TEST_F(DatalogsTest, LoseNothingByAWrongCountOrIndex)
{
    constexpr int kCount = 200;
    uint32_t refnum = NewLog(kString);
    for (int i = 0; i < kCount; i++)
        ASSERT_EQ(WriteString(refnum, TextOf(i)), kNoErr);
    EXPECT_EQ(FPClose(refnum), kNoErr);
    const std::string whole = Contents("log");
    // Opens the log as a program would and compares all the texts with those that were written.
    const auto recordsAre = [&](size_t count) {
        std::vector<std::string> texts;
        ASSERT_EQ(OpenLog("bad", kOpenFile, kString, &refnum), kNoErr);
        ASSERT_EQ(ReadStrings(refnum, -1, &texts), kNoErr);
        EXPECT_EQ(FPClose(refnum), kNoErr);
        ASSERT_EQ(texts.size(), count);
        for (size_t i = 0; i < count; i++)
            ASSERT_EQ(texts[i], TextOf(int(i)));
    };
    for (int bit = 0; bit < 64 && !HasFailure(); bit++) {
        SCOPED_TRACE("bit " + std::to_string(bit));
        std::string bytes = whole;
        // Goes backwards from byte 15. Bits 0 to 31 lie in the last word of the header and bits 32
        // to 63 in the count before it. Bit 35 changes byte 11 from C8 to C0, so the header claims
        // 192 records instead of 200.
        bytes[size_t(15 - bit / 8)] ^= char(1 << bit % 8);
        Put("bad", bytes);
        ASSERT_EQ(OpenLog("bad", kOpenFile, kString, &refnum), kNoErr);
        // If the log believes in more records than there are, the next one would land at a wrong
        // place. Then writing has to fail. In the other cases nothing is written, as the right
        // side isn't evaluated.
        const bool isTooMany = bit >= 32 && Count(refnum) > kCount;
        EXPECT_TRUE(!isTooMany || WriteString(refnum, "new")) << "a record was written where a damaged count places it, inside another record";
        EXPECT_EQ(FPClose(refnum), kNoErr);
        // Joins the sound header with the rest of the file as the engine has left it. If opening
        // had cut off or changed any record, the comparison below would notice.
        Put("bad", whole.substr(0, 16) + Contents("bad").substr(16));
        recordsAre(kCount);
    }
}

TEST_F(DatalogsTest, LoseNothingByAWrongCountAndAWrongSize)
{
    constexpr int kCount = 400;
    uint32_t refnum = NewLog(kString);
    for (int i = 0; i < kCount; i++)
        ASSERT_EQ(WriteString(refnum, TextOf(i)), kNoErr);
    EXPECT_EQ(FPClose(refnum), kNoErr);
    const std::string whole = Contents("log");
    for (const int i : {292, 365, 384}) {  // places at which the engine looks for the end
        // The four bytes before a text are its size, with the highest byte first.
        const size_t text = whole.find(TextOf(i));
        ASSERT_NE(text, whole.npos);
        std::string bytes = whole;
        // Adds 4 * 256 to the count, so 400 becomes 1424, and the engine has to look for the real
        // end.
        bytes[10] ^= 4;
        // Adds 0x10000000 to the size of this record, which then seems to reach far behind the end
        // of the file.
        bytes[text - 4] ^= 0x10;
        Put("log", bytes);
        ASSERT_EQ(OpenLog("log", kOpenFile, kString, &refnum), kNoErr);
        EXPECT_EQ(FPClose(refnum), kNoErr);
        // The header may be corrected, but all bytes behind it must stay. A record with a wrong
        // size is no reason to cut off those that follow it.
        EXPECT_TRUE(Contents("log").substr(16) == bytes.substr(16)) << i;
    }
}

// A power cut has lost the last header. Records that the old header doesn't count are still used, and none of them is overwritten. Data that
// never reached the disk are zeros.
TEST_F(DatalogsTest, CountTheRecordsBehindAnOldHeader)
{
    constexpr uint32_t kCount = 200;
    for (const int type : {kInt32, kString}) {
        const int logType = type + 2;
        uint32_t refnum = NewLog(type);
        // Writes the number itself or its decimal text, depending on the type of the log.
        const auto write = [&](uint32_t number) {
            const LText text(std::to_string(number));
            return FPWriteDatalog(refnum, &m_map, logType, type, type == kInt32 ? static_cast<const void*>(&number) : &text.h);
        };
        // The numbers start at 1, because a record of zeros would look like data that never
        // reached the disk.
        for (uint32_t i = 1; i <= kCount; i++)
            ASSERT_EQ(write(i), kNoErr);
        EXPECT_EQ(FPClose(refnum), kNoErr);
        const std::string whole = Contents("log");
        // Each case has the count in the header, the count that must be found, and bytes to add at
        // the end. Forty zeros could pass for ten numbers or ten empty strings, but they must not
        // be counted. "abc" is too short for a record.
        const struct {
            uint32_t counted, whole;
            std::string end;
        } cases[] = {{kCount, kCount, ""}, {kCount - 1, kCount, ""}, {150, kCount, ""}, {130, kCount, std::string(40, 0)}, {kCount, kCount, std::string(40, 0)}, {150, kCount, "abc"}};
        for (const auto& c : cases) {
            SCOPED_TRACE(std::to_string(type) + ", " + std::to_string(c.counted));
            // Changes the count in a copy, so that each case starts from the whole log.
            Put("log", std::string(whole).replace(8, 4, BytesOf(DigitsOf(&c.counted, 4).c_str())) + c.end);
            ASSERT_EQ(OpenLog("log", kOpenFile, type, &refnum), kNoErr);
            EXPECT_EQ(Count(refnum), int32_t(c.whole));
            // The new record must become number 201, directly behind the last whole one. If it
            // went where the old header ends, it would overwrite a record.
            EXPECT_EQ(write(kCount + 1), kNoErr);
            for (uint32_t i = 1; i <= kCount + 1 && !HasFailure(); i++) {
                TestDatum read(m_map.GetTME(uint32_t(type)).GetTD());
                // Going to each record alone also tests that the index was completed for those
                // that the header didn't count.
                ASSERT_EQ(GoTo(refnum, i - 1), kNoErr);
                ASSERT_EQ(FPReadDatalog(refnum, nullptr, read.Data(), &m_map, type, -1, logType, 0, nullptr), kNoErr);
                const std::string text = std::to_string(i);
                const uint32_t length = uint32_t(text.size());
                EXPECT_EQ(read.Digits(), type == kInt32 ? DigitsOf(&i, 4) : DigitsOf(&length, 4) + DigitsOf(text.data(), length));
            }
            EXPECT_EQ(FPClose(refnum), kNoErr);
        }
    }
}

// The last record is damaged, as if only the first half of a block had been written.
TEST_F(DatalogsTest, OpenWhateverTheirLastRecordSays)
{
    const SomeMap map{GetJqVariantTD(), TDRDataLogRefnum(GetJqVariantTD(), "")};
    const PathRef path = At("log");
    uint32_t refnum;
    ASSERT_EQ(RTFPOpen(&path, kReplaceOrCreateFile, kFMReadWrite, kFMDenyAll, &map, 0, &refnum, 0, nullptr), kNoErr);
    TestDatum variant(GetJqVariantTD());
    const TDR type = TDRCluster(TDWCluster("") << TDWBoolean("on") << TDWString("name") << TDWInt32("count"));
    TestDatum value(type, "01 00000003 616263 00000005");
    ASSERT_EQ(SetJqVariantSlotContents(static_cast<JqVariant**>(variant.Data()), value.Data(), type), kNoErr);
    size_t start = 0;
    for (int i = 0; i < 5; i++) {
        // The flush in each round brings the file to its full size. After the loop, start is
        // therefore the place where the fifth record begins.
        start = i ? std::filesystem::file_size(HostPath("log")) : 0;
        ASSERT_EQ(FPWriteDatalog(refnum, &map, 1, 0, variant.Data()), kNoErr);
        ASSERT_EQ(FPFlush(refnum), kNoErr);
    }
    EXPECT_EQ(FPClose(refnum), kNoErr);
    const std::string whole = Contents("log");
    std::mt19937 random(3);
    // Whatever the last record looks like, the log must open, keep the four records before it and
    // take another one.
    const auto open = [&](const std::string& bytes) {
        Put("log", bytes);
        ASSERT_EQ(RTFPOpen(&path, kOpenFile, kFMReadWrite, kFMDenyAll, &map, 0, &refnum, 0, nullptr), kNoErr);
        EXPECT_GE(Count(refnum), 4);
        EXPECT_EQ(FPWriteDatalog(refnum, &map, 1, 0, variant.Data()), kNoErr);
        EXPECT_EQ(FPClose(refnum), kNoErr);
        m_lines.Take();
    };
    // Every length is tried that leaves only a part of the last record. The missing rest is first
    // absent, then zeros, then random bytes.
    for (size_t size = start + 1; size < whole.size() && !HasFailure(); size++) {
        std::string bytes = whole.substr(0, size);
        open(bytes);
        // Brings the string back to its full length, with zeros in the new part.
        bytes.resize(whole.size());
        open(bytes);
        for (size_t i = size; i < bytes.size(); i++)
            bytes[i] = char(random());
        open(bytes);
    }
}

TEST_F(DatalogsTest, KeepWhatVariantsHold)
{
    TDWFixedPoint number;
    number.SetEncoding(true, 64, 32, kFXPInvalidPartLength);
    // The status takes a byte of its own behind the eight bytes of the number, so the value has
    // nine bytes.
    number.SetIncludeOverflowStatus(true);
    const SomeMap map{GetJqVariantTD(), TDRDataLogRefnum(GetJqVariantTD(), "")};
    const TDR type = TDRFixedPoint(number);
    const PathRef path = At("log");
    uint32_t refnum;
    ASSERT_EQ(RTFPOpen(&path, kReplaceOrCreateFile, kFMReadWrite, kFMDenyAll, &map, 0, &refnum, 0, nullptr), kNoErr);
    TestDatum value(type), written(GetJqVariantTD()), read(GetJqVariantTD());
    // Sets the memory of the value directly: eight different bytes, then 1 as the status. A lost
    // status or a wrong order of bytes would show in the digits.
    std::memcpy(value.Data(), "\x12\x34\x56\x78\x9A\xBC\xDE\xF1\x01", 9);
    ASSERT_EQ(SetJqVariantSlotContents(static_cast<JqVariant**>(written.Data()), value.Data(), type), kNoErr);
    ASSERT_EQ(FPWriteDatalog(refnum, &map, 1, 0, written.Data()), kNoErr);
    ASSERT_EQ(GoTo(refnum, 0), kNoErr);
    ASSERT_EQ(FPReadDatalog(refnum, nullptr, read.Data(), &map, 0, -1, 1, 0, nullptr), kNoErr);
    EXPECT_EQ(read.Digits(), written.Digits());
    EXPECT_EQ(FPClose(refnum), kNoErr);
}

// Many records were written at once, and only the first ones reached the disk.
TEST_F(DatalogsTest, KeepTheWholeRecordsOfAnArrayAfterAPowerCut)
{
    constexpr int kCount = 16000;
    uint32_t refnum = NewLog(kString);
    LStrArrayHandle array = nullptr;
    ASSERT_EQ(LStrArrayResize(&array, kCount), kNoErr);
    for (int i = 0; i < kCount; i++)
        ASSERT_EQ(CToLHStr(TextOf(i).c_str(), &(*array)->elements[i]), kNoErr);
    ASSERT_EQ(FPWriteDatalog(refnum, &m_map, kStringLog, kStrings, &array), kNoErr);
    EXPECT_EQ(LStrArrayResize(&array, 0), kNoErr);
    EXPECT_EQ(FPClose(refnum), kNoErr);
    const auto whole = std::filesystem::file_size(HostPath("log"));
    // Both sizes are parts of the first length, so the second step shortens the same file further.
    for (const uint32_t left : {95, 50}) {  // records that are left of 100
        std::filesystem::resize_file(HostPath("log"), whole * left / 100);
        // Read-only access comes first, as it has to cope with the cut file before the other
        // access may repair it.
        for (const int32_t access : {int32_t(kFMReadOnly), 0}) {
            std::vector<std::string> texts;
            ASSERT_EQ(OpenLog("log", kOpenFile, kString, &refnum, access), kNoErr);
            EXPECT_EQ(ReadStrings(refnum, -1, &texts), kNoErr);
            // With 95 percent, 15200 records are expected, and 800 more or fewer are accepted.
            EXPECT_NEAR(double(texts.size()), kCount * left / 100., kCount / 20.);  // the first records are shorter
            for (size_t i = 0; i < texts.size(); i++)
                ASSERT_EQ(texts[i], TextOf(int(i)));
            // The count is compared only when the log is open for writing.
            EXPECT_TRUE(access || Count(refnum) == int32_t(texts.size()));
            EXPECT_EQ(FPClose(refnum), kNoErr);
        }
    }
}

// A header may claim more records than the file has. Reading must not allocate memory for them.
TEST_F(DatalogsTest, TakeNoMemoryForRecordsThatAreNotThere)
{
    ASSERT_EQ(FPClose(NewLog(kInt32)), kNoErr);
    std::string log = Contents("log");
    // The header claims 0x7FFFFFF0 records, but only the two numbers 1 and 2 follow.
    Put("log", log.replace(8, 4, BytesOf("7FFFFFF0")) + BytesOf("00000001 00000002"));
    uint32_t refnum;
    ASSERT_EQ(OpenLog("log", kOpenFile, kInt32, &refnum, kFMReadOnly), kNoErr);
    TestDatum read(m_map.GetTME(kInt32s).GetTD());
    // First all the records are asked for and then 0x10000000 of them, which would need 1 GiB.
    // Both calls return the two that exist, but only the second one reports the end of the file,
    // because it names a number that can't be met.
    for (const auto& [wanted, err] : {std::pair(-1, MgErr(kNoErr)), std::pair(0x10000000, MgErr(kEndOfFileErr))}) {
        int32_t count = wanted;
        ASSERT_EQ(GoTo(refnum, 0), kNoErr);
        EXPECT_EQ(FPReadDatalog(refnum, &count, read.Data(), &m_map, kInt32s, kInt32, kInt32Log, 0, nullptr), err);
        EXPECT_EQ(read.Digits(), Compact("00000002 00000001 00000002"));
    }
    EXPECT_EQ(FPClose(refnum), kNoErr);
}

TEST_F(DatalogsTest, GiveNothingBehindTheirNewEnd)
{
    for (const int type : {kInt32, kString}) {
        const uint32_t refnum = NewLog(type);
        TestDatum record(m_map.GetTME(uint32_t(type)).GetTD(), "00000000"), read(m_map.GetTME(uint32_t(type + 1)).GetTD());
        for (int i = 0; i < 3; i++)
            ASSERT_EQ(FPWriteDatalog(refnum, &m_map, kStringLog, type, record.Data()), kNoErr);
        ASSERT_EQ(GoTo(refnum, 0), kNoErr);
        int32_t all = -1;
        // Fills the array and moves the position behind the third record. Both matter for the
        // second read.
        ASSERT_EQ(FPReadDatalog(refnum, &all, read.Data(), &m_map, type + 1, kInt32, kStringLog, 0, nullptr), kNoErr);
        ASSERT_TRUE(read.Handle());
        // The position now lies behind the end, as only one record is left.
        ASSERT_EQ(FPSetNumRecords(refnum, &m_map, kStringLog, 1), kNoErr);
        all = -1;
        // The array still holds three records from before. The call has to empty it and must not
        // return old data as if it had been read.
        EXPECT_EQ(FPReadDatalog(refnum, &all, read.Data(), &m_map, type + 1, kInt32, kStringLog, 0, nullptr), kNoErr);
        EXPECT_EQ(all, 0);
        EXPECT_EQ(read.Digits(), "00000000");
        EXPECT_EQ(FPClose(refnum), kNoErr);
    }
}

TEST_F(DatalogsTest, TakeViewsOfStrings)
{
    // Index 2 is a view of a string. The log was made for strings and still accepts it, as a
    // record has the same bytes in both cases.
    const SomeMap map{GetStringTD(), TDRDataLogRefnum(GetStringTD(), ""), TDRSubString("")};
    const uint32_t refnum = NewLog(kString);
    // The view covers the first four bytes of a longer text, so only "some" may be stored.
    const SString view{reinterpret_cast<const uint8_t*>("some view"), 4, 1};
    EXPECT_EQ(FPWriteDatalog(refnum, &map, 1, 2, &view), kNoErr);
    ASSERT_EQ(GoTo(refnum, 0), kNoErr);
    std::string text;
    EXPECT_EQ(ReadString(refnum, &text), kNoErr);
    EXPECT_EQ(text, "some");
    EXPECT_EQ(FPClose(refnum), kNoErr);
}

// Programs can ask for data in an old form, which applies to byte streams. A datalog says itself in which form its records are.
TEST_F(DatalogsTest, AreReadInTheirOwnVersion)
{
    const TDR type = TDRCluster(TDWCluster("") << TDWBoolean("on") << TDWInt32("count"));
    const SomeMap map{type, TDRDataLogRefnum(type, "")};
    const PathRef path = At("log");
    uint32_t refnum;
    ASSERT_EQ(RTFPOpen(&path, kReplaceOrCreateFile, kFMReadWrite, kFMDenyAll, &map, 0, &refnum, 0, nullptr), kNoErr);
    TestDatum record(type, "01 00000005"), read(type);
    ASSERT_EQ(FPWriteDatalog(refnum, &map, 1, 0, record.Data()), kNoErr);
    ASSERT_EQ(GoTo(refnum, 0), kNoErr);
    // The number 0x400000 asks for the old form. The record must still be read with its boolean of
    // one byte, as it was written.
    EXPECT_EQ(FPReadDatalog(refnum, nullptr, read.Data(), &map, 0, -1, 1, 0x400000, nullptr), kNoErr);
    EXPECT_EQ(read.Digits(), Compact("01 00000005"));
    EXPECT_EQ(FPClose(refnum), kNoErr);
}

TEST_F(DatalogsTest, ReadsOnlyItsRecords)
{
    const uint32_t refnum = NewLog(kInt32);
    // The first number is the size of the array, so the records are 1, 2 and 3.
    const int32_t numbers[] = {3, 1, 2, 3};
    const int32_t* const master = numbers;
    const int32_t* const* const array = &master;
    ASSERT_EQ(FPWriteDatalog(refnum, &m_map, kInt32Log, kInt32s, &array), kNoErr);
    ASSERT_EQ(GoTo(refnum, 1), kNoErr);
    TestDatum read(m_map.GetTME(kInt32s).GetTD());
    // Five records are wanted from position 1, where only two are left. The call gives the records
    // 2 and 3, sets the count to 2 and reports the end of the file.
    int32_t count = 5;
    EXPECT_EQ(FPReadDatalog(refnum, &count, read.Data(), &m_map, kInt32s, kInt32, kInt32Log, 0, nullptr), kEndOfFileErr);
    EXPECT_EQ(read.Digits(), Compact("00000002 00000002 00000003"));
    EXPECT_EQ(count, 2);
    std::string text;
    // The refnum is valid, but its records are numbers and not strings.
    EXPECT_EQ(ReadString(refnum, &text), kNoDatalogErr);
    EXPECT_EQ(FPClose(refnum), kNoErr);
    // A byte stream is no datalog, so reading and writing records must both be refused.
    const uint32_t stream = Open("stream");
    EXPECT_EQ(ReadString(stream, &text), kNoDatalogErr);
    EXPECT_EQ(WriteString(stream, "a"), kNoDatalogErr);
    EXPECT_EQ(FPClose(stream), kNoErr);
}

// Half of the threads share a refnum. The others open the file themselves.
TEST_F(DatalogsTest, KeepTheRecordsOfParallelLoops)
{
    constexpr int kThreads = 4, kEach = 100;
    for (const int32_t type : {kString, kInt32}) {
        const uint32_t shared = NewLog(type);
        const auto append = [&](bool isShared) {
            uint32_t refnum = shared;
            if (!isShared) {
                // A failed ASSERT leaves only this function, so the other threads go on and are
                // joined as usual.
                ASSERT_EQ(OpenLog("log", kOpenFile, type, &refnum), kNoErr);
            }
            const int32_t number = 7;
            for (int i = 0; i < kEach; i++)
                EXPECT_EQ(type == kInt32 ? FPWriteDatalog(refnum, &m_map, kInt32Log, kInt32, &number) : WriteString(refnum, TextOf(i)), kNoErr);
            // The shared refnum stays open, because other threads may still use it and the count
            // below needs it.
            EXPECT_TRUE(isShared || !FPClose(refnum));
        };
        std::vector<std::thread> threads;
        for (int i = 0; i < kThreads; i++)
            threads.emplace_back(append, i % 2);
        for (std::thread& thread : threads)
            thread.join();
        // The shared refnum also has to see the records that were written through the others, 4 *
        // 100 in all. If two threads had written to the same place, the count would be smaller.
        EXPECT_EQ(Count(shared), kThreads * kEach);
        EXPECT_EQ(FPClose(shared), kNoErr);
    }
}

// The engine ends at each step of writing in turn, also where the index gets another level and where records are cut off.
TEST_F(DatalogsTest, KeepTheirRecordsWhenTheEngineEnds)
{
    // The three writes of the task lead from 127 to 130 records and so pass 128, where the index
    // gets another level.
    constexpr int kBefore = 127;
    uint32_t refnum = NewLog(kString);
    for (int i = 0; i < kBefore; i++)
        ASSERT_EQ(WriteString(refnum, TextOf(i)), kNoErr);
    EXPECT_EQ(FPClose(refnum), kNoErr);
    const std::string before = Contents("log");
    // All results are ignored, because the process may end within any of these calls. The last
    // write uses the text that record 128 had before the cut.
    const auto task = [&] {
        (void)OpenLog("log", kOpenFile, kString, &refnum);
        for (int i = kBefore; i < 130; i++)
            (void)WriteString(refnum, TextOf(i));
        (void)FPSetNumRecords(refnum, &m_map, kStringLog, 128);
        (void)WriteString(refnum, TextOf(128));
        (void)FPClose(refnum);
    };
    const auto check = [&] {
        ASSERT_EQ(OpenLog("log", kOpenFile, kString, &refnum), kNoErr);
        const int found = Count(refnum);
        // The records from before the task must survive. More may be there, depending on how far
        // the task got.
        EXPECT_GE(found, kBefore);
        // Record i holds TextOf(i) at each step of the task. The check can thus go on from any
        // count it finds and still knows all the texts.
        for (int i = found; i < found + 5; i++)
            EXPECT_EQ(WriteString(refnum, TextOf(i)), kNoErr);
        std::vector<std::string> texts;
        ASSERT_EQ(GoTo(refnum, 0), kNoErr);
        ASSERT_EQ(ReadStrings(refnum, -1, &texts), kNoErr);
        ASSERT_EQ(texts.size(), size_t(found + 5));
        for (int i = 0; i < found + 5; i++)
            EXPECT_EQ(texts[size_t(i)], TextOf(i));
        EXPECT_EQ(FPClose(refnum), kNoErr);
        // Puts the first state back, from which the next run of the task has to start.
        Put("log", before);
    };
    ForEachEndOfProcess(task, check);
}

// Applies random operations to a datalog and to a list, while one step fails.
TEST_F(DatalogsTest, EqualTheirModelWhenAStepFails)
{
    for (uint32_t seed = 0; seed < 150 && !HasFailure(); seed++) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        std::mt19937 random(seed);
        std::vector<std::string> model, read;
        uint32_t refnum = NewLog(kString);
        const auto records = [&] {  // this call may be the one that fails, so it is repeated
            int32_t count = -1;
            EXPECT_TRUE(!FPEOF(refnum, &m_map, kStringLog, kPositionFromStart, 0, &count, nullptr) || !FPEOF(refnum, &m_map, kStringLog, kPositionFromStart, 0, &count, nullptr));
            return uint32_t(count);
        };
        // The seed also chooses the step that fails, so different seeds hit different steps. Set
        // after the log was made, so that making it can't fail.
        FileFaults::FailAfter(int32_t(seed), seed % 2 ? EIO : ENOSPC);
        for (int i = 0; i < 60 && !HasFailure(); i++) {
            const uint32_t kind = random() % 10, count = uint32_t(model.size());
            if (kind < 7) {
                const std::string text = TextOf(int(random() % 1000));
                const MgErr err = WriteString(refnum, text);
                // An error without an injected fault doesn't change the model. If the log then had
                // the record after all, the comparison at the end would fail.
                if (!err || (FileFaults::HasFailed() && records() > count))  // the record may be there although the disk has not confirmed it
                    model.push_back(text);
            } else if (kind == 7 && count) {
                // This branch needs a count above 0, as there is no record to choose otherwise.
                const uint32_t at = random() % count;
                const MgErr err = GoTo(refnum, at);
                std::string text;
                // Either step may fail, but a text that was read without an error must be the
                // right one.
                EXPECT_TRUE(err || ReadString(refnum, &text) || text == model[at]);
            } else if (kind == 8) {
                // Removes at most a quarter: with 8 records, 6 to 8 are left. With none, the
                // result is 0.
                const uint32_t left = count - random() % (count / 4 + 1);
                (void)FPSetNumRecords(refnum, &m_map, kStringLog, left);
                const uint32_t now = records();
                // A cut happens as a whole or not at all, even if it reports an error. The model
                // takes over whichever it was.
                ASSERT_TRUE(now == left || now == count);
                model.resize(now);
            } else if (kind == 9) {
                EXPECT_TRUE(!FPClose(refnum) || FileFaults::HasFailed());
                // The fault may hit the opening, so it is tried a second time.
                ASSERT_TRUE(!OpenLog("log", kOpenFile, kString, &refnum) || !OpenLog("log", kOpenFile, kString, &refnum));
            }
        }
        // Faults end here, so the last comparison must succeed in every call.
        FileFaults::Stop();
        ASSERT_EQ(GoTo(refnum, 0), kNoErr);
        EXPECT_EQ(ReadStrings(refnum, -1, &read), kNoErr);
        EXPECT_EQ(read, model);
        EXPECT_EQ(FPClose(refnum), kNoErr);
    }
}
