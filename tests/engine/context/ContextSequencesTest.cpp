// Applications beside the engine's own are opened, held and released in random order, and start and end each other's units. The model is
// what a user expects: an application exists as long as something refers to it, its units are its own, and they end with it.
// In the second test, an allocation or a step with a file fails now and then. A failed operation must not have changed anything, and an
// operation that releases something must never fail.
#include "context/CompNode.h"
#include "context/ContextIterators.h"
#include "core/JQExcept.h"
#include "core/memory/AllocTracker.h"
#include "core/memory/AutoDeletor.h"
#include "core/threads/ThThread.h"
#include "engine/support/RunningEngine.h"
#include "server/AppRefCore.h"
#include "server/members/Members.h"
#include "server/refs/KQRef.h"
#include "server/ThisApp.h"
#include "support/FailingFiles.h"
#include "support/Sequences.h"
#include "text/strings/StringUtils.h"
#include <list>
#include <map>
#include <random>
#include <sstream>

namespace {

// The model is the list of applications with their references, holds and units. A step calls the
// engine through the same functions that programs use and changes the model only if the call
// succeeded. Compare then checks both against each other. All choices come from one generator
// seeded by the sequence, so that a failed run can be repeated.
class ContextSequences : public RunningEngine {
protected:
    enum AppMethod { kOpenApp = 2066, kNewApp = 2069, kHoldApp = 2147, kLetAppGo = 2148 };
    enum UnitMethod { kRun = 1003, kAbort = 1004 };
    // The order matters: kUnits[0] is taken everywhere as the unit that ends by itself.
    static constexpr const char* kUnits[] = {"sum.kq", "endless.kq", "runbyref.kq"};  // the first ends by itself

    // A unit is judged in one of two ways: sum.kq by the number of its runs, the other two by
    // whether they are active. The value that doesn't apply stays 0 or false.
    struct Unit {
        std::vector<uint32_t> refs;
        int32_t runs = 0;  // of a unit that ends by itself
        bool isActive = false;
    };
    struct App {
        std::string name;
        // Kept to compare addresses and to ask whether the context still exists; after the end of
        // the application it must not be used otherwise.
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
        // The contexts and references that exist before the first step. Everything is counted
        // relative to them, and the run must end with these numbers again.
        m_others = Contexts();
        m_appRefs = gAppRefJar.Size();
    }

    // Gives a number from 0 to below - 1. The argument must not be 0, as the subtraction would
    // wrap, so callers look for an empty list first.
    uint32_t Draw(size_t below) { return std::uniform_int_distribution<uint32_t>(0, uint32_t(below - 1))(m_random); }
    template <class T> T& AnyOf(std::vector<T>& all) { return all[Draw(all.size())]; }
    template <class T> T TakeAnyOf(std::vector<T>& all)
    {
        // The chosen element changes places with the last one, which is then cheap to remove. The
        // order of the list isn't kept, but no caller depends on it.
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
        // Shows at most the last 900 characters; the minimum keeps the start from falling below 0
        // while the text is still short.
        return "\nThe last steps:\n" + steps.substr(steps.size() - std::min<size_t>(steps.size(), 900));
    }
    template <class Condition> void Await(const std::string& what, Condition condition)
    {
        RunForAWhileUntil(condition);
        // The wait can end without success, so the condition is asked once more. It must therefore
        // be one that can be evaluated any number of times.
        EXPECT_TRUE(condition()) << what << Steps();
    }

    // -- Disturbances

