// Programs read and write properties of controls and call their methods: on their own panel, on panels of other units, and of removed units.
// Some properties are other controls. The client that shows the panel answers, refuses, sends invalid data, disconnects, opens the panel
// anew, or lets the program wait until it is stopped. It has numbers of its own for controls, and new ones each time it opens the panel.
#include "engine/support/PanelClients.h"
#include "server/objects/JQObjRef.h"
#include "support/FailingPrograms.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include <map>

namespace {

// Compares what a program gets from controls with a model that the test keeps beside the engine.
// The model records which references were handed out and whether their controls still exist, which
// colours each viewer holds, and which of the viewer's own numbers the engine has been told. Each
// step either changes the surroundings, such as viewers, units and references, or lets the program
// ask one question. A question about a shown control is answered by the test in the viewer's
// place, others by the engine alone. Whatever changes a panel must update the model in the same
// step, or later comparisons go wrong.
enum PaintsTerminal : int32_t { kOperation, kRef, kControl, kType, kColour, kPainted, kError, kReason };
enum Operation : int32_t { kRead, kWrite, kCall };
enum Value { kColourOf, kControlIn, kUnitOf };  // the property that is read

class ControlRefSequences : public PanelClientsOfTheEngine {
protected:
    ControlRefSequences() : PanelClientsOfTheEngine(kNobodyIsTooSlow) {}

    void Run(Sequence& sequence)
    {
        m_sequence = &sequence;
        m_refs.clear();
        // Panel 0 belongs to the asking program and stays loaded for the whole sequence. The other
        // two start without a unit and get one in ComeOrGo.
        m_panels[0] = {.name = "painter.kq", .unit = LoadToStay("paints.kq", "painter.kq")};
        m_panels[1] = {.name = "left.kq"};
        m_panels[2] = {.name = "right.kq"};
        for (int32_t step = 0; step < 40 && !HasFailure(); step++) {
            Step();
            // Checks every reference handed out in this sequence, not just the last: those to
            // removed units must stay invalid, also when a unit of the same name is loaded again.
            for (const auto& [ref, control] : m_refs)
                EXPECT_EQ(bool(IsJQObjRefNum(nullptr, int32_t(ref), kClassControl)), control.isThere) << ref;
        }
        for (Panel& panel : m_panels) {
            if (panel.viewer)
                Leave(panel);
            if (panel.unit)
                RemoveUnit(std::exchange(panel.unit, nullptr));
        }
        // With all units removed no reference may be left in the jar.
        EXPECT_EQ(gJQObjRefJar.Size(), 0);
    }

private:
    static constexpr int32_t kClassControl = 6;

    struct Panel {
        std::string name;
        Gexon* unit = nullptr;  // null if the unit was removed
        PanelClient* viewer = nullptr;
        // The number under which the viewer's messages name this panel. It is set anew each time
        // the panel is opened.
        uint32_t shownAs = 0;
        std::map<uint32_t, uint32_t> colours = {};  // colours at the viewer, by the numbers of the controls
        std::map<uint32_t, uint32_t> named = {};    // the viewer's own numbers that the engine knows
    };
    struct Control {
        Panel* panel;
        uint32_t number;
        bool isThere = true;
    };

    Gexon* LoadToStay(const std::string& file, const std::string& name)
    {
        Gexon* const unit = Load(file, name);
        unit->SetPurgeability(false);
        return unit;
    }

    // Of ten draws one concerns the viewer, one the unit, two get a reference and six ask a
    // question.
    void Step()
    {
        Panel& panel = m_sequence->OneOf(m_panels);
        switch (m_sequence->Below(10)) {
        case 0:
            if (!panel.viewer)
                return ShowTo(panel);
            return m_sequence->OneIn(2) ? Leave(panel) : OpenAnew(panel);
        // The program's own unit is left alone, because each question is run by it.
        case 1: return &panel == m_panels ? void() : ComeOrGo(panel);
        case 2:
        case 3: return Refer(panel);
        default: return Ask();
        }
    }

    // -- What happens around the program

