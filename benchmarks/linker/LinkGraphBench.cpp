/*
 * Times a graph of named objects and the references between them: finding an object, spreading a
 * bad state to all that depend on it, and taking whole graphs down. Graph starts the linker, makes
 * one object per name and removes what is left at its end; CallingGraph adds references that point
 * only to earlier objects. The lookups and the spreading reuse a graph through Kept and have
 * standard containers as peers. CloseAll drops the kept graph first, because it checks that no
 * object at all remains.
 */
#include "linker/close/AutoCloseOperation.h"
#include "linker/graph/LinkTable.h"
#include "linker/graph/RealLinkObj.h"
#include "support/Kept.h"
#include <benchmark/benchmark.h>
#include <random>
#include <unordered_map>

namespace {

constexpr int32_t kNames = 10000;

class PlainObj : public RealLinkObj {
public:
    explicit PlainObj(const LinkIdentity& identity) : RealLinkObj(identity, 1) { (void)CompleteCreation(this, nullptr); }
    LinkObj::ContainingLibraryResult CheckContainingLibrary(LinkObj::ContainingLibraryType, JQLibrary**, const LinkIdentity**) override { return kInNoLibrary; }
    // The comma sets *secondary to false and then returns broken as 0 or 1, so the error counts as
    // the object's own.
    int32_t SetSelfErrorsCORE(LinkObjSet*, bool* secondary) const override { return *secondary = false, broken; }
    // Hands the news on to the objects that refer to this one; this is how a change at object 0
    // climbs through the graph.
    MgErr TellRefersThatSubObjStateChanged(LinkObj* subObj, LinkObjBadEnum state) override { return TellRefersThroughRefdBy(subObj, state); }
    // Setting this alone tells nobody. TestIfSelfChangedGoodBadState() has to follow, as in
    // SetBroken().
    bool broken = false;
};

class PlainRef : public LinkRef {
public:
    PlainRef(const LinkIdentity& identity, LinkObj* refer) : LinkRef(identity, refer) { (void)CompleteCreation(this, nullptr, false); }
    QuadChar GetType() const override { return MakeQuadChar("Bnch"); }
    QuadChar GetRefeeType() const override { return kLinkBaseType; }
    LinkObj* GetRefee() const override { return refee; }
    MgErr RefeeChanged() override { return kNoErr; }
    // Nothing can be loaded here, so a reference finds its refee only among objects that exist
    // already.
    MgErr LoadRefeeInternal(LoadState*) override { return kNotFoundErr; }
    MgErr PatchCore(LinkObj* newRefee) override
    {
        // The base goes first and may fail; refee then keeps its old value.
        const MgErr err = LinkRef::PatchCore(newRefee);
        if (!err)
            refee = newRefee;
        return err;
    }
    LinkObj* refee = nullptr;
};

// Objects of these names, until the end of the scope.
struct Graph {
    explicit Graph(const std::vector<QualifiedName>& names)
    {
        (void)PathRef::Init();
        InitLinker();
        for (const QualifiedName& name : names)
            objects.push_back(new PlainObj(LinkIdentity(name, nullptr, nullptr)));
    }
    ~Graph()
    {
        // Removing one object may take others along, so each watcher is asked again before use.
        for (const LinkObjWatcher& object : WatchLinkObjs(kLinkBaseType))
            if (object.Get())
                (void)object.Get()->RemoveNoRecurse();
        UninitLinker();
    }
    // Plain pointers that own nothing: they dangle once their objects are removed.
    std::vector<PlainObj*> objects;
};

std::vector<QualifiedName> Names(int32_t count, const char* lastPart)
{
    std::vector<QualifiedName> names(count);
    // With "1" as last part, item 3 becomes "Unit 3.kq" followed by "1"; with an empty one it has
    // a single part.
    for (int32_t i = 0; i < count; i++) {
        (void)names[i].InsertPart("Unit " + std::to_string(i) + ".kq", 0);
        if (*lastPart)
            (void)names[i].InsertPart(lastPart, 1);
    }
    return names;
}

// -- An object by its name. Clones all end in "1".

struct NamedGraph {
    explicit NamedGraph(const char* lastPart) : names(Names(kNames, lastPart)) {}
    // Declared before the graph, whose initializer reads it.
    const std::vector<QualifiedName> names;
    Graph graph{names};
};

void FindObjects(benchmark::State& state, const char* lastPart)
{
    const std::vector<QualifiedName>& names = Kept<NamedGraph>(lastPart).names;
    int32_t i = 0;
    for (auto _ : state) {
        benchmark::DoNotOptimize(LinkObjFindByName(names[i], nullptr, kLinkBaseType));
        // 7 and 10,000 have no common factor, so all names are visited before one repeats, and not
        // in the order of creation: 0, 7, 14 up to 9996, then 3.
        i = (i + 7) % kNames;
    }
}
BENCHMARK_CAPTURE(FindObjects, units, "")->Name("find a unit among 10,000/ours");
BENCHMARK_CAPTURE(FindObjects, clones, "1")->Name("find a clone among 10,000/ours");

void FindStrings(benchmark::State& state, const char* lastPart)
{
    std::vector<std::string> texts;
    for (const QualifiedName& name : Names(kNames, lastPart))
        (void)name.ToString(texts.emplace_back());
    std::unordered_map<std::string, size_t> places;
    for (const std::string& text : texts)
        places.emplace(text, places.size());
    int32_t i = 0;
    for (auto _ : state) {
        benchmark::DoNotOptimize(places.find(texts[i]));
        i = (i + 7) % kNames;
    }
}
BENCHMARK_CAPTURE(FindStrings, units, "")->Name("find a unit among 10,000/peer");
BENCHMARK_CAPTURE(FindStrings, clones, "1")->Name("find a clone among 10,000/peer");

// -- One object turns bad, and good again, under all others, each of which refers to up to three before it.

std::vector<std::pair<int32_t, int32_t>> Calls()
{
    // The fixed seed gives CallingGraph and WalkVectors the same calls.
    std::mt19937 random(7);
    std::vector<std::pair<int32_t, int32_t>> calls;
    for (int32_t i = 1; i < kNames; i++)
        for (int32_t call = 0; call < 3; call++)
            calls.emplace_back(i, random() % i);
    return calls;
}

struct CallingGraph : Graph {
    CallingGraph() : Graph(Names(kNames, ""))
    {
        for (auto [refer, refee] : Calls())
            new PlainRef(objects[refee]->Identity(), objects[refer]);
    }
    void SetBroken(bool broken)
    {
        objects[0]->broken = broken;
        (void)objects[0]->TestIfSelfChangedGoodBadState();
    }
};

struct KeptGraph : CallingGraph {
    // Runs before the destructor of Graph, which does the removing.
    ~KeptGraph() { SetBroken(false); }  // leaving one by one above a bad object takes seconds
};

void TurnBad(benchmark::State& state)
{
    auto& graph = Kept<KeptGraph>();
    for (auto _ : state)
        graph.SetBroken(!graph.objects[0]->broken);
    // The last object depends on object 0 through its chain of calls, so both have to agree.
    if (graph.objects[0]->broken != graph.objects.back()->IsBad())
        state.SkipWithError("the news has not arrived");
}
BENCHMARK(TurnBad)->Name("one object turns bad under 10,000/ours");

void WalkVectors(benchmark::State& state)
{
    std::vector<std::vector<int32_t>> refers(kNames);
    for (auto [refer, refee] : Calls())
        refers[refee].push_back(refer);
    for (auto _ : state) {
        std::vector<bool> reached(kNames);
        std::vector<int32_t> next{0};
        // An index is used because next grows during the loop, which may invalidate iterators.
        // Object 0 refers to nothing, so it is never entered twice.
        for (size_t i = 0; i < next.size(); i++)
            for (int32_t refer : refers[next[i]])
                if (!reached[refer]) {
                    reached[refer] = true;
                    next.push_back(refer);
                }
        benchmark::DoNotOptimize(next.data());
    }
}
BENCHMARK(WalkVectors)->Name("one object turns bad under 10,000/peer");

// -- A program of 10,000 closes as a whole, with one bad object under all others, and without any.

void CloseAll(benchmark::State& state, bool broken)
{
    gKept.reset();
    for (auto _ : state) {
        state.PauseTiming();
        CallingGraph graph;
        graph.SetBroken(broken);
        state.ResumeTiming();
        // Opened before the first Purge, so that all objects leave in one operation, which
        // Finish() completes.
        AutoCloseOperation scope(AutoCloseOperation::kDirect);
        for (PlainObj* object : graph.objects)
            object->Purge(0, 0);
        if (scope.Finish() || !WatchLinkObjs(kLinkBaseType).empty())
            state.SkipWithError("objects stay");
    }
}
BENCHMARK_CAPTURE(CloseAll, bad, true)->Name("close a program with one bad object/ours");
BENCHMARK_CAPTURE(CloseAll, good, false)->Name("close a program with one bad object/peer");

// -- Each of many objects comes with three references, and leaves in a close operation of its own.

void ComeAndGo(benchmark::State& state)
{
    const int32_t count = int32_t(state.range(0));
    const std::vector<QualifiedName> names = Names(count, "");
    for (auto _ : state) {
        Graph graph(names);
        // With 250 objects, object 0 refers to 0, 7 and 14, and object 1 to 21, 28 and 35. 7
        // shares no factor with the counts used, so each object is referred to three times. Cycles
        // are possible here, unlike in Calls().
        for (int32_t i = 0; i < 3 * count; i++)
            new PlainRef(graph.objects[i * 7 % count]->Identity(), graph.objects[i / 3]);
        // Watchers, not the plain pointers, since an object may already have left with an earlier
        // one.
        for (const LinkObjWatcher& object : WatchLinkObjs(kLinkBaseType))
            if (object.Get())
                object.Get()->Purge(0, 0);
    }
}
// Each size is four times the one before, so a cost that grows faster than the number of objects
// shows.
BENCHMARK(ComeAndGo)->Name("objects that come and go")->Arg(250)->Arg(1000)->Arg(4000);

}  // namespace