    // Does the work while one allocation of this thread fails, or one step with a file, or neither.
    template <class Work> MgErr Try(Work work)
    {
        // Static, because the lambda below captures nothing and can still reach it.
        static int32_t left;  // allocations that succeed before the one that fails; below 0 after that
        const uint32_t what = m_isDisturbed ? Draw(3) : 0;
        // Half of the draws are below 20, so that the early allocations of an operation are hit
        // often, and the others reach up to 299.
        left = what == 1 ? int32_t(Draw(Draw(2) ? 20 : 300)) : -1;
        // With left = 2, two allocations succeed, the third finds 0 and is refused, and left
        // becomes -1, so that all later ones succeed. Allocations of other threads are neither
        // counted nor refused.
        if (left >= 0)
            gAllocRefuseProc = [](size_t) { return ThIsStartUpThread() && left >= 0 && left-- == 0; };
        if (what == 2)
            FileFaults::FailAfter(int32_t(Draw(12)));
        const MgErr err = CodeOf(work);  // turns exceptions into errors, as calls by programs do
        // Must be asked before the faults are switched off below. A fault that was planned but
        // never reached doesn't count as a hit.
        m_wasHit = what == 1 ? left < 0 : what == 2 && FileFaults::HasFailed();
        gAllocRefuseProc = nullptr;
        FileFaults::Stop();
        if (m_wasHit)
            m_steps << (what == 1 ? "(no memory) " : "(file fault) ");
        return err;
    }
    // An error is excused only if a disturbance really struck during the last Try; any other error
    // is left to the caller's check. Callers return at once if this is true, and so leave the
    // model as it was.
    bool HasFailed(MgErr err)
    {
        if (!m_wasHit || !err)
            return false;
        m_steps << "fails: " << err << "\n";
        return true;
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
        return JQAppRefDoMethod(app, {.method = method, .count = int32_t(parameters.size()), .parameters = parameters.data(), .caller = kLocalCaller});
    }
    // The applications are in a linked list, so the pointer stays valid while others are added or
    // removed.
    App* Find(const std::string& name)
    {
        const auto found = std::ranges::find(m_apps, name, &App::name);
        return found == m_apps.end() ? nullptr : &*found;
    }
    App& AnyApp() { return *std::next(m_apps.begin(), Draw(m_apps.size())); }
    // A request may come from any application that has a reference. Without one, the engine's own
    // application asks.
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
        const uint32_t by = AnyAppRef();
        const MgErr err = Try([&] { return Call(by, kNewApp, {&ref, title.Slot(), &selector, &flags, &stays}); });
        m_steps << "new " << name << (stays ? ", stays" : "") << ": " << err << "\n";
        if (HasFailed(err))
            return;
        App* app = Find(name);
        // A name that is already in use gives a further reference to the same application, but
        // only if the flags are the same; with others the request must be refused.
        EXPECT_EQ(err, app && app->flags != flags ? kOtherContextFlagsErr : kNoErr) << Steps();
        if (err)
            return;
        if (!app)
            app = &m_apps.emplace_back(App{name, JQContextFromAppRef(ref), flags, {}, 0, {}});
        EXPECT_EQ(JQContextFromAppRef(ref), app->context) << Steps();
        app->refs.push_back(ref);
        // Asking for an application that stays counts as one hold, even if the application existed
        // before.
        app->holds += stays;
    }
    void OpenApp(const std::string& name)
    {
        AutoDSHandle<LStrHandle> title(NewLStrFromStdString(name));
        uint32_t ref = 0;
        const uint32_t by = AnyAppRef();
        const MgErr err = Try([&] { return Call(by, kOpenApp, {&ref, title.Slot()}); });
        m_steps << "open " << name << ": " << err << "\n";
        if (HasFailed(err))
            return;
        App* const app = Find(name);
        // Opening never makes an application: an unknown name must give an argument error.
        EXPECT_EQ(err, app ? kNoErr : kArgErr) << Steps();
        if (app)
            app->refs.push_back(ref);
    }
    void HoldOrLetGo(App& app)
    {
        if (app.refs.empty())
            return;
        // Letting go is tried only if there is a hold. It can't end the application, since the
        // reference used for the call remains, so there's no end to await here.
        const bool letsGo = app.holds && Draw(2);
        uint32_t count = 0;
        m_steps << (letsGo ? "let go " : "hold ") << app.name << "\n";
        EXPECT_EQ(Call(AnyOf(app.refs), letsGo ? kLetAppGo : kHoldApp, {&count}), kNoErr) << Steps();
        app.holds += letsGo ? -1 : 1;
        EXPECT_EQ(count, uint32_t(app.holds)) << Steps();
    }
    void ReleaseApp(App& app)
    {
        // An application that is only held has nothing to release, so it gets a reference instead,
        // with which later steps can reach it again.
        if (app.refs.empty())
            return OpenApp(app.name);
        const uint32_t ref = TakeAnyOf(app.refs);
        m_steps << "release " << app.name << "\n";
        // Here an error isn't excused even if a fault struck. The second release, without a
        // disturbance, must find the reference already invalid.
        EXPECT_EQ(Try([=] { return JQAppRefRelease(ref); }), kNoErr) << Steps();
        EXPECT_NE(JQAppRefRelease(ref), kNoErr) << Steps();
        if (!app.IsThere())
            AwaitEnd(app);
    }
    // All units of an ended application must end, whoever has started them, and references to them must be invalid.
    void AwaitEnd(App& app)
    {
        Await(app.name + " stays", [&] { return !JQContext::IsValidContext(app.context); });
        for (const auto& [file, unit] : app.units)
            for (const uint32_t ref : unit.refs)
                EXPECT_EQ(KQRefRelease(ref), kBadKQRefErr) << file << Steps();
        // Destroys the object that the parameter refers to, so callers must not touch their
        // application after this call.
        m_apps.remove_if([&](const App& one) { return &one == &app; });
    }

