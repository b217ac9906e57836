#include "units/RenameUnit.h"
#include "components/IKQLinkerCallbacks.h"
#include "linker/LinkerImports.h"
#include "linker/TestGraph.h"
#include "units/KQFactory.h"

namespace {
// A unit with its link object. Records the notices of new names.
class TestUnits : public IKQLinkerCallbacks, public IJQClone {
public:
    TestUnits()
    {
        Component<IKQLinkerCallbacks>::Provide(this);
        Component<IJQClone>::Provide(this);
    }
    ~TestUnits()
    {
        Component<IKQLinkerCallbacks>::Provide(nullptr);
        Component<IJQClone>::Provide(nullptr);
    }
    using IKQLinkerCallbacks::GetLinkObj;
    LinkObj* GetLinkObj(Gexon*) override { return object; }
    Gexon* GetKQForLinkObj(const LinkObj* asked) override { return asked == object ? unit : nullptr; }
    void RenameClones(Gexon* original, int32_t) override { renamed.push_back(original); }

    Gexon* unit = nullptr;
    LinkObj* object = nullptr;
    std::vector<Gexon*> renamed;
};

class LibraryRef : public TestRef {
public:
    using TestRef::TestRef;
    QuadChar GetType() const override { return MakeQuadChar("KQLB"); }
};
}

TEST_F(LinkGraphTest, AUnitStaysInItsLibraryUnderItsNewName)
{
    TestUnits units;
    const LinkIdentity old = Ident("Lib.lib:Old.kq", "/c/Old.kq");
    const std::unique_ptr<Gexon> unit(CreateKQOfKind(kStandardKQ, old, nullptr));
    unit->m_persistFlags1 |= kKQReentrant;
    units.unit = unit.get();
    units.object = TestObj::Make(old);
    auto* library = new LibraryRef(Ident("Lib.lib"), units.object);
    EXPECT_EQ(LinkRef::CompleteCreation(library, nullptr, false), kNoErr);
    TestRef* caller = TestRef::Make(TestObj::Make("Caller"), old);

    const PathRef newPath = UnixPath("/c/New.kq");
    ChangeKQNameByName(unit.get(), "New.kq", &newPath, false, 0);
    for (const LinkIdentity& identity : {unit->m_identity, units.object->Identity(), caller->Identity()})
        EXPECT_EQ(identity.CompareFull(Ident("Lib.lib:New.kq", "/c/New.kq")), 0);
    EXPECT_EQ(caller->GetRefee(), units.object);
    EXPECT_EQ(units.renamed, std::vector<Gexon*>{unit.get()});

    ChangeKQName(unit.get(), Ident("Lib.lib:New.kq", "/d/New.kq"), 0, 0);  // the file was only moved, so clones keep their names
    EXPECT_EQ(units.renamed.size(), 1u);
    EXPECT_EQ(units.object->RemoveNoRecurse(), kNoErr);
    units.object = nullptr;
}