    void ShowTo(Panel& panel)
    {
        if (!panel.unit)
            return;
        m_sequence->Note("a client shows " + panel.name);
        // The client is owned by m_clients, and this pointer is valid only until Leave erases it
        // there.
        panel.viewer = &Connect();
        OpenPanel(panel);
    }
    void OpenPanel(Panel& panel)
    {
        panel.shownAs = Show(*panel.viewer, panel.name);
        panel.viewer->SayOf(panel.shownAs, kFPRequestControl);
        (void)HearUntil(*panel.viewer, kFPControlGranted);
    }
    void OpenAnew(Panel& panel)
    {
        m_sequence->Note("the viewer of " + panel.name + " closes it and opens it again");
        panel.viewer->SayOf(panel.shownAs, kFPCloseKQ);
        // The reply shows that the engine has dealt with the closing before the panel is opened
        // again.
        panel.viewer->Say(kFPPing);
        (void)HearUntil(*panel.viewer, kFPPingReply);
        // The viewer's numbers hold only for one opening of the panel. Its colours are kept, since
        // the viewer is still the same.
        panel.named.clear();
        OpenPanel(panel);
    }
    void Leave(Panel& panel)
    {
        m_sequence->Note("the viewer of " + panel.name + " disconnects");
        // Destroys the client, which disconnects it. The next viewer starts without colours and
        // names, so both are forgotten below.
        std::erase_if(m_clients, [&](const auto& client) { return client.get() == panel.viewer; });
        panel.viewer = nullptr;
        panel.colours.clear();
        panel.named.clear();
        RunUntil([this] { return AllFPConnections().size() == m_clients.size(); });
    }
    void ComeOrGo(Panel& panel)
    {
        m_sequence->Note(panel.name + (panel.unit ? " is removed" : " is loaded"));
        if (!panel.unit) {
            panel.unit = LoadToStay("doubles.kq", panel.name);
            return;
        }
        RemoveUnit(std::exchange(panel.unit, nullptr));
        HaveGone(panel);
    }
    void HaveGone(Panel& panel)
    {
        // Marks the references to this panel as gone but keeps them in the map, so that the
        // program can still ask by them and must get an error.
        for (auto& [ref, control] : m_refs)
            control.isThere = control.isThere && control.panel != &panel;
        if (panel.viewer)
            Leave(panel);
    }
    void Refer(Panel& panel)
    {
        if (!panel.unit)
            return;
        const uint32_t number = 1 + m_sequence->Below(4);
        uint32_t ref = 0;
        EXPECT_EQ(JQObjUIDGetImplicitControlRef(panel.unit, int32_t(number), 0, -1, 0, &ref), kNoErr);
        m_sequence->Note("reference " + std::to_string(ref) + " to " + std::to_string(number) + " of " + panel.name);
        // As long as the unit stays, a second request for the same control must give the same
        // reference. Entries of a removed unit don't count, so the same control may have another
        // number after reloading.
        const auto known = std::ranges::find_if(m_refs, [&](const auto& each) { return each.second.isThere && each.second.panel == &panel && each.second.number == number; });
        EXPECT_TRUE(known == m_refs.end() || known->first == ref);
        m_refs[ref] = {&panel, number};
    }

    // -- What the program asks

    struct Question {
        Operation operation;
        uint32_t ref, colour;
        Control control;
        // Only a read can ask for something other than the colour; writes and calls leave this as
        // it is.
        Value value = kColourOf;
    };

    void Ask()
    {
        // Starts as a question without a reference: ~0 stands for that, and the control is then
        // one of four on the program's own panel.
        Question question{Operation(m_sequence->Below(3)), ~0u, m_sequence->Below(1000), {&m_panels[0], 1 + m_sequence->Below(4)}};
        // If there are references, two of three questions use one of them, which may belong to a
        // removed unit. One in ten of the others uses 0 or 12345 as a number that leads to no
        // control.
        if (!m_refs.empty() && !m_sequence->OneIn(3)) {
            const auto chosen = std::next(m_refs.begin(), m_sequence->Below(uint32_t(m_refs.size())));
            question.ref = chosen->first;
            question.control = chosen->second;
        } else if (m_sequence->OneIn(10)) {
            question.ref = m_sequence->Below(2) * 12345;
            question.control.isThere = false;
        }
        if (question.operation == kRead)
            question.value = Value(m_sequence->Below(3));
        static constexpr const char *kWords[] = {"read", "write", "call"}, *kValues[] = {"", " another control", " the unit"};
        m_sequence->Note(std::string(kWords[question.operation]) + kValues[question.value] + " by " + std::to_string(question.ref) + ", " +
                         std::to_string(question.colour));
        Gexon* const painter = m_panels[0].unit;
        // The program must be told the type of the value it will get: a number, a reference to a
        // control or one to a unit.
        const TDR& type = question.value == kColourOf ? GetuL() : question.value == kControlIn ? GetJQControlObjRefTD() : GetKQObjRefTD();
        Set(painter, kOperation, question.operation);
        Set(painter, kRef, question.ref);
        Set(painter, kControl, question.control.number);
        Set(painter, kType, *reinterpret_cast<const uint32_t*>(&type));
        Set(painter, kColour, question.colour);
        // With a viewer the program waits for its answer, which the test itself has to give.
        // Running to the end here would therefore wait for a reply that nobody sends.
        if (question.control.isThere && question.control.panel->viewer) {
            ASSERT_EQ(ContextRunKQ(painter, 0, false, 0), kNoErr);
            return AskViewer(question);
        }
        const FailingPrograms noMemory(*m_sequence);
        RunToEnd(painter);
        // An error for lack of memory is accepted only if an allocation really was made to fail.
        if (FailingPrograms::HaveFailed() && Get(painter, kError) == kMemErr)
            return;
        // The colour passes through unchanged, except when a reference that leads nowhere is read.
        // With colour 500 and reference 12345, a read gives kBadObjRefErr and 0, but a write gives
        // the same error and 500.
        Compare(question.control.isThere ? kNoErr : kBadObjRefErr, question.control.isThere || question.operation != kRead ? question.colour : 0);
    }
    void Compare(MgErr error, uint32_t colour)
    {
        EXPECT_EQ(Get(m_panels[0].unit, kError), error) << Lines();
        EXPECT_EQ(Get<uint32_t>(m_panels[0].unit, kPainted), colour);
    }

