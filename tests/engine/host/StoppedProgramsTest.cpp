// A development host stops a program, or a unit that the program is calling.
#include "core/times/Clock.h"
#include "engine/support/DeployingHosts.h"
#include "exec/calls/CallChain.h"
#include "exec/calls/ResetList.h"

namespace {

class StoppedPrograms : public DeployingHosts {
protected:
    StoppedPrograms() : DeployingHosts("RTTarget.KQPath=/c\n") {}

    static void Run(const std::string& unit) { EXPECT_EQ(ContextRunKQ(FindKQByName(unit), 0, false, 0), kNoErr); }
    static void TellStop(Host& host, const std::string& unit, int32_t command) { host.Tell(command, "", HostChannel(unit), host.channels[unit]); }
    static MgErr Stop(Host& host, const std::string& unit)
    {
        TellStop(host, unit, kOpDoResetCommand);
        return host.HearUntil(kOpDoResetCommandAck).error;
    }
};

}  // namespace

// The program may also belong to somebody else, who shares the unit with the host.
TEST_F(StoppedPrograms, EndWithTheUnitThatTheyCallIfTheHostHasThemToo)
{
    const std::string program = "caller.kq", called = "endless.kq";
    Place(program.c_str());
    Play([&] {
        Host host(PortForHosts());
        for (const bool hasProgram : {true, false}) {
            EXPECT_TRUE(Download(host, hasProgram ? std::vector{program, called} : std::vector{called}));
            EXPECT_EQ(Stop(host, called), kWrongStateErr) << "it doesn't run yet";
            uint32_t ref = 0;
            OnMainLoop([&] {
                ref = Open(program);
                Run(program);
            });
            Until([&] { return FindTopLevelDataSpace(FindKQByName(called)->m_execution.dataBlock, true, nullptr) != nullptr; });
            EXPECT_EQ(Stop(host, called), hasProgram ? kNoErr : kWrongStateErr);
            OnMainLoop([&] {
                EXPECT_TRUE(hasProgram || (IsActive(FindKQByName(program)) && !IsResetInProgress()));
                (void)ContextResetKQ(FindKQByName(program)->m_execution.dataBlock, 0);
            });
            Until([&] { return !IsActive(FindKQByName(program)); });
            OnMainLoop([&] { EXPECT_EQ(KQRefRelease(ref), kNoErr); });
            CleanUp(host);
        }
    });
}

// The host may want to run the program again at once, so the answer waits for its end, but only for a second.
TEST_F(StoppedPrograms, HaveEndedWhenTheHostIsAnswered)
{
    constexpr std::pair<int32_t, int32_t> kStops[] = {{kOpDoResetCommand, kOpDoResetCommandAck}, {kOpDoReset, kOpDoResetAck}};
    const std::string deaf = "deaf.kq";  // doesn't check whether it was stopped, until its clump's code word is set
    Play([&] {
        Host host(PortForHosts());
        EXPECT_TRUE(Download(host, {"endless.kq", deaf}));
        for (const std::string& program : {std::string("endless.kq"), deaf})
            for (const auto& [stop, answer] : kStops) {
                uint32_t* codeWord = nullptr;
                int32_t turns = 0;
                OnMainLoop([&] {
                    codeWord = &FindKQByName(program)->m_execution.dataBlock->Header()->clumps[0].codeWord;
                    __atomic_store_n(codeWord, 0, __ATOMIC_RELAXED);
                    turns = Get(FindKQByName(program), 0);
                    Run(program);
                });
                Until([&] { return Get(FindKQByName(program), 0) != turns; });
                const uint32_t start = MilliSecs();
                TellStop(host, program, stop);
                EXPECT_EQ(host.HearUntil(answer).error, kNoErr);
                const uint32_t waited = MilliSecs() - start;
                OnMainLoop([&] { EXPECT_TRUE(!IsActive(FindKQByName(program)) || waited >= 1000) << program << " still runs after " << waited << " ms"; });
                __atomic_store_n(codeWord, 1, __ATOMIC_RELAXED);
                Until([&] { return !IsActive(FindKQByName(program)); });
            }
        CleanUp(host);
    });
}