    // -- Units of the applications

    void OpenUnit(App& app)
    {
        if (app.refs.empty())
            return;
        const std::string file = kUnits[Draw(std::size(kUnits))];
        const PathRef path("/c/" + file, PathRef::kStringUnix);
        uint32_t ref = 0;
        m_steps << "open " << file << " in " << app.name << "\n";
        const uint32_t by = AnyOf(app.refs);
        const MgErr err = Try([&] { return KQRefGetByPath(by, &path, {.options = kKQRefTrusted}, &ref); });
        if (HasFailed(err))
            return;
        // Leaves only this method if it fails; the loop in Run then sees the failure and stops.
        ASSERT_EQ(err, kNoErr) << Steps();
        Unit& unit = app.units[file];
        unit.refs.push_back(ref);
        EXPECT_EQ(TargetKQ(ref)->GetContext(), app.context) << Steps();
        // However often a file is opened in one application, it's the same unit. Opened in another
        // one, it must belong to that application's context.
        EXPECT_EQ(TargetKQ(ref), TargetKQ(unit.refs[0])) << Steps();
        if (unit.refs.size() > 1)
            return;
        // The unit may still be busy with a run that was started before its last reference was
        // closed, and its count would change after being read.
        if (file == kUnits[0])
            Await(file + " goes on", [=] { return !IsActive(TargetKQ(ref)); });
        unit.runs = RunsOf(file, ref);  // the unit may have remained loaded since it was last opened
    }
    // The count is read from the unit itself. For units that don't end by themselves it's 0, like
    // their number in the model, so Compare can treat all units alike.
    static int32_t RunsOf(const std::string& file, uint32_t ref)
    {
        constexpr int32_t kCount = 3;
        return file == kUnits[0] ? Get(TargetKQ(ref), kCount) : 0;
    }
    // Looks the unit up in the given application, as each has its own copy. The result is null if
    // it isn't loaded there.
    static Gexon* Waited(const App& app)  // what runbyref.kq runs
    {
        const PathRef path("/c/stalls.kq", PathRef::kStringUnix);
        return FindKQByIdentity(LinkIdentity::LinkIdentityFromPath(&path, app.context));
    }
    MgErr Call(App& app, const Unit& unit, UnitMethod method)
    {
        // The run must not wait for the end of the unit: endless.kq would never let the call
        // return.
        uint8_t waits = 0;
        JQObjParamRec parameters[2];
        parameters[1].data = &waits;
        const uint32_t ref = unit.refs[Draw(unit.refs.size())];
        return Try([&] { return KQRefDoMethod(ref, {.method = method, .count = method == kRun ? 2 : 1, .parameters = parameters, .caller = kLocalCaller}); });
    }
    void RunOrAbort(App& app)
    {
        const std::string file = kUnits[Draw(std::size(kUnits))];
        Unit& unit = app.units[file];
        // Nothing can be run without a reference, so the step opens a unit instead, though not
        // always the one drawn here.
        if (unit.refs.empty())
            return OpenUnit(app);
        if (unit.isActive)
            return Abort(app, file, unit);
        Gexon* const target = TargetKQ(unit.refs[0]);
        Await(file + " in " + app.name + " goes on", [&] { return !IsActive(target); });
        if (file == "runbyref.kq") {
            // An aborted runbyref.kq may leave the unit it had started still ending. The lookup is
            // repeated each time, because that unit can also disappear during the wait.
            Await("what it runs goes on", [&] { return !Waited(app) || !IsActive(Waited(app)); });
            const AutoDSHandle<LStrHandle> path(NewLStrFromStdString("/c/stalls.kq"));
            Set(target, 0, path.Get());
        }
        m_steps << "run " << file << " in " << app.name << "\n";
        const MgErr err = Call(app, unit, kRun);
        if (HasFailed(err))
            return;
        EXPECT_EQ(err, kNoErr) << Steps();
        // The two lasting units count as active until they are aborted. sum.kq is soon done, so
        // only its runs are counted, and Compare waits until the unit shows the same number.
        unit.isActive = file != kUnits[0];
        unit.runs += !unit.isActive;
    }
    void Abort(App& app, const std::string& file, Unit& unit)
    {
        m_steps << "abort " << file << " in " << app.name << "\n";
        const MgErr err = Call(app, unit, kAbort);
        // An error may mean that the unit had already ended because of an earlier disturbance.
        // TakeFailure then marks it as inactive, and the check below is skipped.
        if (err)
            TakeFailure(file, &unit);
        if (HasFailed(err) || !unit.isActive)
            return;
        EXPECT_EQ(err, kNoErr) << Steps();
        unit.isActive = false;
    }
    void CloseUnit(App& app)
    {
        const std::string file = kUnits[Draw(std::size(kUnits))];
        Unit& unit = app.units[file];
        if (unit.refs.empty())
            return OpenUnit(app);
        // Before its last reference goes, an active unit is aborted, so that the model knows its
        // state when it's opened again.
        if (unit.refs.size() == 1 && unit.isActive)
            Abort(app, file, unit);
        // A disturbance has made the abort fail, so the unit is still active and keeps its
        // reference.
        if (unit.refs.size() == 1 && unit.isActive)
            return;
        m_steps << "close " << file << " in " << app.name << "\n";
        const uint32_t ref = TakeAnyOf(unit.refs);
        EXPECT_EQ(Try([=] { return KQRefRelease(ref); }), kNoErr) << Steps();
        EXPECT_EQ(KQRefRelease(ref), kBadKQRefErr) << Steps();
    }

