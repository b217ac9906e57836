// Program units from files, in a context, with an execution system that runs them.
#pragma once
#include "context/ContextTesting.h"
#include "exec/cleanup/CleanupTable.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/running/DefaultExecBehavior.h"
#include "exec/running/ExecEvents.h"
#include "linker/close/AutoCloseOperation.h"
#include "linker/graph/LinkTable.h"
#include "linker/graph/LinkerInterface.h"
#include "linker/graph/LoadState.h"
#include "linker/units/KQLinkerCallbacks.h"
#include "loading/LoadInstrument.h"
#include "loading/LoadSources.h"
#include "support/RunningExec.h"
#include "types/kinds/TestDatum.h"
#include "units/ExecKQ.h"
#include "units/Gexon.h"
#include "units/GexonInterface.h"
#include <filesystem>

// Base for tests that load units and run them. The members provide the linker and the execution
// services before the constructor's body starts, and are destroyed after the destructor's body. So
// the linker, the callbacks and the services are there while the body sets up or clears the rest.
// A test loads a unit with MustLoad or Load, starts it, waits with FinishRuns and takes it away
// with Remove.
class UnitTest : public ContextTest {
protected:
    UnitTest()
    {
        InitLinker();
        Component<IGexon>::Provide(GetGexonInterface());
        Component<IExecKQ>::Provide(GetExecKQ());
        gNewDefaultExecBehavior = NewDefaultExecBehavior;
        EXPECT_EQ(InitCleanupTable(nullptr), kNoErr);
    }
    ~UnitTest() override
    {
        // The cleanup table goes first, while the components that were provided before it are
        // still in place.
        DisposeCleanupTable();
        gNewDefaultExecBehavior = nullptr;
        Component<IExecKQ>::Provide(nullptr);
        Component<IGexon>::Provide(nullptr);
    }

    // Copies the unit to the test's disk and names it by its path there. An existing copy is
    // overwritten, so a test may load the same unit more than once.
    static LinkIdentity FileIdentity(const char* unit, JQContext* context)
    {
        std::filesystem::copy_file(std::string(UNIT_FILES) + "/" + unit, std::filesystem::path(RootFolder()) / "c" / unit,
                                   std::filesystem::copy_options::overwrite_existing);
        const PathRef path(std::string("/c/") + unit, PathRef::kStringUnix);
        return LinkIdentity::LinkIdentityFromPath(&path, context);
    }

    // Returns null if the source can't be opened, with the reason in err. Otherwise the result and
    // err are those of LoadInstrument.
    static Gexon* Load(const char* unit, JQContext* context, MgErr* err)
    {
        const LinkIdentity identity = FileIdentity(unit, context);
        LoadState load(identity, LoadStateFlags::kNoDialog);
        LoadInstrumentSource* source = nullptr;
        *err = OpenKQFileSourceAtPath(&source, identity, true);
        EXPECT_EQ(*err, kNoErr);
        return *err ? nullptr : LoadInstrument(err, identity, &source, &load);
    }
    // For a test that can't go on without it.
    Gexon* MustLoad(const char* unit, JQContext* context)
    {
        MgErr err = kNoErr;
        Gexon* const loaded = Load(unit, context, &err);
        // ASSERT_TRUE can't be used in a function that returns a value, so an exception ends the
        // test. Its text includes the debug lines collected so far.
        if (!loaded)
            throw std::runtime_error(std::string("can't load ") + unit + ": " + testing::PrintToString(m_lines.Take()));
        return loaded;
    }

    static void Remove(Gexon* unit)
    {
        // Lives until the function returns, so the removal takes place within this close
        // operation.
        AutoCloseOperation closing(true, false, true, 0, nullptr);
        unit->m_linkObj->RemoveRecurse();
    }

    // The main loop's part, until the units are idle.
    void FinishRuns(std::initializer_list<const Gexon*> units)
    {
        const auto isActive = [](const Gexon* unit) { return unit->m_execution.GetKQExecState() & kKQActive; };
        while (std::ranges::any_of(units, isActive)) {
            const TestMain::UserEvent event = m_main.WaitForUserEvent();
            HandleExecEvent(event.code, event.args.data());
        }
    }

    // Members are destroyed from the last to the first, so the execution services go before the
    // linker and the types.
    AlignedTypes m_types;
    Provided<ILinker, LinkerInterface> m_linker;
    Provided<IKQLinkerCallbacks, KQLinkerCallbacks> m_callbacks;
    RunningExecServices m_exec;
};