    void AskViewer(const Question& question)
    {
        Panel& panel = *question.control.panel;
        Gexon* const painter = m_panels[0].unit;
        const PanelClient::Message call = HearUntil(*panel.viewer, kFPAttrVector);
        const auto named = panel.named.find(question.control.number);
        EXPECT_EQ(WordAt(call.data.substr(call.header.args[0]), 0), question.control.number);
        // The engine must use the viewer's own number for the control once it has been told one,
        // and the number of the panel until then.
        EXPECT_EQ(call.header.args[1], named == panel.named.end() ? panel.shownAs : named->second);
        // The draws 0 to 4 are for trouble, and 5 to 11 give a proper answer. Cases that don't
        // suit the question fall through to the next one.
        switch (m_sequence->Below(12)) {
        case 0:
            m_sequence->Note("  its viewer disconnects");
            Leave(panel);
            break;
        case 1:
            m_sequence->Note("  its viewer refuses");
            Reply(panel, call, 77);
            break;
        case 2:
            m_sequence->Note("  the program is stopped");
            // The reply is sent only after the run has stopped, so the engine gets an answer to a
            // question that nobody asks any more. There is no result to compare.
            EXPECT_EQ(ContextDoResetKQ(painter), kNoErr);
            RunUntil([=] { return !IsActive(painter); });
            Reply(panel, call, kNoErr);  // the viewer doesn't know yet that the program was stopped
            return;
        case 3:
            if (&panel != m_panels) {
                m_sequence->Note("  its unit is removed");
                RemoveUnit(std::exchange(panel.unit, nullptr));
                // The program must end because of the removal alone, so the viewer is still
                // connected here; HaveGone disconnects it only afterwards.
                RunUntil([=] { return !IsActive(painter); });
                EXPECT_NE(Get(painter, kError), kNoErr);
                return HaveGone(panel);
            }
            [[fallthrough]];
        case 4:
            if (question.operation == kRead) {
                const std::string answer = ValueReply(call, 5);
                m_sequence->Note("  its viewer sends an invalid reply");
                // Keeps a whole number of words, at least one, and cuts off at least the last four
                // bytes. Of an answer of 38 bytes, 4 to 32 remain, so the colour is missing or
                // incomplete.
                Reply(panel, call, kNoErr, answer.substr(0, 4 * m_sequence->Below(uint32_t(answer.size() / 4 - 1)) + 4));
                break;
            }
            [[fallthrough]];
        default:
            if (question.value != kColourOf)
                return question.value == kControlIn ? AnswerWithControl(panel, call) : AnswerWithUnit(panel, call);
            // A control that this viewer hasn't been asked about yet gets the colour 0 here.
            uint32_t& colour = panel.colours[question.control.number];
            if (question.operation == kWrite)
                colour = question.colour;
            Reply(panel, call, kNoErr, question.operation == kRead ? ValueReply(call, colour) : "", "", NameIfNew(panel, question.control.number));
            RunUntil([=] { return !IsActive(painter); });
            // A read brings the colour that the viewer holds: after 300 was written to a control,
            // reading it gives 300 whatever colour the question carried. Writes and calls leave
            // the program's colour as it was.
            return Compare(kNoErr, question.operation == kRead ? colour : question.colour);
        }
        RunUntil([=] { return !IsActive(painter); });
        // Reached after a disconnection, a refusal or an invalid reply. Which error the program
        // gets is left open, but there must be one.
        EXPECT_NE(Get(painter, kError), kNoErr);
    }

