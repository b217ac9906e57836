#include "types/kinds/texts/TDPath.h"
#include "files/paths/PathFunctions.h"
#include "support/DebugLines.h"
#include "support/Texts.h"
#include "types/kinds/FlatKinds.h"
#include "types/kinds/texts/TDString.h"

namespace {
class TDPath : public testing::Test {
    void SetUp() override { ASSERT_EQ(PathManager_Service::Instance()->Init(), kNoErr); }
    void TearDown() override { EXPECT_EQ(PathManager_Service::Instance()->Uninit(), kNoErr); }
};

constexpr char kNoPath[] = "50544830" "00000000" "00000000";
constexpr char kA[] = "50544830" "00000006" "00000001" "0161";

struct PathDatum {
    Path p = nullptr;
    explicit PathDatum(const char* name = nullptr)
    {
        if (name)
            p = FMakePath(nullptr, kAbsPathCode, static_cast<PStr>(PText(name)), nullptr);
    }
    ~PathDatum() { FDestroyPath(&p); }
    PathDatum(const PathDatum&) = delete;
    PathDatum& operator=(const PathDatum&) = delete;
};
}  // namespace

TEST_F(TDPath, DefaultIsTheEmptyPath)
{
    PathDatum datum;
    EXPECT_EQ(GetPathTD().ResetToDefaultData(&datum.p), kNoErr);
    EXPECT_EQ(datum.p, nullptr);
    EXPECT_EQ(GetPathTD().InflateDefData(&datum.p, kForNewDatum, kClearsFirst), kNoErr);
    EXPECT_TRUE(FIsEmptyPath(datum.p));

    PathDatum a("a");
    const Path before = a.p;
    EXPECT_EQ(GetPathTD().InflateDefData(&a.p, kKeepsContent, kIsClear), kNoErr);
    EXPECT_EQ(a.p, before);
    EXPECT_EQ(FDepth(a.p), 1);
    EXPECT_EQ(GetPathTD().DeflateDatum(&a.p, 0), 0);
    EXPECT_TRUE(FIsEmptyPath(a.p));
    EXPECT_EQ(GetPathTD().DeflateDatum(&a.p, 1), 0);
    EXPECT_EQ(a.p, nullptr);
}

TEST_F(TDPath, TravelsAsFlattenedPath)
{
    const PathDatum a("a");
    const Path paths[] = {a.p, nullptr};
    EXPECT_EQ(FlatData(GetPathTD(), paths, 2), std::string(kA) + kNoPath);
    EXPECT_EQ(GetPathTD().FlatDataSize(nullptr, &a.p), 14);
    EXPECT_EQ(GetPathTD().FlatDataSize(nullptr, nullptr), 12);
    EXPECT_FALSE(TDRPath(nullptr, FixedSize(4)).IsFlatDataFixedSize());

    PathDatum read, gone("b");
    EXPECT_EQ(ReadFlatData(GetPathTD(), kA, &read.p, 1), kNoErr);
    EXPECT_TRUE(FPathEqual(read.p, a.p));
    EXPECT_EQ(ReadFlatData(GetPathTD(), kNoPath, &gone.p, 1), kNoErr);
    EXPECT_EQ(gone.p, nullptr);
}

TEST_F(TDPath, StopsAtADamagedOne)
{
    DebugLines lines;
    PathDatum a, b("b"), c("c");
    Path read[] = {a.p, b.p, c.p};
    int32_t used = 0;
    EXPECT_NE(ReadFlatData(GetPathTD(), (std::string(kA) + "4E4F4E45" "00000000" + kA).c_str(), read, 3, GetNonSwappingEndianizer(), &used), kNoErr);
    EXPECT_EQ(used, 14 + 8);
    EXPECT_EQ(FDepth(read[0]), 1);
    EXPECT_EQ(read[1], b.p);
    EXPECT_EQ(read[2], c.p);
    FDestroyPath(&read[0]);
}

TEST_F(TDPath, ConvertsToPathsOnly)
{
    DebugLines lines;
    const PathDatum a("a");
    PathDatum copy;
    EXPECT_EQ(GetPathTD().CopyDataConvert(TDRPath("p"), &a.p, &copy.p, 0), kNoErr);
    EXPECT_TRUE(FPathEqual(copy.p, a.p));
    EXPECT_EQ(GetPathTD().VerifyData(&copy.p, nullptr), 0);
    LText text;
    EXPECT_EQ(GetPathTD().CopyDataConvert(GetStringTD(), &a.p, &text.h, 0), kArgErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "CopyDataConvert:  destination is not a path!"}}));
}

TEST_F(TDPath, EveryKindOfPathIsSound)
{
    const DebugLines lines;
    for (const PathRef::PathType kind : {PathRef::kAbsolute, PathRef::kRelative, PathRef::kUNC, PathRef::kNotAPath, PathRef::kNull}) {
        PathRef path(kind);
        const Path datum = &path;
        EXPECT_EQ(GetPathTD().VerifyData(&datum, nullptr), 0) << kind;
    }
}

TEST_F(TDPath, MissingDataAreTheEmptyPath) { EXPECT_EQ(FlatData(GetPathTD(), nullptr, 1), kNoPath); }
