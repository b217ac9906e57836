// Applications beside the engine's own are opened, held, and let go in random order, and start and end each other's units. The model is
// what a user believes: an application is there as long as somebody has it, its units are its own, and they end with it. Memory may be
// short whenever something is stopped or let go: that succeeds all the same.
#include "app/RunningEngine.h"
#include "context/CompNode.h"
#include "context/ContextIterators.h"
#include "core/memory/AutoDeletor.h"
#include "core/times/Clock.h"
#include "server/AppRefCore.h"
#include "server/KQRef.h"
#include "server/members/Members.h"
#include "server/ThisApp.h"
#include "support/FailingMemory.h"
#include "support/Sequences.h"
#include "support/TimeLimit.h"
#include "text/strings/StringUtils.h"
#include <list>
#include <map>
#include <random>
#include <sstream>

namespace {

const PropMethOptions kLocal(PropMethOptions::kLocalCaller);

class ContextSequences : public RunningEngine {
protected:
    enum AppMethod { kOpenApp = 2066, kNewApp = 2069, kHoldApp = 2147, kLetAppGo = 2148 };
    enum UnitMethod { kRun = 1003, kAbort = 1004 };
    static constexpr const char* kUnits[] = {"sum.kq", "endless.kq", "runbyref.kq"};  // the first ends by itself

    struct Unit {
        std::vector<uint32_t> refs;
        int32_t runs = 0;  // of one that ends by itself
        bool isActive = false;
    };
    struct App {
        std::string name;
        JQContext* context;
        uint32_t flags;
        std::vector<uint32_t> refs;
        int32_t holds = 0;
        std::map<std::string, Unit> units;

        bool IsThere() const { return holds || !refs.empty(); }
    };

    void SetUp() override
    {
        RunningEngine::SetUp();
        for (const char* const file : {"sum.kq", "endless.kq", "runbyref.kq", "stalls.kq"})
            Place(file);
        m_others = Contexts();
        m_appRefs = gAppRefJar.Size();
    }

    uint32_t Draw(size_t below) { return std::uniform_int_distribution<uint32_t>(0, uint32_t(below - 1))(m_random); }
    template <class T> T& AnyOf(std::vector<T>& all) { return all[Draw(all.size())]; }
    template <class T> T TakeAnyOf(std::vector<T>& all)
    {
        std::swap(AnyOf(all), all.back());
        const T taken = all.back();
        all.pop_back();
        return taken;
    }
    static size_t Contexts()
    {
        size_t count = 0;
        for (ContextListIter context; context.GetContext(); context.NextContext())
            count++;
        return count;
    }
    std::string Steps() const
    {
        const std::string steps = m_steps.str();
        return "\nThe last steps:\n" + steps.substr(steps.size() - std::min<size_t>(steps.size(), 900));
    }
    template <class Condition> void Await(const std::string& what, Condition condition)
    {
        const uint32_t begin = MilliSecs();
        const auto isLate = [=] { return MilliSecs() - begin > 60000; };
        RunUntil([&] { return condition() || isLate(); });
        EXPECT_TRUE(condition()) << what << Steps();
    }

    template <class Work> MgErr WithoutMemory(Work work)
    {
        const FailingAllocation noMemory(int32_t(Draw(Draw(2) ? 20 : 300)));
        return work();
    }

    // -- Applications

    static MgErr Call(uint32_t app, AppMethod method, std::initializer_list<void*> values)
    {
        std::vector<JQObjParamRec> parameters(values.size());
        std::ranges::transform(values, parameters.begin(), [](void* value) {
            JQObjParamRec parameter;
            parameter.data = value;
            return parameter;
        });
        return JQAppRefDoMethod(app, nullptr, method, int32_t(parameters.size()), parameters.data(), kLocal, nullptr, nullptr, nullptr);
    }
    App* Find(const std::string& name)
    {
        const auto found = std::ranges::find(m_apps, name, &App::name);
        return found == m_apps.end() ? nullptr : &*found;
    }
    App& AnyApp() { return *std::next(m_apps.begin(), Draw(m_apps.size())); }
    uint32_t AnyAppRef()
    {
        if (m_apps.empty())
            return kLocalAppRef;
        App& app = AnyApp();
        return app.refs.empty() ? kLocalAppRef : AnyOf(app.refs);
    }

