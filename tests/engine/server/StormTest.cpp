// Clients open, run, call, stop and drop the same programs at the same time, while a host deploys, closes and removes them. The engine is a process
// of its own, in which freed memory is overwritten: whoever still uses it ends the process.
#include "engine/support/DeployingHosts.h"
#include "engine/support/OtherEngine.h"
#include "engine/support/Peers.h"
#include "support/Sequences.h"
#include "types/kinds/containers/TDFunction.h"
#include <list>

namespace {

class OverwrittenMemory {
public:
    OverwrittenMemory() { setenv("MALLOC_PERTURB_", "165", 1); }  // only for programs that start during this object's life
    ~OverwrittenMemory() { unsetenv("MALLOC_PERTURB_"); }
    OverwrittenMemory(const OverwrittenMemory&) = delete;
};

class Storm : public DeployingHosts {
protected:
    using Random = std::minstd_rand;
    static constexpr const char* kHostsPort = "started on Internet on port = ";
    // Programs that share units: by calls, references and pools whose instances prepare themselves.
    static inline const std::vector<std::vector<std::string>> kPrograms = {
        {"seedbed.kq", "sprouts.kq", "pooltally.kq"}, {"leans.kq", "burrows.kq", "sum.kq", "tally.kq"}, {"adjustsown.kq", "adjust.kq", "adjustclones.kq"}};

    void SetUp() override
    {
        DeployingHosts::SetUp();
        for (const std::vector<std::string>& programs : kPrograms)
            for (const std::string& program : programs) {
                Gexon* const unit = Load(program);
                m_panes[program] = unit->GetCPTM();
                RemoveUnit(unit);
            }
    }

    // A client that does so many things, and leaves now and then in the middle.
    void BeClient(uint16_t port, const std::vector<std::string>& programs, Random random, int32_t steps) const
    {
        struct Opened {
            uint32_t ref;
            const TDR* paneOrNull;
        };
        std::optional<RawCaller> client;
        std::vector<Opened> opened;
        for (; steps > 0 && (!client || client->IsThere()); steps--) {
            const uint32_t what = random() % 12;
            if (!client || what == 0) {
                client.reset();
                client.emplace(port);
                opened.clear();
            }
            if (opened.empty() || what < 4) {
                const std::string& program = programs[random() % programs.size()];
                const TDR* const pane = random() % 2 ? &m_panes.at(program) : nullptr;
                if (const uint32_t ref = client->Open("/c/" + program, pane ? *pane : TDR()))
                    opened.push_back({ref, pane});
                continue;
            }
            std::swap(opened[random() % opened.size()], opened.back());
            const auto [ref, pane] = opened.back();
            if (what < 7) {
                client->Run(ref);
            } else if (what < 9) {
                client->Abort(ref);
            } else if (what < 11 && pane) {
                client->Call(ref, TDRFunction(*pane).NumTerminals());
            } else {
                client->GiveBack(ref);
                opened.pop_back();
            }
            ThSleep(int32_t(random() % 8));
        }
        EXPECT_TRUE(client->IsThere()) << "the engine has disconnected a client";
    }
    void BeHosts(uint16_t port, const std::vector<std::string>& programs, Random random, int32_t steps)
    try {
        std::optional<Host> host;
        for (; steps > 0; steps--) {
            if (!host)
                host.emplace(port);
            switch (random() % 4) {
            case 0: (void)Download(*host, programs); break;
            case 1: CleanUp(*host); break;
            case 2: {
                const std::string& program = programs[random() % programs.size()];
                if (const auto channel = host->channels.find(program); channel != host->channels.end())
                    host->Tell(kOpCloseApp, "", HostChannel(program), channel->second);
                break;
            }
            default: host.reset();
            }
            ThSleep(int32_t(random() % 50));
        }
    } catch (const std::exception& failure) {
        ADD_FAILURE() << failure.what();
    }

    // Returns the names of the units that are loaded, among other data.
    static std::string Units(Host& host)
    {
        host.Tell(kOpReportHierInfo, "");
        (void)host.HearUntil(kOpJQHierInfo);
        std::string units = host.tail;
        host.Tell(kOpReportHierInfo, "");  // it has come
        return units;
    }

    std::map<std::string, TDR> m_panes;
};

}  // namespace

TEST_F(Storm, LeavesAnEngineThatWorks)
{
    constexpr int32_t kClients = 4, kStepsOfClients = 100, kStepsOfHosts = 15;
    std::optional<OtherEngine> engine;
    {
        const OverwrittenMemory overwritten;
        engine.emplace(std::initializer_list<const char*>{}, "RT_FPProtocol.Port=0\n", OtherEngine::Texts{OtherEngine::kCallsPort, kHostsPort}, [] {
            for (const std::vector<std::string>& programs : kPrograms)
                for (const std::string& program : programs)
                    Place(program.c_str());
        });
    }
    const auto callers = uint16_t(engine->Port(0)), hosts = uint16_t(engine->Port(1));
    RunSequences(uint32_t(kPrograms.size()), [&](Sequence& sequence) {
        const TimeLimit limit(600);
        const std::vector<std::string>& programs = kPrograms[sequence.Seed() % kPrograms.size()];
        {
            std::list<EngineThread> peers;
            for (int32_t i = 0; i < kClients; i++)
                peers.emplace_back([&, seed = sequence.Below(1u << 31)] { BeClient(callers, programs, Random(seed), kStepsOfClients); });
            peers.emplace_back([&, seed = sequence.Below(1u << 31)] { BeHosts(hosts, programs, Random(seed), kStepsOfHosts); });
        }
        if (HasFailure())
            return;  // the engine is gone
        Host last(hosts);
        const auto anyStays = [&] { return CleanUp(last), Units(last).find(".kq") != std::string::npos; };
        LongWait wait;
        while (anyStays() && wait.GoesOn()) {}  // the engine may still be noticing that clients have gone
        EXPECT_TRUE(wait.GoesOn()) << "a unit stays";
    });
    EXPECT_EQ(engine->End(SIGTERM), 0);
    EXPECT_FALSE(HasFailure()) << engine->Said();
}