    // Returns the viewer's number for the control; 0 if the engine knows it already, or isn't told it this time.
    uint32_t NameIfNew(Panel& panel, uint32_t control)
    {
        // Records the number only when it is really sent, because the next question is checked
        // against this map.
        return panel.named.contains(control) || m_sequence->OneIn(2) ? 0 : panel.named[control] = ++m_lastName;
    }
    void AnswerWithControl(Panel& panel, const PanelClient::Message& call)
    {
        const uint32_t other = 1 + m_sequence->Below(4);
        m_sequence->Note("  which is " + std::to_string(other));
        std::string described;
        if (!panel.named.contains(other)) {
            panel.named[other] = ++m_lastName;
            // Describes a control that the engine doesn't know by the viewer's number yet, pairing
            // the new number with the control's number on the panel. Without it the engine
            // couldn't tell which control the answer means.
            described = Word(0) + Word(m_lastName) + Word(0) + Word(0) + Word(other) + Word(~0u) + Word(0) + Word(0);
        }
        // The answer holds the viewer's number, such as 1001 for control 3, but the program must
        // receive the engine's own reference to control 3.
        Reply(panel, call, kNoErr, ValueReply(call, panel.named[other]), described);
        RunUntil([this] { return !IsActive(m_panels[0].unit); });
        uint32_t ref = 0;
        EXPECT_EQ(JQObjUIDGetImplicitControlRef(panel.unit, int32_t(other), 0, -1, 0, &ref), kNoErr);
        m_refs[ref] = {&panel, other};
        Compare(kNoErr, ref);
    }
    // The viewer's number of the unit means nothing to the engine, though it may equal that of a control.
    void AnswerWithUnit(Panel& panel, const PanelClient::Message& call)
    {
        // Uses the number of a named control on purpose if there is one. The engine must not take
        // it for that control, so the program gets 0 and no error.
        Reply(panel, call, kNoErr, ValueReply(call, panel.named.empty() ? 5 : panel.named.begin()->second));
        RunUntil([this] { return !IsActive(m_panels[0].unit); });
        Compare(kNoErr, 0);
    }

    // Repeats the type that the engine has sent, which stands behind its length.
    static std::string ValueReply(const PanelClient::Message& call, uint32_t colour)
    {
        const std::string entry = call.data.substr(3 * 4);  // skips reference, class and count
        // Word 3 of the entry is the length of the type, and the type follows. The slice takes
        // both, and the colour is put behind them: a type of 4 bytes makes a value of 4 + 4 + 4 =
        // 12 bytes.
        const std::string value = entry.substr(3 * 4, 4 + WordAt(entry, 3)) + Word(colour);
        return Word(1) + Word(0) + Word(0) + entry.substr(0, 2 * 4) + Word(uint32_t(value.size())) + value + std::string(2, '\0');
    }
    static void Reply(Panel& panel, const PanelClient::Message& call, MgErr error, const std::string& values = "", const std::string& described = "",
                      uint32_t named = 0)
    {
        const std::string data = values + Word(!described.empty()) + described;
        // The header is built by hand because it has to repeat the sequence number of the call and
        // carry an error. The first argument is the length of the values, behind which a word says
        // whether a description follows.
        const FPHeader header{panel.shownAs, 0, kFPAttrVectorReply, call.header.sequence, error, {uint32_t(values.size()), named}, uint32_t(data.size())};
        panel.viewer->SendBytes(std::string(reinterpret_cast<const char*>(&header), sizeof header) + data);
    }

    Sequence* m_sequence = nullptr;
    Panel m_panels[3];  // the first panel is the program's own
    std::map<uint32_t, Control> m_refs;
    // Counts on over all viewers and sequences, so no number is given twice. The first one is
    // 1001, well apart from the controls' own numbers 1 to 4.
    uint32_t m_lastName = 1000;  // the last number that a viewer has given to a control
};

TEST_F(ControlRefSequences, LeadToWhatIsThere)
{
    RunSequences(3, [this](Sequence& sequence) { Run(sequence); });
}

}  // namespace