    void MakeApp(const std::string& name)
    {
        AutoDSHandle<LStrHandle> title(NewLStrFromStdString(name));
        uint32_t ref = 0, flags = Draw(2) * kPrivateButAllowSaveChanges, selector = 1;
        uint8_t stays = uint8_t(Draw(2));
        const MgErr err = Call(AnyAppRef(), kNewApp, {&ref, title.Slot(), &selector, &flags, &stays});
        m_steps << "new " << name << (stays ? ", stays" : "") << ": " << err << "\n";
        App* app = Find(name);
        EXPECT_EQ(err, app && app->flags != flags ? kOtherContextFlagsErr : kNoErr) << Steps();
        if (err)
            return;
        if (!app)
            app = &m_apps.emplace_back(App{name, JQContextFromAppRef(ref), flags, {}, 0, {}});
        EXPECT_EQ(JQContextFromAppRef(ref), app->context) << Steps();
        app->refs.push_back(ref);
        app->holds += stays;
    }
    void OpenApp(const std::string& name)
    {
        AutoDSHandle<LStrHandle> title(NewLStrFromStdString(name));
        uint32_t ref = 0;
        const MgErr err = Call(AnyAppRef(), kOpenApp, {&ref, title.Slot()});
        m_steps << "open " << name << ": " << err << "\n";
        App* const app = Find(name);
        EXPECT_EQ(err, app ? kNoErr : kArgErr) << Steps();
        if (app)
            app->refs.push_back(ref);
    }
    void HoldOrLetGo(App& app)
    {
        if (app.refs.empty())
            return;
        const bool letsGo = app.holds && Draw(2);
        uint32_t count = 0;
        m_steps << (letsGo ? "let go " : "hold ") << app.name << "\n";
        EXPECT_EQ(Call(AnyOf(app.refs), letsGo ? kLetAppGo : kHoldApp, {&count}), kNoErr) << Steps();
        app.holds += letsGo ? -1 : 1;
        EXPECT_EQ(count, uint32_t(app.holds)) << Steps();
    }
    void ReleaseApp(App& app)
    {
        if (app.refs.empty())
            return OpenApp(app.name);
        const uint32_t ref = TakeAnyOf(app.refs);
        m_steps << "release " << app.name << "\n";
        EXPECT_EQ(WithoutMemory([=] { return JQAppRefRelease(ref); }), kNoErr) << Steps();
        EXPECT_NE(JQAppRefRelease(ref), kNoErr) << Steps();
        if (!app.IsThere())
            AwaitEnd(app);
    }
    // Its units end, whoever has started them, and nobody reaches them any more.
    void AwaitEnd(App& app)
    {
        Await(app.name + " stays", [&] { return !JQContext::IsValidContext(app.context); });
        for (const auto& [file, unit] : app.units)
            for (const uint32_t ref : unit.refs)
                EXPECT_EQ(KQRefRelease(ref), kBadKQRefErr) << file << Steps();
        m_apps.remove_if([&](const App& one) { return &one == &app; });
    }

    // -- Their units

