// Each viewer of a reentrant unit has an instance of its own, and so has each place that calls the unit. All run and stop at any time.
#include "engine/support/PanelClients.h"
#include "support/Sequences.h"

// Lets viewers come, run, stop and vanish in random order while two other units call the same
// reentrant unit, and checks that a viewer hears the totals of its own instance. Run adds a random
// step to the sum in the model and listens until the client has heard that sum; Stop ends a run
// that waits. Hear brings the viewer up to date, one message at a time. When the viewers are gone,
// only the callers' clones may be left.
class ViewersOfInstances : public PanelClientsOfTheEngine {
protected:
    enum Terminal : uint32_t { kStep, kWaits, kTotal };
    struct Viewer {
        // Owned by m_clients, so a viewer must not be used after its client was erased there.
        PanelClient* client;
        uint32_t ref;
        int32_t sum = 0;                    // as the model expects
        int32_t seen = 0;
        bool isIdle = true, waits = false;  // waits: as the model expects

        void Hear()
        {
            // Takes one message and passes over those that are neither a total nor a state, so
            // callers repeat this until they have what they wait for.
            const PanelClient::Message message = client->HearOfUnits();
            const FPHeader& header = message.header;
            if (header.opCode == kFPControlValue && header.args[0] == kTotal)
                seen = int32_t(WordAt(message.data, 0));
            else if (header.opCode == kFPKQState)
                isIdle = header.args[1] == kKQIdle;
        }
        template <class T> void Set(Terminal terminal, T value)
        {
            // Sends the bytes of the value as they are, so its type decides the size: 4 for a
            // step, 1 for the flag that Run casts to uint8_t.
            client->SayOf(ref, kFPSetControlValues, {reinterpret_cast<const char*>(&value), sizeof value}, {terminal, sizeof value, 0});
        }
    };

    Viewer Come()
    {
        PanelClient& client = Connect();
        const uint32_t ref = Show(client, "laps.kq");
        // The grant isn't awaited here; Hear passes over it later.
        client.SayOf(ref, kFPRequestControl);
        return {&client, ref};
    }
    static void Run(Sequence& sequence, Viewer& viewer)
    {
        // From 1 to 9, never 0, so each run changes the sum and an old total can't pass for the
        // new one.
        const auto step = int32_t(1 + sequence.Below(9));
        viewer.waits = sequence.OneIn(3);
        sequence.Note("viewer " + std::to_string(viewer.ref) + " runs with " + std::to_string(step) + (viewer.waits ? " and waits" : ""));
        viewer.Set(kStep, step);
        viewer.Set(kWaits, uint8_t(viewer.waits));
        viewer.client->SayOf(viewer.ref, kFPRun);
        viewer.sum += step;
        // Cleared before listening, as the idle state of the last run would otherwise end the wait
        // too early.
        viewer.isIdle = false;
        // After a sum of 4, a step of 5 is done when 9 is heard. A run that waits doesn't become
        // idle by itself, so there the total alone is enough.
        while (viewer.seen != viewer.sum || (!viewer.waits && !viewer.isIdle))
            viewer.Hear();
    }
    static void Stop(Viewer& viewer)
    {
        viewer.client->SayOf(viewer.ref, kFPAbort);
        while (!viewer.isIdle)
            viewer.Hear();
        viewer.waits = false;
    }
};

TEST_F(ViewersOfInstances, SeeTheirOwnWhateverOthersDo)
{
    enum { kRounds, kWrong };
    Gexon* const unit = Load("laps.kq");
    unit->SetPurgeability(false);
    Gexon* const callers[] = {Load("races.kq"), Load("races.kq", "races2.kq")};
    // Counted after both callers are loaded, so it includes their clones and serves as the measure
    // once the viewers have left.
    const int32_t ofCallers = unit->m_clones->Count();
    RunSequences(5, [&](Sequence& sequence) {
        std::vector<Viewer> viewers;
        for (int32_t step = 0; step < 30; step++) {
            Gexon* const caller = sequence.OneOf(callers);
            if (!IsActive(caller)) {
                // With INT32_MAX rounds a caller practically runs until it is reset, while 100
                // rounds may end by themselves.
                Set(caller, kRounds, sequence.OneIn(2) ? INT32_MAX : 100);
                EXPECT_EQ(ContextRunKQ(caller, 0, false, 0), kNoErr);
            } else if (sequence.OneIn(4)) {
                EXPECT_EQ(ContextDoResetKQ(caller), kNoErr);
            }
            // Keeps at least two viewers, so that there are others to disturb, and at most four.
            if (viewers.size() < 2 || (viewers.size() < 4 && sequence.OneIn(4))) {
                viewers.push_back(Come());
                continue;
            }
            const size_t who = sequence.Below(uint32_t(viewers.size()));
            if (sequence.OneIn(8)) {
                sequence.Note("viewer " + std::to_string(viewers[who].ref) + " vanishes");
                // The client goes first, because the viewer's entry is needed to find it.
                std::erase_if(m_clients, [&](const auto& client) { return client.get() == viewers[who].client; });
                viewers.erase(viewers.begin() + int32_t(who));
            } else if (viewers[who].waits) {
                Stop(viewers[who]);
            } else {
                Run(sequence, viewers[who]);
            }
        }
        m_clients.clear();
        // The engine notices the disconnections only while it runs, so the number of clones falls
        // back with a delay.
        RunUntil([=] { return unit->m_clones->Count() == ofCallers; });
        for (Gexon* const caller : callers) {
            if (IsActive(caller)) {
                EXPECT_EQ(ContextDoResetKQ(caller), kNoErr);
            }
            RunUntil([=] { return !IsActive(caller); });
            EXPECT_EQ(Get(caller, kWrong), 0) << Lines();
        }
    });
    std::ranges::for_each(callers, RemoveUnit);
    unit->SetPurgeability(true);
}
