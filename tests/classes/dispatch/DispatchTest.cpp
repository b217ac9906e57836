// Which class's unit runs for a method, and which units are reserved for such a call.
#include "classes/api/ClassMembersTesting.h"
#include "classes/callbacks/ClassCallbacks.h"
#include "classes/objects/ClassesForUnits.h"
#include "units/KQReservation.h"

namespace {

// A has two methods. B overrides one of them, C inherits both, and D overrides the same one as B and adds a method.
class DispatchTest : public ClassMembersTest {
protected:
    // The four files form one chain: A is the root, B inherits from A, C from B and D from C. The
    // list of C is empty, so it shows how a class without units of its own is served.
    DispatchTest()
    {
        Write("A.jqclass", "", {Method("draw.kq"), Method("move.kq")});
        Write("B.jqclass", "A.jqclass", {Method("draw.kq")});
        Write("C.jqclass", "B.jqclass", {});
        Write("D.jqclass", "C.jqclass", {Method("draw.kq"), Method("turn.kq")});
        // Every library that loads is put in front, so loading from D to A leaves m_classes in the
        // order A, B, C, D. The tests rely on this: index 0 is the root, index 3 the last
        // descendant, and the letters of Targets come in the same order. A library that doesn't
        // load adds nothing, which SetUp sees as a size other than 4.
        for (const char* name : {"D.jqclass", "C.jqclass", "B.jqclass", "A.jqclass"})
            if (UDClassLibrary* const library = LoadClass(name))
                m_classes.insert(m_classes.begin(), library->GetClass());
        // One unit for each method that a class lists itself. C has none, and move.kq exists just
        // in A.
        for (const char* name : {"A.jqclass:draw.kq", "A.jqclass:move.kq", "B.jqclass:draw.kq", "D.jqclass:draw.kq", "D.jqclass:turn.kq"})
            AddMethod(name);
    }
    // GoogleTest's fatal assertions can't be used in a constructor, so the check is here. If it
    // fails, the body of the test is not run, which is why the tests may use m_classes[3] without
    // checking the size.
    void SetUp() override { ASSERT_EQ(m_classes.size(), 4u) << m_err << testing::PrintToString(m_lines.Take()); }

    // Describes a method with the terminals that Unit gives it.
    static ClassMember Method(const char* name)
    {
        const TDR pane = MethodPane(GetiL(), kTerminalDynamicDispatch);
        return {name, true, 1, ClassFile::Property("FQ.ClassItem.ConnectorPane", "Bin", ClassFile::Binary(ClassFile::PaneBytes(pane)))};
    }
    // Makes the unit for a method that a class file has listed. The bad flags are cleared directly
    // in the unit, so its link object must then test its state again; a unit that stayed bad would
    // spoil the tests that call it.
    void AddMethod(const char* name)
    {
        Gexon* const unit = Unit(name, true);
        unit->m_persistFlags1 &= ~(kKQBadSubKQLink | kKQBadBelow);
        EXPECT_EQ(unit->m_linkObj->TestIfSelfChangedGoodBadState(), kNoErr);
        EXPECT_FALSE(unit->IsBad()) << name;
    }
    // Returns the letters of the classes, from A to D, whose units run for the method.
    std::string Targets(const std::string& method, OMUDClass* asked)
    {
        // The index comes from the class that is asked, but is then used in the tables of all
        // classes. This works because a method keeps its index throughout the family.
        const int32_t index = asked->GetDispatchIndex(method);
        std::string targets;
        for (OMUDClass* const cls : m_classes) {
            // A class without a unit at this index adds "-" instead of being skipped, so the
            // position of a letter still tells the class. For turn.kq, asked of D, the result is
            // "---D".
            const Gexon* const unit = cls->GetDispatchTable().GetDispatchEntryUnit(index);
            // The first character is enough, since the class names differ in it:
            // "B.jqclass:draw.kq" gives "B".
            targets += unit ? unit->m_identity.GetDelimitedName().substr(0, 1) : "-";
        }
        return targets;
    }
    // Makes a unit that calls the method of A.
    Gexon* Caller(const std::string& name, const char* method = "draw.kq") { return LetCall(Unit(name), method); }
    // Adds a call to a caller that already exists and returns the same unit. The reference names
    // the method of A, the root, so any override further down may be the one that runs.
    Gexon* LetCall(Gexon* caller, const char* method)
    {
        auto* const ref = new KQToUDClassAPILinkRef(m_classes[0]->GetLibrary()->APIs().MakeClassAPIIdentity(kAPIMethod, method), ObjectOf(caller));
        EXPECT_EQ(LinkRef::CompleteCreation(ref, nullptr, false), kNoErr);
        return caller;
    }
    // Adds both reservation counts of the unit. A name that isn't found gives -1, so that a
    // missing unit can't pass for one that is not reserved.
    int32_t Reserved(const char* unit)
    {
        const Gexon* const found = GetKQFromLinkObj(LinkObjFindByName(Ident(unit), kKQLinkObjType));
        return found ? found->m_execution.reservedCount + found->m_execution.reservedCount2 : -1;
    }

