// Hosts, clients and viewers connect from several machines, while the access lists change. Other addresses of this machine stand for the
// other machines. Sometimes memory is short or the disk fails when a list is to change: then the old list holds.
#include "engine/support/PanelClients.h"
#include "config/Settings.h"
#include "host/TestHost.h"
#include "host/connection/RTProtocol.h"
#include "net/AccessLists.h"
#include "net/NCAddr.h"
#include "remotecall/ServerConnection.h"
#include "remotecall/TSServer.h"
#include "remotecall/TestClient.h"
#include "server/AccessSettings.h"
#include "server/ThisApp.h"
#include "server/properties/AppProperties.h"
#include "server/properties/ValueCell.h"
#include "support/Disturbance.h"
#include "support/TimeLimit.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/kinds/TestDatum.h"
#include <algorithm>
#include <cstring>
#include <map>

namespace {

// -- The machines and the rules

// The last machine claims the name of the second one, but that name leads only to the second one.
const std::map<char, uint32_t> kMachines = {{'0', 0x7F000001}, {'1', 0x7F000002}, {'2', 0x7F000003}, {'3', 0x7F000102}, {'4', 0x7F000103}};
std::string NameOf(uint32_t ip)
{
    return ip == 0x7F000002 || ip == 0x7F000103 ? "north.plant" : ip == 0x7F000003 || ip == 0x7F000102 ? "south.plant" : "";
}
std::vector<uint32_t> AddressesOf(const std::string& name)
{
    using Addresses = std::vector<uint32_t>;
    return name == "north.plant" ? Addresses{0x7F000002} : name == "south.plant" ? Addresses{0x7F000003, 0x7F000102} : Addresses{};
}

struct Rule {
    const char *text, *fits;
    const char* unclear = "";  // machines for which nothing can tell whether the rule fits
};
// 'o' is the address by which other machines know this one.
constexpr Rule kRules[] = {
    {"+*", "01234o"},           {"-*", "01234o"},        {"c+*", "01234o"},           {"+127.0.0.*", "012"},        {"-127.0.0.*", "012"},
    {"+127.0.0.2", "1"},        {"-127.0.0.3", "2"},     {"c+127.0.1.*", "34"},       {"-127.0.1.2", "3"},          {"c+127.0.0.1", "0"},
    {"-127.0.0.1", "0"},        {"+north.plant", "1"},   {"c+south.plant", "23"},     {"-south.plant", "23"},       {"+*.plant", "123", "04o"},
    {"-*.plant", "1234", "0o"}, {"+nobody.plant", "", "01234o"}, {"-nobody.plant", "", "01234o"},
};
using Rules = std::vector<Rule>;

// The last rule that fits decides. A rule that refuses does so also if it may fit. 'c' also permits operating panels.
char Verdict(const Rules& rules, char who)
{
    for (auto rule = rules.rbegin(); rule != rules.rend(); ++rule)
        if (strchr(rule->fits, who) || (rule->text[0] == '-' && strchr(rule->unclear, who)))
            return rule->text[0];
    return '-';
}

class AccessSequences : public PanelClientsOfTheEngine {
protected:
    AccessSequences() : PanelClientsOfTheEngine(kNobodyIsTooSlow + std::string("server.tcp.enabled=True\nserver.tcp.port=0\n")) {}

    void SetUp() override
    {
        gHostNames = {NameOf, AddressesOf};
        PanelClientsOfTheEngine::SetUp();
        TSAllowIncomingConnections();
        Load("counts.kq")->SetPurgeability(false);
        uint32_t own = 0;
        ASSERT_EQ(NCStrToIPs(nullptr, &own), kNoErr);
        m_alsoHere = own == kMachines.at('0') ? '0' : 'o';
    }
    void TearDown() override
    {
        m_people.clear();
        m_viewers.clear();
        m_host.reset();
        PanelClientsOfTheEngine::TearDown();
        gHostNames = m_realNames;
    }

    bool May(const Rules& rules, char who) const
    {
        return Verdict(rules, who) != '-' || (who == '0' && Verdict(rules, m_alsoHere) != '-');
    }

    // -- The lists