    // -- The run

    void Step()
    {
        // With just four names, new applications often meet existing ones of the same name.
        const std::string name = "App " + std::to_string(Draw(4));
        if (m_apps.empty())
            return MakeApp(name);
        App& app = AnyApp();
        // Five of the twelve draws run or abort a unit, so that applications often end while their
        // units are active.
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
        for (App& app : m_apps)
            for (auto& [file, unit] : app.units) {
                if (unit.refs.empty())
                    continue;
                const uint32_t ref = unit.refs[0];
                // Units start and end while the main loop runs, so the state is awaited and not
                // asked just once. A failure is taken over inside the condition, as it may appear
                // only during the wait.
                Await(file + " in " + app.name + " runs or not", [&] {
                    TakeFailure(file, &unit);
                    return IsActive(TargetKQ(ref)) == unit.isActive;
                });
                EXPECT_EQ(RunsOf(file, ref), unit.runs) << file << " in " << app.name << Steps();
            }
    }
    // A failure on the main loop may concern the request of a program, which then ends with an error.
    void TakeFailure(const std::string& file, Unit* unit) const
    {
        constexpr int32_t kError = 1;
        // All of this must hold before the model gives in. If runbyref.kq ended without an error,
        // that remains a difference which Compare reports.
        if (m_isDisturbed && unit->isActive && file == "runbyref.kq" && !IsActive(TargetKQ(unit->refs[0])) && Get(TargetKQ(unit->refs[0]), kError))
            unit->isActive = false;
    }
    void LetAllGo()
    {
        while (!m_apps.empty()) {
            App& app = m_apps.front();
            while (app.holds) {
                uint32_t count = 0;
                // The last hold can only be let go through a reference. An application with two
                // holds and no reference is opened once, let go twice and then released, which
                // ends it.
                if (app.refs.empty())
                    OpenApp(app.name);
                EXPECT_EQ(Call(app.refs[0], kLetAppGo, {&count}), kNoErr) << Steps();
                app.holds--;
            }
            ReleaseApp(app);
        }
    }

    void Run(bool isDisturbed)
    {
        RunSequences(1, [=, this](const Sequence& sequence) {
            m_random.seed(sequence.Seed());
            m_isDisturbed = isDisturbed;
            for (int32_t step = 0; step < 300 && !HasFailure(); step++) {
                Step();
                // Comparing waits for the units, so it's left out about half of the time.
                // Operations then also follow each other while earlier ones are still going on.
                if (Draw(2))
                    Compare();
            }
            // Cleaning up is done without faults, since LetAllGo doesn't repeat a request that
            // failed.
            m_isDisturbed = false;
            if (HasFailure())
                return;
            LetAllGo();
            // References to units of ended applications may go only as the main loop runs, hence
            // the wait before the final counts.
            RunUntil([] { return !gKQRefJar.Size(); });
            EXPECT_EQ(gAppRefJar.Size(), m_appRefs) << Steps();
            EXPECT_EQ(Contexts(), m_others) << Steps();
        });
    }

    std::mt19937 m_random;
    // Whether Try may cause faults at all, and whether the last one did strike; HasFailed reads
    // the second, so it must be asked before the next Try.
    bool m_isDisturbed = false, m_wasHit = false;
    std::ostringstream m_steps;
    std::list<App> m_apps;
    size_t m_others = 0;
    uint32_t m_appRefs = 0;
};

TEST_F(ContextSequences, AreWhatUsersBelieve) { Run(false); }
TEST_F(ContextSequences, AreAlsoWhenTheyAreDisturbed) { Run(true); }

}  // namespace
