// What a class's file says about its members and properties.
#include "classes/api/ClassMembersTesting.h"
#include "classes/api/PropertyDefItem.h"
#include "loading/LoadProgress.h"
#include "types/catalogue/BuiltInTDs.h"

namespace {

// Puts the common prefix before the key: "Flags" becomes "FQ.ClassItem.Flags".
std::string Attribute(const char* key, const char* type, const std::string& value) { return ClassFile::Property(std::string("FQ.ClassItem.") + key, type, value); }

// A pane of twelve terminals: error clusters, the object in and out, and a value that is read or written.
TDR AccessorPane(bool reads, bool isDispatched)
{
    const TDR object = GetUDClassInstTD(), error = GetErrorIOCTD();
    TDWFunction pane(nullptr);
    // Terminals 0 to 3 are outputs and the rest inputs. Errors are at 0 and 8, the object at 3 and
    // 11. The value is at output 2 for a reader and at input 10 for a writer; the other terminals
    // are void.
    for (uint32_t i = 0; i < 12; i++) {
        const bool isValue = i == (reads ? 2u : 10u);
        const TDR& type = i == 0 || i == 8 ? error : i == 3 || i == 11 ? object : isValue ? GetiL() : GetVoidTD();
        const uint32_t dispatch = isDispatched && (i == 3 || i == 11) ? uint32_t(kTerminalDynamicDispatch) : 0;
        EXPECT_EQ(pane.AppendEltTD(type), kNoErr);
        const uint32_t output = i < 4 ? uint32_t(kTerminalOutput) : 0, required = i == 11 ? uint32_t(kTerminalRequired) : 0;
        EXPECT_EQ(pane.AppendTerminalFlags(TerminalFlags(output | required | dispatch)), kNoErr);
    }
    // A dispatched accessor marks both object terminals with the dispatch flag. A static one has
    // no such flag, so output 3 is tied to input 11 instead.
    if (!isDispatched) {
        EXPECT_EQ(pane.AddThrall(3, 11), kNoErr);
    }
    return pane.CheckIn();
}

class MemberItems : public ClassMembersTest {
protected:
    // Writes a class whose only member is a dispatched draw.kq with these attributes, and loads
    // it. Returns null if the class can't be loaded, so callers must check. The item belongs to
    // the library.
    MemberKQItem* LoadMember(const std::string& attributes)
    {
        Write("A.jqclass", "", {{"draw.kq", true, 1, attributes}});
        UDClassLibrary* const library = LoadClass("A.jqclass");
        return library ? Member(library, "draw.kq") : nullptr;
    }
};

TEST_F(MemberItems, RememberTheirUnit)
{
    const TDR pane = MethodPane(GetiL(), kTerminalDynamicDispatch);
    // Some values are larger than the fields they are read into. 65538 is 65536 + 2, so 16 bits
    // leave priority 2. 258 is 256 + 2, so 8 bits leave scope 2, which is private.
    MemberKQItem* const member =
        LoadMember(Attribute("ConnectorPane", "Bin", ClassFile::Binary(ClassFile::PaneBytes(pane))) + Attribute("Flags", "Int", "131104") + Attribute("State", "Int", "512") +
                   Attribute("ExecutionSystem", "Int", "3") + Attribute("Priority", "Int", "65538") + Attribute("MethodScope", "UInt", "258") +
                   Attribute("MustOverride", "Bool", "true"));
    ASSERT_TRUE(member) << m_err << testing::PrintToString(m_lines.Take());
    const MemberFacts& facts = member->Facts();
    EXPECT_FALSE(facts.isStatic);
    EXPECT_EQ(facts.connectorPane, pane);
    EXPECT_EQ(facts.persistFlags1.GetBits(), 131104u);
    EXPECT_EQ(facts.state, kKQDebugCapable);
    EXPECT_EQ(facts.prefExecSystem, 3);
    EXPECT_EQ(facts.priority, 2) << "the priority must be read from 16 bits";
    EXPECT_EQ(member->SavedMethodScope(), LibraryItem::kPrivate) << "the scope must be read from 8 bits";
    EXPECT_TRUE(member->MustOverride());
    // The file says nothing about this attribute, so it must have its default.
    EXPECT_FALSE(member->MustCallParent());
}

// A member whose terminals are as the library remembers them stays as it is. Other members have to be compiled again.
TEST_F(MemberItems, CompareTheirUnit)
{
    // The library remembers a pane with an iL terminal. A unit with the same pane isn't marked as
    // changed, while one with a uB terminal is.
    const std::string pane = Attribute("ConnectorPane", "Bin", ClassFile::Binary(ClassFile::PaneBytes(MethodPane(GetiL(), kTerminalDynamicDispatch))));
    ASSERT_TRUE(LoadMember(pane)) << m_err;
    Gexon* const same = Unit("A.jqclass:draw.kq", true);
    EXPECT_FALSE(same->m_flags5 & kKQCallsChanged);
    EXPECT_FALSE(same->IsBad()) << testing::PrintToString(m_lines.Take());
    // The second unit has the same name, so the first has to go before it is made.
    Unload(same);
    EXPECT_TRUE(Unit("A.jqclass:draw.kq", true, GetuB())->m_flags5 & kKQCallsChanged);
}

TEST_F(MemberItems, MayHaveNoConnectorPane)
{
    // The attribute may hold a type that isn't a function. The cluster is then kept as otherType
    // and connectorPane stays empty, so the member counts neither as a reader nor as a writer.
    const TDR cluster = TDRCluster(TDWCluster("data") << TDWInt32("speed"));
    MemberKQItem* const member = LoadMember(Attribute("ConnectorPane", "Bin", ClassFile::Binary(ClassFile::PaneBytes(cluster))));
    ASSERT_TRUE(member) << m_err;
    EXPECT_FALSE(member->Facts().connectorPane);
    EXPECT_EQ(member->Facts().otherType, cluster);
    EXPECT_FALSE(IsReadKQ(member) || IsWriteKQ(member));
    (void)m_lines.Take();
    // Null is answered with false and one line in the log. The log was emptied just before, so the
    // count covers this call alone.
    EXPECT_FALSE(IsReadKQ(nullptr));
    EXPECT_EQ(m_lines.Take().size(), 1u);
}

TEST_F(MemberItems, RefuseDamagedPanes)
{
    const std::string good = ClassFile::PaneBytes(MethodPane(GetiL(), 0));
    // The bad panes are an empty type, no bytes at all, the first half of a good pane, and four
    // bytes that make no pane. Each must make the whole class fail to load, not just its member.
    for (const std::string& bad : {ClassFile::PaneBytes(TDR()), std::string(), good.substr(0, good.size() / 2), std::string("\x7F\xFF\xFF\xFF", 4)}) {
        Write("Bad.jqclass", "", {{"draw.kq", true, 1, Attribute("ConnectorPane", "Bin", ClassFile::Binary(bad))}});
        EXPECT_FALSE(LoadClass("Bad.jqclass"));
        EXPECT_NE(m_err, kNoErr);
    }
}

class Properties : public ClassMembersTest {
protected:
    // Makes the item of an accessor. The static attribute and the flags in the pane both come from
    // isDispatched, so the two agree.
    static std::string Accessor(const std::string& name, bool reads, bool isDispatched)
    {
        return ClassFile::Item(name, "KQ", Attribute("IsStaticMethod", "Bool", isDispatched ? "false" : "true") +
                                               Attribute("ConnectorPane", "Bin", ClassFile::Binary(ClassFile::PaneBytes(AccessorPane(reads, isDispatched)))),
                               "../" + name);
    }
    // Loads a class that has these items in place of ordinary members.
    UDClassLibrary* LoadWith(const std::string& items)
    {
        ClassFile file("A.jqclass");
        file.more = items;
        file.Write();
        return LoadClass("A.jqclass");
    }
    static std::string Speed(const std::string& contents) { return ClassFile::Item("Speed", "Property Definition", contents); }
};

TEST_F(Properties, KnowWhoReadsAndWritesThem)
{
    // Speed has a dispatched reader, a static writer and a second, static reader. Size has no
    // accessors, but a long name of its own.
    UDClassLibrary* const library = LoadWith(Speed(Accessor("get.kq", true, true) + Accessor("set.kq", false, false) + Accessor("get2.kq", true, false)) +
                                             ClassFile::Item("Size", "Property Definition", Attribute("Property.LongName", "Str", "Whole size") + Attribute("Deprecated", "Bool", "true")));
    ASSERT_TRUE(library) << m_err << testing::PrintToString(m_lines.Take());
    ASSERT_EQ(library->PropertyDefs().size(), 2u);
    PropertyDefItem* const speed = library->PropertyDefs()[0];
    // Speed has no long name in the file, so its long name is the same as its short one. Joining
    // the two checks both at once.
    EXPECT_EQ(speed->LongName() + speed->ShortName(), "SpeedSpeed");
    EXPECT_EQ(speed->GetReadAccessor(), Member(library, "get.kq"));
    EXPECT_EQ(speed->GetWriteAccessor(), Member(library, "set.kq"));
    // A dispatched accessor can be called as a method and as a reader, so it has an entry point
    // for each. The static writer has only the one for static writing, and none as a method.
    for (const auto& [usage, member] : {std::pair(kAPIMethod, "get.kq"), {kAPIDispatchedRead, "get.kq"}, {kAPIStaticWrite, "set.kq"}})
        EXPECT_TRUE(API(library, usage, member)) << usage;
    EXPECT_FALSE(API(library, kAPIMethod, "set.kq"));

    EXPECT_EQ(Member(library, "get.kq")->Delete(false), kNoErr);
    EXPECT_EQ(speed->GetReadAccessor(), Member(library, "get2.kq")) << "the next accessor must replace the one that was deleted";

    PropertyDefItem* const size = library->PropertyDefs()[1];
    EXPECT_TRUE(size->IsDeprecated());
    // Size has a long name of its own, so renaming it changes only the short name.
    size->Rename("Length");
    EXPECT_EQ(size->LongName(), "Whole size");
    EXPECT_EQ(size->ShortName(), "Length");
    // Long names must be unique within the class, and "Speed" is already the long name of the
    // other property.
    EXPECT_EQ(size->SetLongName("Speed"), kArgErr);
    // Without a long name of its own, Speed would normally show its new short name. Size already
    // has "Whole size" as its long name, so Speed's long name stays as it was.
    speed->Rename("Whole size");
    EXPECT_EQ(speed->LongName(), "Speed") << "a name that another property has was accepted";
    EXPECT_EQ(size->Delete(false), kNoErr);
    EXPECT_EQ(library->PropertyDefs().size(), 1u);
    library->HasDodgedRemoval();
    EXPECT_EQ(speed->Delete(false), kNoErr);
    EXPECT_TRUE(library->PropertyDefs().empty()) << "the property must end with its last accessor";
}

// An accessor has several entry points in its class. All of them lead to its one unit.
TEST_F(Properties, AreReadByTheirUnits)
{
    UDClassLibrary* const library = LoadWith(Speed(Accessor("get.kq", true, true)));
    ASSERT_TRUE(library) << m_err;
    const LinkIdentity identity = Ident("A.jqclass:get.kq", "/c/get.kq");
    // The unit is made by hand because Unit() gives a pane with a single terminal, and an accessor
    // needs all twelve.
    Gexon* const unit = CreateKQOfKind(kStandardKQ, identity, nullptr);
    unit->SetCPTM(AccessorPane(true, true));
    ASSERT_TRUE(CreateKQLinkObj(&m_err, nullptr, unit, kKQLinkObjType, identity, false));
    EXPECT_EQ(API(library, kAPIMethod, "get.kq")->GetKQ(), unit);
    EXPECT_EQ(API(library, kAPIDispatchedRead, "get.kq")->GetKQ(), unit);
    Unload(unit);
    // Unloading the unit leaves the entry point in place, only without a unit.
    EXPECT_EQ(API(library, kAPIDispatchedRead, "get.kq")->GetKQ(), nullptr);
}

// A program that reads an inherited property calls the parent's accessor, which may have been loaded before the child.
TEST_F(Properties, AreInheritedWithTheirUnits)
{
    ASSERT_TRUE(LoadWith(Speed(Accessor("get.kq", true, true) + Accessor("set.kq", false, true)))) << m_err;
    std::vector<Gexon*> units;
    // The reader is made first, so units[0] is get.kq and units[1] is set.kq in the checks below.
    for (const bool reads : {true, false}) {
        const std::string file = reads ? "get.kq" : "set.kq";
        const LinkIdentity identity = Ident("A.jqclass:" + file, "/c/" + file);
        units.push_back(CreateKQOfKind(kStandardKQ, identity, nullptr));
        units.back()->SetCPTM(AccessorPane(reads, true));
        ASSERT_TRUE(CreateKQLinkObj(&m_err, nullptr, units.back(), kKQLinkObjType, identity, false));
    }
    // B is written and loaded only after A's accessors are in memory. It has no members, so its
    // entry points must pick up units that are already there.
    ClassFile file("B.jqclass");
    file.parent = "A.jqclass";
    file.Write();
    UDClassLibrary* const child = LoadClass("B.jqclass");
    ASSERT_TRUE(child) << m_err;
    EXPECT_EQ(API(child, kAPIDispatchedRead, "get.kq")->GetKQ(), units[0]);
    EXPECT_EQ(API(child, kAPIDispatchedWrite, "set.kq")->GetKQ(), units[1]);
    for (Gexon* const unit : units)
        Unload(unit);
}

// -- The control of the private data

TEST_F(ClassMembersTest, NeedTheirPrivateData)
{
    ClassFile file("A.jqclass");
    // Without an image the class has no control for its private data. The load may fail, or give a
    // library that is marked bad and has no class; both are accepted.
    file.image.clear();
    file.Write();
    UDClassLibrary* const library = LoadClass("A.jqclass");
    EXPECT_TRUE(!library || (library->IsBad() && !library->GetClass()));

    Write("B.jqclass", "", {});
    UDClassLibrary* const whole = LoadClass("B.jqclass");
    ASSERT_TRUE(whole && whole->GetPrivDataCtlUnit()) << m_err;
    EXPECT_TRUE(whole->GetPrivDataCtlUnit()->m_persistFlags2 & kKQClassPrivateData);
    // The control has to point back to its library. The cast relies on the private data unit being
    // a ControlKQ.
    EXPECT_EQ(static_cast<ControlKQ*>(whole->GetPrivDataCtlUnit())->GetOwningClass(), whole);
}

// A class is made only when all its members are loaded: members still being loaded would miss it.
TEST_F(ClassMembersTest, AreClassesWhenTheLastMemberHasCome)
{
    Write("A.jqclass", "", {});
    UDClassLibrary* const library = LoadClass("A.jqclass");
    ASSERT_TRUE(library && library->GetClass()) << m_err;
    // Takes the finished library back to the state in which its class is still to be made.
    library->SetClass(nullptr);
    library->Creation().SetCreationPending(true);
    Gexon* const control = library->GetPrivDataCtlUnit();
    // Being in this set marks the control as still loading, which must hold the class back.
    ASSERT_EQ(gKQsNotInTestSet.Insert(control, 0), kNoErr);
    // Having to wait isn't an error: the call succeeds but makes no class.
    EXPECT_EQ(GetClassLinker()->MakeWaitingClass(library, nullptr), kNoErr);
    EXPECT_FALSE(library->GetClass());
    // The set is global, so the control must be taken out again. With nothing left to wait for,
    // the same call now makes the class.
    gKQsNotInTestSet.Remove(control);
    EXPECT_EQ(GetClassLinker()->MakeWaitingClass(library, nullptr), kNoErr);
    EXPECT_TRUE(library->GetClass());
}

}  // namespace