    static std::vector<std::string> Texts(const Rules& rules)
    {
        std::vector<std::string> texts;
        for (const Rule& rule : rules)
            texts.emplace_back(rule.text);
        return texts;
    }
    template <class Call> bool Changes(Rules* believed, const Rules& rules, Call call) const
    {
        const auto [err, wasDisturbed] = m_sequence ? CallDisturbed(*m_sequence, call) : DisturbedCall{call(), false};
        EXPECT_TRUE(!err || wasDisturbed) << err;
        if (!err)
            *believed = rules;
        return !err;
    }
    bool Write(uint32_t property, const Rules& rules, Rules* believed) const
    {
        TestDatum list(GetStr1DTD());
        ValueCell(list.Data()).PutTexts(Texts(rules));
        return Changes(believed, rules, [&] {
            return AppSetAttribute(*GetMyComputerJQContext()->GetThisApp(), FindAppProperty(property), list.Data(), nullptr, nullptr);
        });
    }
    static Rules AnyRules(Sequence& sequence, const char* whose)
    {
        Rules rules;
        std::string told;
        for (uint32_t left = sequence.Below(4); left; left--) {
            rules.push_back(sequence.OneOf(kRules));
            told += std::string(" ") + rules.back().text;
        }
        sequence.Note(std::string(whose) + " list:" + told);
        return rules;
    }
    void SetForClients(const Rules& rules)
    {
        if (!Write(27, rules, &m_forClients))
            return;
        std::erase_if(m_people, [this](const Person& person) { return !May(m_forClients, person.machine) && IsToldToGo(*person.client); });
    }
    void SetForViewers(const Rules& rules) { (void)Write(52, rules, &m_forViewers); }
    void SetForHosts(const Rules& rules)
    {
        AccessSetting& setting = *GetAccessSetting(233);
        const std::vector<std::string> texts = Texts(rules);
        (void)Changes(&m_forHosts, rules, [&] {
            return CodeOf([&] { return StoreAppAccessList(texts, AccessListKind::kHosts, 233, &setting.rules, nullptr, setting.defaultRules); });
        });
    }
    void ChangeList(Sequence& sequence)
    {
        switch (sequence.Below(3)) {
        case 0: return SetForClients(AnyRules(sequence, "the clients'"));
        case 1: return SetForViewers(AnyRules(sequence, "the viewers'"));
        default: return SetForHosts(AnyRules(sequence, "the hosts'"));
        }
    }
    static bool IsToldToGo(TestClient& client)
    {
        TSMessageHeader header{};
        EXPECT_EQ(client.Receive(&header, sizeof header), kNoErr);
        EXPECT_EQ(header.err, 1379);
        EXPECT_TRUE(client.IsClosed());
        return true;
    }

    // -- Hosts, clients and viewers

    struct Person {
        char machine;
        std::unique_ptr<TestClient> client;
    };
    struct Viewer {
        char machine;
        std::unique_ptr<PanelClient> client;
        uint32_t unit;  // the engine's number of the unit
    };
    static void Run(const std::function<bool()>& done) { RunUntil(done); }

