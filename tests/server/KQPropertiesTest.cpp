/*
 * Reads and writes a unit's properties by number and compares the answers with the fields of the
 * unit itself. Read and Write find a property's row with FindKQProperty and pass the address of a
 * typed value, while KQAttrVector takes several entries in one request. The tests often set fields
 * of m_unit directly to prepare a state, so the order of steps within a test matters: flags set by
 * one step still hold in the next.
 */
#include "components/IProbeRuntime.h"
#include "exec/dataspace/DataSpace.h"
#include "server/AppServerExec.h"
#include "server/properties/KQProperties.h"
#include "server/properties/KQPropertyTable.h"
#include "server/ServedUnit.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/kinds/containers/TDBlock.h"
#include "types/kinds/containers/TDFunction.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include <set>

namespace {

constexpr uint32_t kName = 500, kPriority = 526, kForSubroutines = 515, kAutoError = 522, kType = 562, kPane = 565, kPaneSignature = 639,
                   kOwner = 623, kKept = 597, kTypedef = 598;

class KQProperties : public ServedUnitTest {
protected:
    // Only the address of value is passed on, so T has to be the property's own type. With an
    // expected error the return value means nothing, and callers drop it.
    template <class T> T Read(uint32_t id, MgErr expected = kNoErr)
    {
        T value{};
        EXPECT_EQ(KQGetAttribute(m_ref, FindKQProperty(id), &value), expected) << id;
        return value;
    }
    // T is deduced from the argument, so flags need uint8_t(1). A plain 0 is an int and is used
    // just for writes that must be refused.
    template <class T> MgErr Write(uint32_t id, T value) { return KQSetAttribute(m_ref, FindKQProperty(id), &value); }
};

TEST_F(KQProperties, AnswerWhatTheUnitIs)
{
    TestDatum name(GetStringTD());
    EXPECT_EQ(KQGetAttribute(m_ref, FindKQProperty(kName), name.Data()), kNoErr);
    EXPECT_EQ(ValueCell(name.Data()).Text(), "Pump.kq");
    EXPECT_EQ(Read<uint32_t>(kType), 1u);
    EXPECT_EQ(Read<uint32_t>(kOwner), m_self->GetSelfRef());
    EXPECT_EQ(KQGetAttribute(m_ref, FindKQProperty(1), nullptr), kNoErr) << "reading a property without a place for its value failed";
    Read<uint32_t>(499, 1028);
    Read<uint32_t>(519, 1028);
    Read<uint32_t>(503, kNotInThisSystemErr);
    Read<uint32_t>(509, 1013);
    EXPECT_EQ(Write(kName, 0), kNotInThisSystemErr);
    EXPECT_EQ(Write(501, 0), 1029);
    EXPECT_EQ(Write(687, 0), 1028);
    // The property is one higher than the field: 2 is read as 3. With the subroutine flag the
    // answer is 6, though m_priority is still 2.
    m_unit->m_priority = 2;
    EXPECT_EQ(Read<uint32_t>(kPriority), 3u);
    m_unit->m_persistFlags1 |= kKQSubroutine;
    EXPECT_EQ(Read<uint32_t>(kPriority), 6u);
    // The first element has to name its pair type, because the braced ones give the compiler
    // nothing to deduce it from. Assigning the flags also removes the subroutine flag that was set
    // above.
    for (const auto& [flags, kind] : {std::pair(KQPersistFlags1(), 0u), {kKQTypedef, 1u}, {kKQTypedef | kKQStrict, 2u}}) {
        m_unit->m_persistFlags1 = flags;
        EXPECT_EQ(Read<uint32_t>(kTypedef), kind);
    }
}

TEST_F(KQProperties, FlagsChangeAloneAndHoldsCountOnce)
{
    const uint32_t before = m_unit->m_persistFlags1.GetBits();
    EXPECT_EQ(Write(kAutoError, uint8_t(1)), kNoErr);
    EXPECT_EQ(Read<uint8_t>(kAutoError), 1);
    EXPECT_EQ(m_unit->m_persistFlags1.GetBits(), before | 0x8000);
    EXPECT_EQ(Write(kAutoError, uint8_t(0)), kNoErr);
    EXPECT_EQ(m_unit->m_persistFlags1.GetBits(), before);

    constexpr uint32_t kPanelOnlyForCalls = 613;
    EXPECT_EQ(Write(kPanelOnlyForCalls, uint8_t(1)), kNoErr);
    // This one write sets two bits, 0x8000 and 0x40, and writing 0 must clear both. Comparing with
    // before works since neither bit was set at the start.
    EXPECT_EQ(m_unit->m_persistFlags1.GetBits(), before | 0x8040);
    EXPECT_EQ(Write(kPanelOnlyForCalls, uint8_t(0)), kNoErr);
    EXPECT_EQ(m_unit->m_persistFlags1.GetBits(), before);
    Read<uint8_t>(kPanelOnlyForCalls, kNotSupportedErr);

    const int32_t holds = m_unit->m_holdCount;
    EXPECT_EQ(Write(kKept, uint8_t(0)) | Write(kKept, uint8_t(1)) | Write(kKept, uint8_t(1)), kNoErr);
    EXPECT_EQ(m_unit->m_holdCount, holds + 1);
    // A single 0 must bring the count back to where it began, however often 1 was written. If each
    // 1 added a hold, one would be left here.
    EXPECT_EQ(Write(kKept, uint8_t(0)), kNoErr);
    EXPECT_EQ(m_unit->m_holdCount, holds);
}

TEST_F(KQProperties, TheConnectorPaneIsToldByTerminal)
{
    TestDatum pane(GetConPaneDataTD());
    EXPECT_EQ(KQGetAttribute(m_ref, FindKQProperty(kPane), pane.Data()), kFailureErr) << "a connector pane was returned for a unit without terminals";
    TDWFunction function("");
    function << TDRInt32("speed");
    ASSERT_EQ(function.AppendTerminalFlags(kTerminalOutput), kNoErr);
    function.SetConPanePattern(11);
    m_unit->SetCPTM(function.CheckIn());
    EXPECT_EQ(KQGetAttribute(m_ref, FindKQProperty(kPane), pane.Data()), kNoErr);
    // Only the first 16 digits are fixed here. The whole text is kept in digits for the comparison
    // with the terminal that has a type definition.
    EXPECT_EQ(pane.Digits().substr(0, 16), "12C10003" "000000F0");
    const std::string digits = pane.Digits();
    const uint32_t signature = Read<uint32_t>(kPaneSignature);
    EXPECT_EQ(Read<uint32_t>(kPaneSignature), signature);
    TDWFunction spaced("");
    spaced << TDRInt32(" speed ");
    ASSERT_EQ(spaced.AppendTerminalFlags(kTerminalOutput), kNoErr);
    spaced.SetConPanePattern(11);
    m_unit->SetCPTM(spaced.CheckIn());
    EXPECT_EQ(Read<uint32_t>(kPaneSignature), signature) << "spaces around labels must not change the signature";
    // The signature has to ignore the spaces without removing them from the unit's own type, so
    // the label is read back from there. The + 1 steps over the byte in front of the text.
    EXPECT_STREQ(reinterpret_cast<const char*>(TDRFunction(m_unit->GetCPTM()).GetEltTD(0).GetName() + 1), " speed ") << "the unit's own labels have changed";
    // The label has no spaces again and just the pattern differs from the first function, 12
    // instead of 11, so a changed signature can come from nothing else.
    function.SetConPanePattern(12);
    m_unit->SetCPTM(function.CheckIn());
    EXPECT_NE(Read<uint32_t>(kPaneSignature), signature);

    TDWInt32 speed("speed");
    speed.SetTypedef(TDRTypedef(QualifiedName("Speed.ctl"), 0));
    TDWFunction withTypedef("");
    withTypedef << speed;
    ASSERT_EQ(withTypedef.AppendTerminalFlags(kTerminalOutput), kNoErr);
    withTypedef.SetConPanePattern(11);
    m_unit->SetCPTM(withTypedef.CheckIn());
    EXPECT_EQ(KQGetAttribute(m_ref, FindKQProperty(kPane), pane.Data()), kNoErr);
    EXPECT_EQ(pane.Digits(), digits) << "a type definition's name must not be part of the result";
}

TEST_F(KQProperties, WhatChangesTheUnitAsksOnceForAReservation)
{
    uint8_t off = 0;
    // The 9 is no expected answer. Finding 1 afterwards proves that the read took place although a
    // write in the same vector failed.
    uint32_t type = 9;
    JQObjParamRec entries[3];
    entries[0].id = entries[1].id = kForSubroutines;
    entries[0].data = entries[1].data = &off;
    entries[2].id = kType, entries[2].data = &type, entries[2].flags = kParamIsRead;
    m_unit->m_persistFlags1 |= kKQSubroutine;
    VectorOutcome outcome;
    const auto vector = [&](const Caller& caller) {
        // A fresh outcome for each call keeps an earlier error or index from being taken for the
        // new one.
        outcome = VectorOutcome();
        return m_self->KQAttrVector(m_ref, {entries, caller, PropMethOptions(PropMethOptions::kGoOnAfterErrors)}, &outcome);
    };
    // The call as a whole succeeds, and the failed entry shows only in the outcome. When
    // properties are switched off below, 1032 is the result of the call itself.
    EXPECT_EQ(vector(kLocalCaller), kNoErr);
    EXPECT_EQ(outcome.error, 1027);
    EXPECT_EQ(outcome.failingIndex, 1u);
    EXPECT_EQ(type, 1u);
    EXPECT_EQ(m_unit->m_clientRefs.served, 0u);
    m_context->Config().kqPropertiesEnabled = 0;
    EXPECT_EQ(vector({}), 1032);

    Use(kControlKQ);
    // Switched on again, so that the setting can't be what makes the method fail.
    m_context->Config().kqPropertiesEnabled = 1;
    JQObjParamRec run;
    MethodOutcome called;
    EXPECT_EQ(m_self->KQDoMethod(m_ref, {.method = 1003, .count = 1, .parameters = &run}, &called), 1035) << "a control can't run, so the method must fail";
}

// If one of the instances lacks memory, none may keep its values. Otherwise the next request would find that they are kept already.
TEST_F(KQProperties, KeepTheLastValuesOfAllInstancesOrNone)
{
    constexpr uint32_t kProbesAfterNodes = 621;
    struct : IProbeRuntime {
        // Fails once the set holds room units. With room for 1, the first of two instances is kept
        // and the second gets kMemErr.
        int32_t EnableAfterProbes(Gexon* unit) override { return kept.size() == room ? kMemErr : (kept.insert(unit), kNoErr); }
        void DisposeAfterProbeFields(DataSpace* dataSpace) override { kept.erase(dataSpace->Header()->unit); }
        std::set<Gexon*> kept;
        size_t room = 1;
    } probes;
    Component<IProbeRuntime>::Provide(&probes);
    const std::unique_ptr<Gexon> clone(CreateKQOfKind(kStandardKQ, LinkIdentity::LinkIdentityOrEmptyPath(QualifiedName("Pump.kq:1"), m_context, nullptr), nullptr));
    DSTM types;
    ASSERT_EQ(types.AddEntry(TypeMapEntry(TDRAlignedBlock(sizeof(DSHeader), 4), 0)), kNoErr);
    MgErr err = kNoErr;
    DataSpace *const first = DataSpaceCreate(&err, m_unit.get(), 16, 0, &types), *const second = DataSpaceCreate(&err, clone.get(), 16, 0, &types);
    ASSERT_EQ(err, kNoErr);
    m_unit->m_execution.dataBlock = first;
    // The second data space belongs to the clone and is linked to the unit only through nextClone,
    // so the write has to follow this chain to reach it.
    first->Header()->nextClone = second;
    m_unit->m_instrState |= kKQDebugCapable;

    EXPECT_EQ(Write(kProbesAfterNodes, uint8_t(1)), kMemErr);
    EXPECT_EQ(Read<uint8_t>(kProbesAfterNodes), 0);
    // The instance that got its memory has to give it back through DisposeAfterProbeFields, which
    // is what empties the set.
    EXPECT_TRUE(probes.kept.empty());
    probes.room = 2;
    EXPECT_EQ(Write(kProbesAfterNodes, uint8_t(1)), kNoErr);
    EXPECT_EQ(probes.kept.size(), 2u);

    // The fixture's unit outlives both data spaces, so it must not keep a pointer to one of them.
    m_unit->m_execution.dataBlock = nullptr;
    DataSpaceDispose(second);
    DataSpaceDispose(first);
    // The fake lives in this function, so it has to be withdrawn before the function returns.
    Component<IProbeRuntime>::Provide(nullptr);
}

}  // namespace
