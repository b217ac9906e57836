// Units that belong to a library. Their files name the library, they follow it when it is renamed, and it decides who may use them.
#include "libraries/LibraryTesting.h"
#include "units/RenameUnit.h"
#include <algorithm>
#include <random>

namespace {

class UnitsInLibraries : public LibraryTest {
protected:
    // Makes a unit that refers to its library as a unit from a file does.
    Gexon* Member(const std::string& name, const std::string& library = "Lib.jqlib", KQPersistFlags2 flags = KQPersistFlags2())
    {
        Gexon* const unit = LinkedUnits::Unit(name);
        unit->m_persistFlags2 |= flags;
        EXPECT_EQ(LinkBlock().Begin(KQToLibRef::kType).Name(library).Read(unit->m_linkObj, m_load.Get()), kNoErr);
        return unit;
    }
    static std::string NameOfUnit(const Gexon* unit) { return unit->m_identity.GetDelimitedName(); }
    // Makes the table that the file of a friend contains: the library's name, and the number that the library has given to its friends.
    static AutoDSHandle<UHandle> NumberFrom(const char* library)
    {
        HandleOutputBuf buffer{64};
        JQDataWriter writer(&buffer, kNewestFile, GetNonSwappingEndianizer());
        const _GUID number = GuidOf("00112233-4455-6677-8899-AABBCCDDEEFF");
        writer.WriteU32(1);
        EXPECT_EQ(NameOf(library).Flatten(&writer), kNoErr);
        writer.WriteBytes(&number, sizeof number);
        return AutoDSHandle<UHandle>(buffer.GetHandle(true));
    }
    static const KQToLibRef* LibraryRefOf(Gexon* unit) { return static_cast<KQToLibRef*>(FindFirstRefOfType(unit->m_linkObj->GetRefs(), nullptr)); }
};

TEST_F(UnitsInLibraries, NameTheirLibrary)
{
    JQLibrary* const library = LoadFile(File(LibraryTest::Unit("a.kq")));
    ASSERT_TRUE(library) << m_err;
    Gexon* const unit = Member("Lib.jqlib:a.kq");
    EXPECT_EQ(unit->m_library, library);
    EXPECT_FALSE(unit->IsBad());
    EXPECT_EQ(static_cast<LibraryAbstractKQItem*>(library->FindKQItem(unit->m_identity))->GetLoadedKQ(), unit);
    JQLibrary* container = nullptr;
    EXPECT_EQ(unit->m_linkObj->CheckContainingLibrary(LinkObj::kNearestLibrary, &container, nullptr), LinkObj::kInLibrary);
    EXPECT_EQ(container, library);

    // A second reference to the same library isn't added.
    EXPECT_EQ(LinkBlock().Begin(KQToLibRef::kType).Name("Lib.jqlib").Read(unit->m_linkObj, m_load.Get()), kNoErr);
    EXPECT_EQ(WatchRefs(unit->m_linkObj->GetRefs(), KQToLibRef::kType).size(), 1u);

    // A unit is bad if its library doesn't list it.
    EXPECT_TRUE(Member("Lib.jqlib:stranger.kq")->IsBad());
}

// The first unit of a library loads the library, and closing the last one unloads it.
TEST_F(UnitsInLibraries, BringTheirLibrary)
{
    Put("/c/Lib.jqlib", File(LibraryTest::Unit("a.kq")));
    Gexon* const unit = CreateKQOfKind(kStandardKQ, Ident("Lib.jqlib:a.kq", "/c/a.kq"), nullptr);
    ASSERT_TRUE(CreateKQLinkObj(&m_err, nullptr, unit, kKQLinkObjType, unit->m_identity, false)) << m_err;
    EXPECT_EQ(LinkBlock().Begin(KQToLibRef::kType).Name("Lib.jqlib", "../Lib.jqlib").Read(unit->m_linkObj, m_load.Get()), kNoErr);
    LinkObj* const library = LinkObjFindByName(Ident("Lib.jqlib"), JQLibrary::kType);
    ASSERT_TRUE(library);
    EXPECT_EQ(unit->m_library, library);
    EXPECT_EQ(library->GetPath()->ToString(PathRef::kStringUnix), "/c/Lib.jqlib");
    EXPECT_FALSE(unit->IsBad());
    EXPECT_EQ(unit->m_linkObj->RemoveRecurse(), kNoErr);
    EXPECT_EQ(LinkObjFindByName(Ident("Lib.jqlib"), JQLibrary::kType), nullptr);
}

TEST_F(UnitsInLibraries, LoseItWhenItGoes)
{
    JQLibrary* const library = LoadFile(File(LibraryTest::Unit("a.kq")));
    ASSERT_TRUE(library) << m_err;
    Gexon* const unit = Member("Lib.jqlib:a.kq");
    EXPECT_EQ(library->RemoveNoRecurse(), kNoErr);
    EXPECT_EQ(unit->m_library, nullptr);
    EXPECT_TRUE(unit->IsBad());
    JQLibrary* const again = LoadFile(File(LibraryTest::Unit("a.kq")));
    ASSERT_TRUE(again) << m_err;
    EXPECT_EQ(unit->m_library, again);
    EXPECT_FALSE(unit->IsBad());
}

// The library's file may list the units in another order or at other places.
TEST_F(UnitsInLibraries, StayWhenItIsReadAgain)
{
    JQLibrary* const library = LoadFile(File(LibraryTest::Unit("a.kq")));
    ASSERT_TRUE(library) << m_err;
    const Gexon* const unit = Member("Lib.jqlib:a.kq");
    const LibraryItem* const item = library->FindKQItem(unit->m_identity);
    ASSERT_EQ(ReadAgain(library, File(LibraryTest::Unit("b.kq") + LibraryTest::Unit("a.kq"))), kNoErr);
    ASSERT_EQ(GetKQFromLinkObj(LinkObjFindByName(Ident("Lib.jqlib:a.kq"), kAnyKQLinkObjType)), unit);
    EXPECT_EQ(library->FindKQItem(unit->m_identity), item);
    EXPECT_EQ(unit->m_library, library);
}

TEST_F(UnitsInLibraries, FollowItsNewName)
{
    JQLibrary* const library = LoadFile(File(LibraryTest::Unit("a.kq") + LibraryTest::Unit("missing.kq") + Item("Sub.jqlib", "Library", "", "../Sub.jqlib")));
    ASSERT_TRUE(library) << m_err;
    Gexon* const unit = Member("Lib.jqlib:a.kq");
    EXPECT_EQ(library->UpdateName(Ident("New.jqlib", "/c/New.jqlib"), LinkObj::kRefsFollowFlagged), kNoErr);
    EXPECT_EQ(NameOfUnit(unit), "New.jqlib:a.kq");
    EXPECT_EQ(unit->m_linkObj->Identity().GetDelimitedName(), "New.jqlib:a.kq");
    EXPECT_EQ(LibraryRefOf(unit)->Identity().GetDelimitedName(), "New.jqlib");
    EXPECT_EQ(unit->m_library, library);
    EXPECT_FALSE(unit->IsBad());
    for (const char* member : {"New.jqlib:a.kq", "New.jqlib:missing.kq"})
        EXPECT_TRUE(library->FindKQItem(Ident(member))) << member;
    EXPECT_TRUE(library->FindSubLibItem(Ident("New.jqlib:Sub.jqlib")));
}

// The unit lies three libraries deep. Only some of these libraries may be in memory.
TEST_F(UnitsInLibraries, FollowTheOutermostLibrary)
{
    Put("/c/A.jqlib", File(Item("B.jqlib", "Library", "", "../B.jqlib")));
    Put("/c/B.jqlib", File(Property("FQ.Lib.ContainingLib", "A.jqlib") + Property("FQ.Lib.ContainingLibPath", "../A.jqlib") +
                           Item("C.jqlib", "Library", "", "../C.jqlib")));
    Put("/c/C.jqlib", File(Property("FQ.Lib.ContainingLib", "A.jqlib:B.jqlib") + Property("FQ.Lib.ContainingLibPath", "../B.jqlib") +
                           LibraryTest::Unit("u.kq")));
    ASSERT_TRUE(Load("A.jqlib:B.jqlib:C.jqlib", "/c/C.jqlib")) << m_err;
    Gexon* const unit = Member("A.jqlib:B.jqlib:C.jqlib:u.kq", "A.jqlib:B.jqlib:C.jqlib");
    EXPECT_FALSE(unit->IsBad());
    LinkObj* const outermost = LinkObjFindByName(Ident("A.jqlib"), JQLibrary::kType);
    ASSERT_TRUE(outermost);
    EXPECT_EQ(outermost->UpdateName(Ident("New.jqlib", "/c/New.jqlib"), LinkObj::kRefsFollowFlagged), kNoErr);
    EXPECT_EQ(NameOfUnit(unit), "New.jqlib:B.jqlib:C.jqlib:u.kq");
    EXPECT_FALSE(unit->IsBad());
}

TEST_F(UnitsInLibraries, LeaveTheListWhenTheyMoveOut)
{
    JQLibrary* const library = LoadFile(File(LibraryTest::Unit("a.kq")));
    ASSERT_TRUE(library) << m_err;
    Gexon* const unit = Member("Lib.jqlib:a.kq");
    ChangeKQName(unit, Ident("b.kq"), 1, 0);
    const LibraryItem* const item = library->FindKQItem(Ident("Lib.jqlib:a.kq"));
    ASSERT_TRUE(item) << "the library must still list the file after its unit was renamed";
    EXPECT_EQ(static_cast<const LibraryDocItem*>(item)->GetLinkRef()->GetRefee(), nullptr);
}

TEST_F(UnitsInLibraries, LetInWhoMay)
{
    const std::string guid = "00112233-4455-6677-8899-AABBCCDDEEFF";
    const auto scoped = [](const std::string& name, int scope) {
        return LibraryTest::Unit(name, Property("FQ.LibItem.Scope", std::to_string(scope), "Int"));
    };
    ASSERT_TRUE(LoadFile(File(Property("FQ.Lib.FriendGUID", guid) + scoped("public.kq", 1) + scoped("private.kq", 2) + scoped("community.kq", 4) +
                              Item("Friends", "Friends List", Item("friend.kq", "Friended KQ", "", "../friend.kq") + Item("liar.kq", "Friended KQ", "", "../liar.kq")))))
        << m_err;
    Gexon* const everybody = Member("Lib.jqlib:public.kq");
    Gexon* const member = Member("Lib.jqlib:private.kq");
    Gexon* const forFriends = Member("Lib.jqlib:community.kq");
    Gexon* const outside = LinkedUnits::Unit("x.kq");
    Gexon* const befriended = LinkedUnits::Unit("friend.kq");
    Gexon* const liar = LinkedUnits::Unit("liar.kq");
    const AutoDSHandle<UHandle> table = NumberFrom("Lib.jqlib");
    MemInputBuf input(*table.Get(), DSGetHandleSize(table));
    JQDataReader reader(&input, kNewestFile, nullptr, GetNonSwappingEndianizer(), 0);
    EXPECT_EQ(ObjectOf(befriended)->ReadFriendshipGuidTable(&reader), kNoErr);

    struct AccessCase { const char* name; Gexon* caller; Gexon* callee; int32_t result; };
    const AccessCase cases[] = {
        {"public", outside, everybody, kMayUse},
        {"private from outside", outside, member, kDeniedPrivate},
        {"private for a friend", befriended, member, kDeniedPrivate},
        {"private without a caller", nullptr, member, kDeniedPrivate},
        {"private from inside", everybody, member, kMayUse},
        {"community for a stranger", outside, forFriends, kDeniedNoFriend},
        {"community for a friend", befriended, forFriends, kMayUse},
        {"community for a friend without the number", liar, forFriends, kDeniedWrongFriendGUID},
        {"in no library", member, outside, kMayUse},
        {"no callee", member, nullptr, kMayUse},
    };
    for (const AccessCase& c : cases) {
        EXPECT_EQ(GetJQLibraryInterface()->CheckKQAccessScope(c.caller, c.callee), c.result) << c.name;
        EXPECT_EQ(KQNotInAccessScope(c.caller, c.callee), c.result != kMayUse) << c.name;
    }
}

// The library may have been renamed after it gave its friends the number.
TEST_F(UnitsInLibraries, KnowTheirFriendsInARenamedPackedLibrary)
{
    const AutoDSHandle<UHandle> table = NumberFrom("Motors.jqlibp:Pipes.jqlib");
    MemInputBuf input(*table.Get(), DSGetHandleSize(table));
    JQDataReader reader(&input, kNewestFile, nullptr, GetNonSwappingEndianizer(), 0);
    reader.GetDataOptions()->renamed = std::make_shared<RenamedLibrary>(RenamedLibrary{"Motors.jqlibp", "Renamed.jqlibp"});
    KQLinkObj* const member = ObjectOf(LinkedUnits::Unit("friend.kq"));
    EXPECT_EQ(member->ReadFriendshipGuidTable(&reader), kNoErr);
    EXPECT_FALSE(member->FindFriendshipGuid(NameOf("Renamed.jqlibp:Pipes.jqlib")) == gNullJQGuid);
    EXPECT_TRUE(member->FindFriendshipGuid(NameOf("Motors.jqlibp:Pipes.jqlib")) == gNullJQGuid);
}

TEST_F(UnitsInLibraries, ClassDataBelongsByItsName)
{
    ASSERT_TRUE(LoadFile(File(LibraryTest::Unit("data.kq")))) << m_err;
    Gexon* const data = Member("Lib.jqlib:data.kq", "Wrong.jqlib", kKQClassPrivateData);
    EXPECT_EQ(LibraryRefOf(data)->Identity().GetDelimitedName(), "Lib.jqlib");
}

// A library is bad if its container doesn't list it, and so are the units in it.
TEST_F(UnitsInLibraries, AreAsBadAsTheirLibrary)
{
    const std::string inner = File(Property("FQ.Lib.ContainingLib", "Outer.jqlib") + Property("FQ.Lib.ContainingLibPath", "../Outer.jqlib") + LibraryTest::Unit("a.kq"));
    Put("/c/Inner.jqlib", inner);
    JQLibrary* const library = Load("Outer.jqlib:Inner.jqlib", "/c/Inner.jqlib");
    ASSERT_TRUE(library) << m_err;
    EXPECT_TRUE(library->IsBad()) << "the library must be bad, as its container is missing";
    Gexon* const unit = Member("Outer.jqlib:Inner.jqlib:a.kq", "Outer.jqlib:Inner.jqlib");
    EXPECT_TRUE(unit->m_linkObj->IsBad());

    Put("/c/Outer.jqlib", File(Item("Inner.jqlib", "Library", "", "../Inner.jqlib")));
    m_load.Get()->failedFiles.Clear();
    JQLibrary* const outer = Load("Outer.jqlib", "/c/Outer.jqlib");
    ASSERT_TRUE(outer) << m_err;
    EXPECT_FALSE(library->IsBad());
    EXPECT_FALSE(unit->m_linkObj->IsBad());
    ASSERT_EQ(ReadAgain(outer, File("")), kNoErr);
    EXPECT_EQ(library->RecalculateGoodBadState(), kNoErr);
    EXPECT_TRUE(library->IsBad()) << "the library must be bad, as its container no longer lists it";
    EXPECT_TRUE(unit->m_linkObj->IsBad());
}

// Libraries are renamed, closed and read again in random order.
TEST_F(UnitsInLibraries, SurviveAllThatHappensToLibraries)
{
    const auto contents = [](uint32_t bits) {
        std::string text;
        for (const char* unit : {"a.kq", "b.kq", "c.kq"}) {
            text += bits & 1 ? LibraryTest::Unit(unit) : "";
            bits >>= 1;
        }
        if (bits & 1)
            text = Item("F", "Folder", text);
        return File(text + (bits & 2 ? Item("D", "LibraryData") : "") + (bits & 4 ? Item("Sub.jqlib", "Library", "", "../Sub.jqlib") : ""));
    };
    const char* const names[] = {"L1.jqlib", "L2.jqlib", "L3.jqlib"};
    const auto pathOf = [](const std::string& name) { return "/c/" + name; };
    std::mt19937 random(3);
    for (int i = 0; i < 300; i++) {
        const std::string name = names[random() % 3], other = names[random() % 3];
        const std::string unit = std::string(1, char('a' + random() % 3)) + ".kq";
        LinkObj* const library = LinkObjFindByName(Ident(name), JQLibrary::kType);
        LinkObj* const member = LinkObjFindByName(Ident(name + ":" + unit), kAnyKQLinkObjType);
        m_load.Get()->failedFiles.Clear();
        switch (random() % 8) {
        case 0:
            Put(pathOf(name), contents(random()));
            (void)Load(name, pathOf(name));
            break;
        case 1: (void)Member(name + ":" + unit, name); break;
        case 2:
            if (library && !LinkObjFindByName(Ident(other), JQLibrary::kType))
                (void)library->UpdateName(Ident(other, pathOf(other)), LinkObj::ReferAction(random() % 3));
            break;
        case 3:
            if (library)
                (void)ReadAgain(static_cast<JQLibrary*>(library), contents(random()));
            break;
        case 4:
            if (library)
                (void)(random() % 2 ? library->RemoveRecurse() : library->RemoveNoRecurse());
            break;
        case 5:
            if (member)
                (void)(random() % 2 ? member->RemoveRecurse() : member->RemoveNoRecurse());
            break;
        case 6:
            if (member && !LinkObjFindByName(Ident(other + ":" + unit), kAnyKQLinkObjType))
                ChangeKQName(GetKQFromLinkObj(member), Ident(other + ":" + unit), 1, 0);
            break;
        case 7:
            Put("/c/Sub.jqlib", File(Property("FQ.Lib.ContainingLib", name) + Property("FQ.Lib.ContainingLibPath", "../" + name)));
            (void)Load(name + ":Sub.jqlib", "/c/Sub.jqlib");
            break;
        }
        for (const LinkObjWatcher& object : WatchLinkObjs(kAnyKQLinkObjType)) {
            const LinkObj* const itsLibrary = GetKQFromLinkObj(object.Get())->m_library;
            const std::vector<LinkRefWatcher> refs = WatchRefs(object.Get()->GetRefs(), KQToLibRef::kType);
            ASSERT_TRUE(!itsLibrary || std::any_of(refs.begin(), refs.end(), [&](const auto& ref) { return ref.Get()->GetRefee() == itsLibrary; })) << i;
        }
    }
}

TEST_F(UnitsInLibraries, SurviveDamagedRecords)
{
    ASSERT_TRUE(LoadFile(File(LibraryTest::Unit("a.kq")))) << m_err;
    Gexon* const unit = LinkedUnits::Unit("Lib.jqlib:a.kq");
    const AutoDSHandle<UHandle> block(LinkBlock().Begin(KQToLibRef::kType).Name("Lib.jqlib", "/c/Lib.jqlib").Finish());
    for (uint32_t size = DSGetHandleSize(block); size-- > 0;) {
        UHandle cut = nullptr;
        ASSERT_EQ(DSCopyBlockToHandle(&cut, *block.Get(), size), kNoErr);
        (void)LinkBlock::Read(cut, kNewestFile, unit->m_linkObj, m_load.Get());
        EXPECT_LE(unit->m_linkObj->GetRefs().Count(), 1);
        DSDisposeHandle(cut);
    }
}

}  // namespace