    void ClientComes(char machine, Sequence& sequence)
    {
        const uint16_t port = PortForCallers();
        auto client = std::make_unique<TestClient>(port, Run, kMachines.at(machine));
        if (sequence.OneIn(4))
            ChangeList(sequence);  // before the engine looks up the client, or meanwhile
        client->Send(kTSClientSaysHeaveno, 6, TestClient::Longs({gJQEditorVersion, 0}));
        bool wasDisturbed = false;
        {
            const Disturbance disturbance(sequence);
            RunUntil([&] { return client->HasNews(); });
            wasDisturbed = disturbance.HasHappened();
        }
        TSMessageHeader answer{};
        bool isIn = !client->Receive(&answer, sizeof answer) && !answer.err;
        EXPECT_TRUE(isIn == May(m_forClients, machine) || (wasDisturbed && !isIn)) << isIn;
        if (isIn && wasDisturbed) {  // the engine may have disconnected the client after its answer
            client->Send(kTSPingSend, 7);
            isIn = !client->Receive(&answer, sizeof answer);
        }
        if (isIn)
            m_people.push_back({machine, std::move(client)});
    }
    void HostComes(char machine)
    {
        auto host = std::make_unique<TestHost>(PortForHosts(), Run, kMachines.at(machine));
        const uint32_t answer = host->Establish();
        EXPECT_EQ(answer, !May(m_forHosts, machine) ? uint32_t(kHostAddressRefused) : m_host ? uint32_t(kOtherHostConnected) : 0u);
        if (!answer)
            m_host = std::move(host);
    }
    // Waits until the viewer has its rights, as other threads look up the names.
    void AwaitRights(char machine)
    {
        const uint32_t ip = kMachines.at(machine);
        const bool watches = May(m_forViewers, machine), controls = Verdict(m_forViewers, machine) == 'c';
        RunUntil([=] {
            return std::ranges::all_of(AllFPConnections(), [=](const auto& each) {
                return each->Peer().ip != ip || (each->rights.watches == watches && each->rights.controls == controls);
            });
        });
    }
    void ViewerComes(char machine, Sequence& sequence)
    {
        auto viewer = std::make_unique<PanelClient>(PortForViewers(), Run, kMachines.at(machine));
        if (May(m_forViewers, machine) && sequence.OneIn(4)) {
            RunUntil([this] { return AllFPConnections().size() > m_viewers.size(); });
            SetForViewers(AnyRules(sequence, "the viewers'"));
            AwaitRights(machine);
        }
        const bool isIn = !CodeOf([&] { return viewer->AskIn(); });
        EXPECT_EQ(isIn, May(m_forViewers, machine));
        if (!isIn)
            return;
        const uint32_t unit = Show(*viewer, "counts.kq");
        m_viewers.push_back({machine, std::move(viewer), unit});
    }
    // A viewer that gets control releases it at once, so that the next one waits only for a moment.
    void AskForControl(const Viewer& viewer)
    {
        enum { kRefused, kQueued, kGranted };
        const bool may = Verdict(m_forViewers, viewer.machine) == 'c';
        AwaitRights(viewer.machine);
        viewer.client->SayOf(viewer.unit, kFPRequestControl);
        uint32_t answer = kQueued;
        while (answer == kQueued)
            answer = HearUntil(*viewer.client, kFPControlGranted).header.args[0];
        EXPECT_EQ(answer, uint32_t(may ? kGranted : kRefused));
        if (!may)
            return;
        viewer.client->SayOf(viewer.unit, kFPReleaseControl);
        viewer.client->Say(kFPPing);
        (void)HearUntil(*viewer.client, kFPPingReply);  // the release is done by then, as memory may be short for the next viewer
    }
    template <class All> static void OneLeaves(All& all, Sequence& sequence)
    {
        if (!all.empty())
            all.erase(all.begin() + sequence.Below(uint32_t(all.size())));
    }

    void BeginAnew(Sequence& sequence)
    {
        m_sequence = nullptr;
        m_people.clear();
        m_viewers.clear();
        m_host.reset();
        SetForClients({});
        SetForViewers({kRules[2]});
        SetForHosts({kRules[0]});
        m_sequence = &sequence;
    }
    void Do(Sequence& sequence)
    {
        const char machine = char('0' + sequence.Below(uint32_t(kMachines.size())));
        const auto note = [&](const char* what) { sequence.Note(std::string(what) + " " + machine); };
        switch (sequence.Below(8)) {
        case 0: return note("a client comes from"), ClientComes(machine, sequence);
        case 1: return note("a host comes from"), HostComes(machine);
        case 2: return note("a viewer comes from"), ViewerComes(machine, sequence);
        case 3: return sequence.Note("a client leaves"), OneLeaves(m_people, sequence);
        case 4: return sequence.Note("a viewer leaves"), OneLeaves(m_viewers, sequence);
        case 5: return sequence.Note("the host leaves"), m_host.reset();
        case 6:
            sequence.Note("the viewers ask for control");
            for (const Viewer& viewer : m_viewers)
                AskForControl(viewer);
            return;
        default: ChangeList(sequence);
        }
    }
    // Waits until exactly the clients of the model are connected, as the engine notices the end of a connection late.
    void Compare()
    {
        RunUntil([this] { return TSConnectionCount() == int32_t(m_people.size()) && AllFPConnections().size() == m_viewers.size(); });
        RunUntil([this] { return !m_host == !GetMyComputerJQContext()->GetRTProtocol()->HasHost(); });
        for (const Person& person : m_people) {
            person.client->Send(kTSPingSend, 7);
            EXPECT_EQ(person.client->Receive().header.msg, kTSPingReturn);
        }
    }

    Sequence* m_sequence = nullptr;  // set while something may fail
    std::vector<Person> m_people;
    std::vector<Viewer> m_viewers;
    std::unique_ptr<TestHost> m_host;
    Rules m_forClients, m_forHosts, m_forViewers;
    char m_alsoHere = 'o';
    const HostNames m_realNames = gHostNames;
};

}  // namespace

TEST_F(AccessSequences, LetInWhomTheListsSay)
{
    constexpr int32_t kSteps = 60;
    RunSequences(4, [this](Sequence& sequence) {
        const TimeLimit limit;
        BeginAnew(sequence);
        Compare();
        for (int32_t i = 0; i < kSteps && !HasFailure(); i++) {
            Do(sequence);
            Compare();
        }
    });
}
