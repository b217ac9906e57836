/*
 * Decides when a unit's own input and output texts may be changed or read by others than its code.
 * While the unit runs, its texts belong to the code: new defaults are kept aside and put in later,
 * by the next reservation or a timer. While it rests, an OwnValues object gives access and keeps
 * callers out until it is destroyed. The fixture enters and leaves the unit through its Turnstile
 * to switch between the two states.
 */
#include "exec/panel/OwnValues.h"
#include "components/IJQMain.h"
#include "exec/calls/Turnstile.h"
#include "exec/panel/DCOTransfer.h"
#include "support/TestKQ.h"
#include "support/Texts.h"
#include "types/kinds/containers/DataCopy.h"
#include "types/kinds/texts/TDString.h"

namespace {

// A unit with an input and an output, and the texts that its panel shows for them.
class TextsOfAUnit : public testing::Test {
protected:
    enum Terminal : int32_t { kInput, kOutput };
    static constexpr uint8_t kCopiesText = 7;

    void SetUp() override
    {
        m_unit.operateValues = {&m_shown[kInput].h, &m_shown[kOutput].h};
        m_header = m_unit.MakeReady();
        Write(kInput, "first");
        Write(kOutput, "written");
    }

    // Returns the handle's place in the unit's data, so the tests can compare the handle and also
    // replace it.
    UHandle& Own(Terminal terminal) { return m_unit.ValueOf<UHandle>(terminal, &FPDCOInfoTableEntry::dataOffset); }
    static std::string TextOf(UHandle text)
    {
        LText copy;
        EXPECT_EQ(CopyLStr(LStrHandle(text), &copy.h), kNoErr);
        return copy.Str();
    }
    // Writes the value as the unit's code does.
    void Write(Terminal terminal, const std::string& text) { EXPECT_EQ(CopyLStr(LText(text).h, reinterpret_cast<LStrHandle*>(&Own(terminal))), kNoErr); }
    // Sets both values as the user of the panel does, and makes the values on the panel the defaults.
    void SetAndMakeDefaults(const std::string& text)
    {
        for (const Terminal terminal : {kInput, kOutput}) {
            const LText set(text);
            EXPECT_EQ(WriteDCOTransferData(m_header, terminal, &set.h, kTransferPanel, nullptr, nullptr, 0), kNoErr);
        }
        // The transfer values written above become the defaults. Whether the unit's own values
        // follow at once depends on whether it runs.
        EXPECT_EQ(CodeSetAllDfltsMsg(m_unit.dataSpace, true), kNoErr);
    }
    std::string ShownDefault(Terminal terminal)
    {
        // Puts the terminal's default into the transfer buffer, from where the next line reads it.
        EXPECT_EQ(CodeDCODfltMsg(m_unit.dataSpace, terminal, false), kNoErr);
        return TextOf(m_unit.ValueOf<UHandle>(terminal, &FPDCOInfoTableEntry::transferOffset));
    }
    bool Begin() { return Turnstile(m_header).TryEnter(&m_caller); }
    void End() { EXPECT_TRUE(Turnstile(m_header).TryLeave(&m_caller)); }

    // Declared before the unit, which holds pointers to these handles and so must be destroyed
    // first.
    LText m_shown[2];
    TestKQ m_unit{{{GetStringTD(), kCopiesText, false}, {GetStringTD(), kCopiesText, false, true}}};
    DSHeader* m_header = nullptr;
    QElement m_caller{};
};

struct Timers : IJQMain {
    Timers() { Component<IJQMain>::Provide(this); }
    ~Timers() { Component<IJQMain>::Provide(nullptr); }
    // Only notes the timer. The tests call PutNewDefaults themselves when it would have fired.
    void StartTimer(int32_t id, uint32_t) override { timer = id; }

    int32_t timer = 0;
};

}  // namespace

