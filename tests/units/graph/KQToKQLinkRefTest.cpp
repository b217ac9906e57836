#include "support/FailingMemory.h"
#include "types/kinds/containers/TDFunction.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "units/graph/BadRefs.h"
#include "units/graph/LinkedUnits.h"

class KQToKQLinkRefTest : public LinkedUnits {};

TEST_F(KQToKQLinkRefTest, CallersAndCalleesKnowEachOtherWhileAnyCallIsLeft)
{
    Gexon* const callee = Unit("Callee");
    Gexon* const caller = Unit("Caller");
    LinkRef* const call = Call(caller, "Callee");
    LinkRef* const other = Call(caller, "Callee", kProgramReturnRef);
    EXPECT_EQ(call->GetRefee(), callee->m_linkObj);
    EXPECT_EQ(caller->m_callees.Count(), 1);
    EXPECT_EQ(callee->m_callers.Count(), 1);
    EXPECT_EQ(call->RemoveNoRecurse(), kNoErr);
    EXPECT_EQ(callee->CallerIndex(caller), 0);
    EXPECT_EQ(other->RemoveNoRecurse(), kNoErr);
    EXPECT_EQ(caller->m_callees.Count() + callee->m_callers.Count(), 0);
}

TEST_F(KQToKQLinkRefTest, ACallerThatGoesToAnotherCalleeLeavesTheFirst)
{
    Gexon* const first = Unit("First");
    Gexon* const second = Unit("Second");
    Gexon* const caller = Unit("Caller");
    EXPECT_EQ(Call(caller, "First")->ChangeRefee(second->m_linkObj), kNoErr);
    EXPECT_EQ(first->m_callers.Count(), 0);
    EXPECT_EQ(second->m_callers.Count(), 1);
    EXPECT_EQ(caller->CalleeIndex(second), 0);
    EXPECT_EQ(caller->m_callees.Count(), 1);
}

TEST_F(KQToKQLinkRefTest, ACallerIsBadOnceItsCalleeHasAnotherPane)
{
    const auto pane = [](const TDR& terminal) {
        TDWFunction type(nullptr);
        type << terminal;
        EXPECT_EQ(type.AppendTerminalFlags(kTerminalPlain), kNoErr);
        return TDR(TDRFunction(type));
    };
    Gexon* const callee = Unit("Callee");
    callee->SetCPTM(pane(GetiL()));
    Gexon* const caller = Unit("Caller");
    auto* const call = new KQToKQLinkRef(callee->m_identity, ObjectOf(caller), kCallRef, callee->GetCPTM(), {}, false, gNullJQGuid);
    EXPECT_EQ(LinkRef::CompleteCreation(call, nullptr, false), kNoErr);
    EXPECT_FALSE(caller->IsBad());
    EXPECT_EQ(call->Info().infoVersion, uint32_t(KQLinkRefInfo::kMayUse));
    callee->SetCPTM(pane(GetfD()));
    EXPECT_EQ(callee->m_linkObj->TellRefersIChanged(), kNoErr);
    EXPECT_TRUE(caller->IsBad());
    EXPECT_EQ(call->GetDescriptor(), callee->GetCPTM());
}

TEST_F(KQToKQLinkRefTest, EachKindTakesItsOwnKindOfUnit)
{
    Gexon* const control = CreateKQOfKind(kControlKQ, Ident("Control"), nullptr);
    MgErr err = kNoErr;
    LinkObj* const object = CreateKQLinkObj(&err, nullptr, control, kControlKQLinkObjType, control->m_identity, false);
    ASSERT_TRUE(object);
    Gexon* const caller = Unit("Caller");
    EXPECT_EQ(Call(caller, "Control")->GetRefee(), nullptr);
    EXPECT_EQ(Call(caller, "Control", kControlRef)->GetRefee(), object);
}

