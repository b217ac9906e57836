#include "services/errors/ErrorClusters.h"
#include "exec/interfaces/IExecKQ.h"
#include "support/ClumpSpace.h"
#include "support/DebugLines.h"
#include "support/RunningExec.h"
#include "support/SilentObserver.h"
#include "support/Texts.h"

namespace {

struct Cluster : ErrorIOClust {
    Cluster() : ErrorIOClust{} {}
    ~Cluster() { DSDisposeHandle(source); }
    std::string Source() const { return {LHStrBuf(source), LHStrBuf(source) + LHStrLen(source)}; }
};

// Units are their names here.
struct Units : IExecKQ {
    std::string QualifiedName(const Gexon* unit) override { return reinterpret_cast<const char*>(unit); }
};

struct Space : ClumpSpace<int, 1> {
    explicit Space(const char* name) { header.unit = reinterpret_cast<Gexon*>(const_cast<char*>(name)); }
};

}  // namespace

TEST(ErrorClusters, TakeTextsOfEveryKind)
{
    const LText handle("a handle");
    const struct {
        int32_t kind;
        const void* source;
        const char* text;
    } cases[] = {
        {kErrSourceCStr, "a text", "a text"},
        {kErrSourcePStr, "\x02" "ab", "ab"},
        {kErrSourceLStr, handle.h, "a handle"},
        {kErrSourceCStr, nullptr, ""},
        {7, "?", ""},
    };
    Cluster cluster;
    for (const auto& c : cases) {
        EXPECT_EQ(SetErrorIOClust(&cluster, 5, -3, c.kind, c.source, nullptr, 0), kNoErr);
        EXPECT_EQ(cluster.status, 1);
        EXPECT_EQ(cluster.code, -3);
        EXPECT_EQ(cluster.Source(), c.text);
    }
    DebugLines lines;
    EXPECT_EQ(SetErrorIOClust(nullptr, 1, 1, kErrSourceCStr, "a", nullptr, 0), kNoErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{3, "NULL error cluster"}}));
}

TEST(ErrorClusters, SayWhoCalledWhom)
{
    const RunningExec exec;
    Units units;
    Component<IExecKQ>::Provide(&units);
    Space callee("Scale.kq"), caller("Main.kq");
    callee.header.entry.caller = &caller.clumps[0];
    GetCurrentECTX()->running = &callee.clumps[0];

    Cluster cluster;
    EXPECT_EQ(SetErrorIOClust(&cluster, 1, 7, kErrSourceCStr, "Open", &callee.header, 0), kNoErr);
    EXPECT_EQ(cluster.Source(), "Open:  Scale.kq->Main.kq");
    EXPECT_EQ(SetErrorIOClust(&cluster, 1, 7, 0, nullptr, &callee.header, 0), kNoErr);
    EXPECT_EQ(cluster.Source(), "Scale.kq->Main.kq");

    GetCurrentECTX()->running = nullptr;
    Component<IExecKQ>::Provide(nullptr);
}

TEST(ErrorClusters, MarkWhatIsAppended)
{
    Cluster cluster;
    for (const auto& [info, text] : {std::pair("more", "a<APPEND>\nmore"), std::pair("<err> more", "a\n<err> more")}) {
        LText appended(info);
        EXPECT_EQ(SetErrorIOClustWithAppendInfo(&cluster, 1, 1, kErrSourceCStr, "a", appended.h, nullptr, 0), kNoErr);
        EXPECT_EQ(cluster.Source(), text);
    }
    int32_t params[16] = {};
    LText info("of a node");
    params[7] = int32_t(reinterpret_cast<uintptr_t>(std::exchange(info.h, nullptr)));
    EXPECT_EQ(SetErrorIOClustForPropNode(&cluster, 1, 1, 1, params, nullptr, 0), kNoErr);
    EXPECT_EQ(cluster.Source(), "<APPEND>\nof a node");
    EXPECT_EQ(params[7], 0);

    EXPECT_EQ(FindErrorStringTag("x <obj> <ERR>"), 3);
    EXPECT_EQ(FindErrorStringTag("a > b < c"), 0);
    EXPECT_STREQ(GetErrorStringTag(9), "<OBJ>");
}

TEST(ErrorClusters, ObserversHearOfErrorsThatNobodyReads)
{
    const RunningExec exec;
    struct : SilentObserver {
        void ErrorIO(DSHeader*, int32_t code, int32_t extra) override { heard.emplace_back(code, extra); }
        std::vector<std::pair<int32_t, int32_t>> heard;
    } observer;
    ASSERT_EQ(ExecObserverDispatcher::GetInstance()->AttachObserver(&observer), kNoErr);
    DSHeader header{};
    Cluster cluster;
    cluster.code = 5;
    EXPECT_EQ(ErrorOutOccurred(&header, nullptr, &cluster, 7, 0, 1, true), 1);
    cluster.status = 1;
    EXPECT_EQ(ErrorOutOccurred(&header, nullptr, &cluster, 7, 0, 2, true), 1);
    EXPECT_EQ(ErrorOutOccurred(&header, nullptr, &cluster, 7, 0, 3, false), 1);
    EXPECT_EQ(observer.heard, (std::vector<std::pair<int32_t, int32_t>>{{7, 1}, {5, 2}}));
    ASSERT_EQ(ExecObserverDispatcher::GetInstance()->DetachObserver(&observer), kNoErr);
}