    std::vector<OMUDClass*> m_classes;
};

TEST_F(DispatchTest, EachClassHasItsOwnUnitOrTheInheritedOne)
{
    for (OMUDClass* const asked : m_classes) {
        // A, B and D have their own draw.kq, and C takes the one of its parent B. The class that
        // is asked for the index must make no difference.
        EXPECT_EQ(Targets("draw.kq", asked), "ABBD");
        // The upper case is intended: methods are found whatever the case of their names.
        EXPECT_EQ(Targets("MOVE.KQ", asked), "AAAA");
    }
    // D adds this method, so its ancestors have no unit for it, and asking A for its index must
    // fail, just as for a name that no class has.
    EXPECT_EQ(Targets("turn.kq", m_classes[3]), "---D");
    EXPECT_EQ(m_classes[0]->GetDispatchIndex("turn.kq"), DispatchTable::kNoIndex);
    EXPECT_EQ(m_classes[0]->GetDispatchIndex("fly.kq"), DispatchTable::kNoIndex);
    EXPECT_EQ(m_classes[3]->GetDispatchTable().GetDispatchEntryUnit(DispatchTable::kNoIndex), nullptr);
    // The largest and the smallest int32_t are among these indexes. Any index that is not in the
    // table, even a negative one, must give null and not read beyond the entries.
    for (const int32_t index : {0x7FFFFFFF, int32_t(0x80000000), 0x100, 0xFF, 0x40000})
        EXPECT_EQ(m_classes[3]->GetDispatchTable().GetDispatchEntryUnit(index), nullptr) << index;
}

TEST_F(DispatchTest, WhatMayRunIsReserved)
{
    Gexon *const first = Caller("first.kq"), *const second = Caller("second.kq");
    OMUDClass* const top = m_classes[0];
    // The second round starts from what the first one released, so a count or table that isn't
    // restored shows up there.
    for (int round = 0; round < 2; round++) {
        ReserveUnreserveKQ(first, true);
        // The caller names just the method of A, but the object may be of any class in the family,
        // so all three overrides are reserved. A method that isn't called, like move.kq, stays
        // free.
        for (const char* unit : {"A.jqclass:draw.kq", "B.jqclass:draw.kq", "D.jqclass:draw.kq"})
            EXPECT_EQ(Reserved(unit), 1) << unit;
        EXPECT_EQ(Reserved("A.jqclass:move.kq"), 0);
        // C is reserved, too, although it has no unit of its own.
        for (const OMUDClass* const cls : m_classes)
            EXPECT_EQ(cls->ReservationCount(), 1);
        EXPECT_EQ(top->Reservation().units, std::vector{first});
        EXPECT_TRUE(top->GetLibrary()->HasFlags(kObjRecalcPending));

        // The count of A follows its callers and goes to 2, while D stays at 1: descendants are
        // reserved once for the family, not once per caller.
        ReserveUnreserveKQ(second, true);
        EXPECT_EQ(top->ReservationCount(), 2);
        EXPECT_EQ(m_classes[3]->ReservationCount(), 1);
        ReserveUnreserveKQ(first, false);
        // One caller is left, so the overrides must stay reserved and the tables filled until it
        // is released as well.
        EXPECT_EQ(Reserved("D.jqclass:draw.kq"), 1);
        EXPECT_EQ(Targets("draw.kq", top), "ABBD");
        ReserveUnreserveKQ(second, false);
        for (const char* unit : {"A.jqclass:draw.kq", "B.jqclass:draw.kq", "D.jqclass:draw.kq"})
            EXPECT_EQ(Reserved(unit), 0) << unit;
        // With the last caller gone, the counts are 0, the tables are emptied, and neither the
        // library nor its API still waits for a recalculation.
        for (OMUDClass* const cls : m_classes) {
            EXPECT_EQ(cls->ReservationCount(), 0);
            EXPECT_TRUE(cls->GetDispatchTable().IsEmpty());
            EXPECT_FALSE(cls->GetLibrary()->HasFlags(kObjRecalcPending));
            EXPECT_FALSE(API(cls->GetLibrary())->HasFlags(kObjRecalcPending));
        }
        EXPECT_TRUE(top->Reservation().units.empty());
    }
}

// The next class that is loaded into the hierarchy would reserve it again.
TEST_F(DispatchTest, WhatIsDeletedNoLongerReservesClasses)
{
    Gexon* const caller = Caller("main.kq");
    ReserveUnreserveKQ(caller, true);
    ASSERT_EQ(m_classes[0]->Reservation().units, std::vector{caller});
    {
        // The caller is deleted while it is reserved, without a release before. The block ends the
        // operation before the list is checked, and caller is not used after it.
        const AutoCloseOperation closing;
        EXPECT_EQ(ObjectOf(caller)->RemoveRecurse(), kNoErr);
    }
    EXPECT_TRUE(m_classes[0]->Reservation().units.empty());
}

// A method that calls itself through its class must begin and end its run like any other unit.
TEST_F(DispatchTest, RunningMethodsAreNotReservedForThemselves)
{
    // This is the unit of B, which now calls draw.kq through A. One of the overrides that its call
    // may reach is therefore the unit itself.
    Gexon* const method = LetCall(m_classes[1]->GetDispatchTable().GetDispatchEntryUnit(m_classes[1]->GetDispatchIndex("draw.kq")), "draw.kq");
    for (int round = 0; round < 2; round++) {
        // The unit must be active before it reserves what it calls, since that is how it is told
        // apart from the other overrides: A gets a count of 1, B stays at 0.
        method->m_execution.SetKQActive();
        GetKQReservationInterface()->ReserveUnreserveSubKQsOfKQ(method, true);
        EXPECT_EQ(Reserved("A.jqclass:draw.kq"), 1);
        EXPECT_EQ(Reserved("B.jqclass:draw.kq"), 0);
        // The unit is idle by the time it releases its calls, so this flag says that it was
        // running. Without it, the release could include the unit that the reservation had left
        // out, and the counts would not match.
        method->m_flags5 |= kKQWasActive;
        method->m_execution.SetKQIdle();
        GetKQReservationInterface()->ReserveUnreserveSubKQsOfKQ(method, false);
        method->m_flags5 &= ~kKQWasActive;
        for (const char* unit : {"A.jqclass:draw.kq", "B.jqclass:draw.kq", "D.jqclass:draw.kq"})
            EXPECT_EQ(Reserved(unit), 0) << unit;
    }
}

// A method's own run may end before the runs of its callers: they keep it reserved.
TEST_F(DispatchTest, AMethodThatRunsIsReservedByItsCallers)
{
    Gexon* const method = GetKQFromLinkObj(LinkObjFindByName(Ident("A.jqclass:draw.kq"), kKQLinkObjType));
    ASSERT_TRUE(method);
    Gexon* const caller = Caller("main.kq");
    // The method already runs when its caller reserves it. Being active keeps a method out of its
    // own reservation only, so the caller still raises the count to 1.
    method->m_execution.SetKQActive();
    ReserveUnreserveKQ(caller, true);
    EXPECT_EQ(Reserved("A.jqclass:draw.kq"), 1);
    // The end of the run leads to the reserved state and not to idle, because the count of the
    // caller is still 1. Only the caller's release makes the unit idle.
    method->m_execution.SetKQIdle();
    EXPECT_EQ(method->m_execution.GetKQExecState(), kKQReserved);
    ReserveUnreserveKQ(caller, false);
    EXPECT_EQ(Reserved("A.jqclass:draw.kq"), 0);
    EXPECT_EQ(method->m_execution.GetKQExecState(), kKQIdle);
}

// A class that is loaded while others of its family are reserved is reserved, too.
TEST_F(DispatchTest, NewClassesJoinThoseInUse)
{
    Gexon* const caller = Caller("main.kq");
    ReserveUnreserveKQ(caller, true);
    // E is written and loaded after the reservation, so its count of 1 must come from loading it
    // and not from the caller.
    Write("E.jqclass", "D.jqclass", {});
    UDClassLibrary* const library = LoadClass("E.jqclass");
    ASSERT_TRUE(library && library->GetClass()) << m_err;
    EXPECT_EQ(library->GetClass()->ReservationCount(), 1);
    m_classes.push_back(library->GetClass());
    // E overrides nothing and uses the unit of D, hence the second D at the end.
    EXPECT_EQ(Targets("draw.kq", m_classes[0]), "ABBDD");
    // This one release must also cover E, which didn't exist when the caller was reserved.
    ReserveUnreserveKQ(caller, false);
    for (OMUDClass* const cls : m_classes) {
        EXPECT_EQ(cls->ReservationCount(), 0);
        EXPECT_TRUE(cls->GetDispatchTable().IsEmpty());
    }
    EXPECT_EQ(Reserved("D.jqclass:draw.kq"), 0);
}

}  // namespace