// A caller that was loaded while some of its callees were missing, or whose callees were unloaded.
class LateCallees : public LinkedUnits {
protected:
    static TDR Pane(const TDR& terminal)
    {
        TDWFunction type(nullptr);
        type << terminal;
        EXPECT_EQ(type.AppendTerminalFlags(kTerminalPlain), kNoErr);
        return TDRFunction(type);
    }
    Gexon* CallerOf(const std::vector<std::string>& callees)
    {
        Gexon* const caller = Unit("Caller");
        for (const std::string& callee : callees)
            CallAs(caller, callee, TDR())->SetFlags(kRefLoadTried);
        MarkBadKQRefs(caller, caller->m_linkObj, kLinkBaseType);
        EXPECT_EQ(caller->m_linkObj->RecalculateGoodBadState(), kNoErr);
        return caller;
    }
    static LinkRef* CallAs(Gexon* caller, const std::string& callee, const TDR& pane)
    {
        auto* const call = new KQToKQLinkRef(Ident(callee), ObjectOf(caller), kCallRef, pane, {}, false, gNullJQGuid);
        EXPECT_EQ(LinkRef::CompleteCreation(call, nullptr, false), kNoErr);
        return call;
    }
};

TEST_F(LateCallees, MakeTheirCallerGoodOnceAllAreThere)
{
    Gexon* const caller = CallerOf({"First", "Second"});
    EXPECT_TRUE(caller->IsBad());
    Unit("First");
    EXPECT_TRUE(caller->IsBad());
    Unit("Second");
    EXPECT_FALSE(caller->IsBad());
    EXPECT_EQ(caller->m_execution.GetKQExecState(), uint32_t(kKQIdle));
}

// The caller is checked only at this moment, so the check must also work without memory.
TEST_F(LateCallees, AreJudgedWithoutMemoryToo)
{
    Gexon *const callee = Unit("Callee"), *const caller = Unit("Caller"), *const top = Unit("Top");
    const TDR panes[] = {Pane(GetfD()), Pane(GetiL())};
    callee->SetCPTM(panes[true]);
    CallAs(caller, "Callee", panes[true]);
    CallAs(top, "Caller", TDR());
    DebugLines lines;
    bool fits = true;
    for (int32_t after = 0; after < 100 && !HasFailure(); after++) {
        fits = !fits;
        callee->SetCPTM(panes[fits]);
        {
            const FailingAllocation failing(after);
            EXPECT_EQ(callee->m_linkObj->TellRefersIChanged(), kNoErr);
        }
        EXPECT_EQ(caller->IsBad(), !fits) << "wrong state of the caller, with no memory after " << after << " allocations";
        EXPECT_EQ(top->IsBad(), !fits) << "wrong state of the top unit, with no memory after " << after << " allocations";
    }
    for (const DebugLine& line : lines.Take())
        EXPECT_LT(line.severity, kDAbort) << line.text;  // such a report would end the engine
}

TEST_F(LateCallees, HaveToBeWhatTheirCallerWasCompiledFor)
{
    Gexon* const caller = Unit("Caller");
    Gexon* callee = Unit("Callee");
    callee->SetCPTM(Pane(GetiL()));
    CallAs(caller, "Callee", Pane(GetiL()));
    EXPECT_FALSE(caller->IsBad());
    for (const auto& [terminal, fits] : {std::pair(GetfD(), false), {GetfD(), false}, {GetiL(), true}}) {
        EXPECT_EQ(callee->m_linkObj->RemoveNoRecurse(), kNoErr);
        EXPECT_TRUE(caller->IsBad()) << "the caller must be bad while its callee is missing";
        callee = CreateKQOfKind(kStandardKQ, Ident("Callee"), nullptr);
        callee->SetCPTM(Pane(terminal));
        MgErr err = kNoErr;
        ASSERT_TRUE(CreateKQLinkObj(&err, nullptr, callee, kKQLinkObjType, callee->m_identity, false)) << err;
        EXPECT_EQ(caller->IsBad(), !fits);
    }
}

TEST_F(LateCallees, DoNotAllowWhatIsForbidden)
{
    Gexon* const caller = CallerOf({"Late"});
    Calls("Caller>Other");
    Call(Unit("Other"), "Caller");  // the two units would wait for each other
    Unit("Late");
    EXPECT_TRUE(caller->IsBad());
}

TEST_F(LateCallees, DoNotHelpCodeThatIsForSomethingElse)
{
    Gexon* const caller = CallerOf({"Late"});
    MarkKQOutdated(caller);
    Unit("Late");
    EXPECT_TRUE(caller->IsBad());
}