TEST_F(TextsOfAUnit, AreLeftToItsCodeWhileThatRuns)
{
    ASSERT_TRUE(Begin());
    // Both the handles and the addresses behind them are kept. The long text wouldn't fit into the
    // old block, so writing it in place would move the block even if the handle stayed the same.
    const UHandle input = Own(kInput), output = Own(kOutput);
    const uint8_t *const inputText = *input, *const outputText = *output;
    SetAndMakeDefaults("a far longer text than the one that was there");
    EXPECT_TRUE(Own(kInput) == input && *input == inputText);
    EXPECT_TRUE(Own(kOutput) == output && *output == outputText);
    EXPECT_EQ(TextOf(input) + TextOf(output), "firstwritten");
    // The new default is already shown, though the input still has its old text.
    EXPECT_EQ(ShownDefault(kInput), "a far longer text than the one that was there");

    SetAndMakeDefaults("second");
    End();
    EXPECT_EQ(NormalKQReserveUnReserveProc(m_header), 0);  // reserves the unit for the next run
    // Of the two defaults made during the run, the later one wins. The output keeps what the code
    // has written, because a default must not replace a result.
    EXPECT_EQ(TextOf(Own(kInput)), "second");
    EXPECT_EQ(TextOf(Own(kOutput)), "written");
}

// Programs may keep a unit reserved and call it for months. New defaults must not wait for the next reservation.
TEST_F(TextsOfAUnit, HaveTheirNewDefaultsSoonAfterTheRun)
{
    Timers main;
    ASSERT_TRUE(Begin());
    SetAndMakeDefaults("second");
    for (const char* const expected : {"first", "second"}) {
        // Takes the timer out, so that a new start by PutNewDefaults can be noticed. In the first
        // round the unit still runs, so "first" stays and the timer starts again. The run then
        // ends, the second round puts in "second", and no timer is left.
        EXPECT_EQ(std::exchange(main.timer, 0), kNewDefaultsTimer);
        PutNewDefaults();
        EXPECT_EQ(TextOf(Own(kInput)), expected);
        if (main.timer)
            End();
    }
    EXPECT_EQ(main.timer, 0);
}

// While the code writes a text, its former handle may be disposed of already. So readers get the text of the panel.
TEST_F(TextsOfAUnit, AreNotReadWhileTheCodeWritesThem)
{
    ASSERT_TRUE(Begin());
    // Nothing can be read through this handle, so a reader that used the code's own value would
    // crash here.
    UHandle aside = std::exchange(Own(kOutput), reinterpret_cast<UHandle>(4));
    const LText shown("shown");
    EXPECT_EQ(WriteDCOTransferData(m_header, kOutput, &shown.h, kTransferForced, nullptr, nullptr, 0), kNoErr);
    EXPECT_EQ(ShownDefault(kOutput), "shown");
    LText copy;
    EXPECT_EQ(CopyOwnValue(m_header, m_unit.Element(kOutput), &copy.h), kNoErr);
    EXPECT_EQ(copy.Str(), "shown");
    // The real handle must be back before the unit is destroyed.
    Own(kOutput) = aside;
    End();
}

TEST_F(TextsOfAUnit, AreForEverybodyWhileItRests)
{
    SetAndMakeDefaults("made");
    EXPECT_EQ(TextOf(Own(kInput)) + TextOf(Own(kOutput)), "mademade");
    Write(kOutput, "other");
    // While the unit rests, the shown default follows what was written last into its own value.
    EXPECT_EQ(ShownDefault(kOutput), "other");
}

TEST_F(TextsOfAUnit, KeepCallersOutAsLongAsSomebodyHasThem)
{
    {
        const OwnValues own(m_header);
        EXPECT_TRUE(own.AreAtRest());
        EXPECT_FALSE(Begin());
    }
    ASSERT_TRUE(Begin());
    EXPECT_FALSE(OwnValues(m_header).AreAtRest());
    End();
}

TEST(OwnValues, OfASubroutineKeepItsCallersOut)
{
    TestKQ unit;
    unit.isSubroutine = true;
    const int32_t* const busy = unit.MakeReady()->entry.busy;
    {
        const OwnValues own(unit.Header());
        EXPECT_TRUE(own.AreAtRest());
        EXPECT_EQ(*busy, 1);
        // The second object gets nothing, so its end must not release the claim of the first. The
        // count stays at 1 until the outer scope ends.
        EXPECT_FALSE(OwnValues(unit.Header()).AreAtRest());
        EXPECT_EQ(*busy, 1);
    }
    EXPECT_EQ(*busy, 0);
}