    void OpenUnit(App& app)
    {
        if (app.refs.empty())
            return;
        const std::string file = kUnits[Draw(std::size(kUnits))];
        const PathRef path("/c/" + file, PathRef::kStringUnix);
        uint32_t ref = 0;
        m_steps << "open " << file << " in " << app.name << "\n";
        ASSERT_EQ(KQRefGetByPath(AnyOf(app.refs), &path, TDR(), kKQRefTrusted, nullptr, nullptr, &ref, nullptr, nullptr), kNoErr) << Steps();
        Unit& unit = app.units[file];
        unit.refs.push_back(ref);
        EXPECT_EQ(TargetKQ(ref)->GetContext(), app.context) << Steps();
        EXPECT_EQ(TargetKQ(ref), TargetKQ(unit.refs[0])) << Steps();
        if (unit.refs.size() == 1)
            unit.runs = RunsOf(file, ref);  // it may have stayed since somebody had it last
    }
    static int32_t RunsOf(const std::string& file, uint32_t ref)
    {
        constexpr int32_t kCount = 3;
        return file == kUnits[0] ? Get(TargetKQ(ref), kCount) : 0;
    }
    static Gexon* Waited(const App& app)  // what runbyref.kq runs
    {
        const PathRef path("/c/stalls.kq", PathRef::kStringUnix);
        return FindKQByIdentity(LinkIdentity::LinkIdentityFromPath(&path, app.context));
    }
    MgErr Call(App& app, const Unit& unit, UnitMethod method)
    {
        JQContext* const caller = Draw(2) ? app.context : AnyApp().context;
        uint8_t waits = 0;
        JQObjParamRec parameters[2];
        parameters[1].data = &waits;
        return KQRefDoMethod(unit.refs[Draw(unit.refs.size())], caller, method, method == kRun ? 2 : 1, parameters, kLocal, nullptr, nullptr, nullptr);
    }
    void RunOrAbort(App& app)
    {
        const std::string file = kUnits[Draw(std::size(kUnits))];
        Unit& unit = app.units[file];
        if (unit.refs.empty())
            return OpenUnit(app);
        if (unit.isActive)
            return Abort(app, file, unit);
        Gexon* const target = TargetKQ(unit.refs[0]);
        Await(file + " in " + app.name + " goes on", [&] { return !IsActive(target); });
        if (file == "runbyref.kq") {
            Await("what it runs goes on", [&] { return !Waited(app) || !IsActive(Waited(app)); });
            const AutoDSHandle<LStrHandle> path(NewLStrFromStdString("/c/stalls.kq"));
            Set(target, 0, path.Get());
        }
        m_steps << "run " << file << " in " << app.name << "\n";
        EXPECT_EQ(Call(app, unit, kRun), kNoErr) << Steps();
        unit.isActive = file != kUnits[0];
        unit.runs += !unit.isActive;
    }
    void Abort(App& app, const std::string& file, Unit& unit)
    {
        m_steps << "abort " << file << " in " << app.name << "\n";
        EXPECT_EQ(WithoutMemory([&] { return Call(app, unit, kAbort); }), kNoErr) << Steps();
        unit.isActive = false;
    }
    void CloseUnit(App& app)
    {
        const std::string file = kUnits[Draw(std::size(kUnits))];
        Unit& unit = app.units[file];
        if (unit.refs.empty())
            return OpenUnit(app);
        if (unit.refs.size() == 1 && unit.isActive)
            Abort(app, file, unit);
        m_steps << "close " << file << " in " << app.name << "\n";
        const uint32_t ref = TakeAnyOf(unit.refs);
        EXPECT_EQ(WithoutMemory([=] { return KQRefRelease(ref); }), kNoErr) << Steps();
        EXPECT_EQ(KQRefRelease(ref), kBadKQRefErr) << Steps();
    }

    // -- The run

    void Step()
    {
        const std::string name = "App " + std::to_string(Draw(4));
        if (m_apps.empty())
            return MakeApp(name);
        App& app = AnyApp();
        switch (Draw(12)) {
        case 0: return MakeApp(name);
        case 1: return OpenApp(name);
        case 2: return HoldOrLetGo(app);
        case 3: return ReleaseApp(app);
        case 4:
        case 5: return OpenUnit(app);
        case 6: return CloseUnit(app);
        default: return RunOrAbort(app);
        }
    }
    void Compare()
    {
        EXPECT_EQ(Contexts(), m_others + m_apps.size()) << Steps();
        for (const App& app : m_apps)
            for (const auto& [file, unit] : app.units) {
                if (unit.refs.empty())
                    continue;
                const uint32_t ref = unit.refs[0];
                Await(file + " in " + app.name + " runs or not", [&] { return IsActive(TargetKQ(ref)) == unit.isActive; });
                EXPECT_EQ(RunsOf(file, ref), unit.runs) << file << " in " << app.name << Steps();
            }
    }
    void LetAllGo()
    {
        while (!m_apps.empty()) {
            App& app = m_apps.front();
            while (app.holds) {
                uint32_t count = 0;
                if (app.refs.empty())
                    OpenApp(app.name);
                EXPECT_EQ(Call(app.refs[0], kLetAppGo, {&count}), kNoErr) << Steps();
                app.holds--;
            }
            ReleaseApp(app);
        }
    }

    std::mt19937 m_random;
    std::ostringstream m_steps;
    std::list<App> m_apps;
    size_t m_others = 0;
    uint32_t m_appRefs = 0;
};

TEST_F(ContextSequences, AreWhatUsersBelieve)
{
    RunSequences(1, [this](const Sequence& sequence) {
        m_random.seed(sequence.Seed());
        for (int32_t step = 0; step < 300 && !HasFailure(); step++) {
            Step();
            if (Draw(2))
                Compare();
        }
        if (HasFailure())
            return;
        LetAllGo();
        RunUntil([] { return !gKQRefJar.Size(); });
        EXPECT_EQ(gAppRefJar.Size(), m_appRefs) << Steps();
        EXPECT_EQ(Contexts(), m_others) << Steps();
    });
}

}  // namespace
