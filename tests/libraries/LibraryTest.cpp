#include "core/Temporarily.h"
#include "headless/AppSwitches.h"
#include "libraries/LibrarySignature.h"
#include "libraries/LibraryTesting.h"
#include "support/DamagedBytes.h"
#include "support/FailingMemory.h"
#include <random>

namespace {

// If an allocation fails, the library isn't loaded at all. With some of its items missing, it would make their units bad.
TEST_F(LibraryTest, ComesWholeOrNotAtAll)
{
    const std::string priv = Property("FQ.LibItem.Scope", "2", "Int");
    Put("/c/Lib.jqlib", File(Property("FQ.Lib.Description", "text") + LibraryTest::Unit("a.kq", priv) + Item("F", "Folder", LibraryTest::Unit("b.kq")) +
                             Item("Sub.jqlib", "Library", "", "../Sub.jqlib") + Item("x.txt", "Document", "", "../x.txt") + LibraryTest::Unit("c.kq")));
    const LinkIdentity identity = Ident("Lib.jqlib", "/c/Lib.jqlib"), unit = Ident("Lib.jqlib:a.kq");
    ForEachFailingAllocation([&] {
        m_load.Get()->failedFiles.Clear();
        auto* const library = static_cast<JQLibrary*>(LoadLibraryForRef(&m_err, identity, m_load.Get()));
        const Temporarily enough(&gAllocRefuseProc, nullptr);
        EXPECT_EQ(library == nullptr, m_err != kNoErr);
        if (!library) {
            EXPECT_TRUE(WatchLinkObjs(kLinkBaseType).empty());
            return false;
        }
        EXPECT_EQ(Tree(library->Contents()), "F(b.kq) a.kq Sub.jqlib x.txt c.kq");
        EXPECT_EQ(library->Description(), "text");
        const auto* const item = static_cast<const LibraryDocItem*>(library->FindKQItem(unit));
        EXPECT_TRUE(item && item->GetScope() == LibraryItem::kPrivate && item->GetIdentity().GetPath());
        EXPECT_EQ(library->RemoveNoRecurse(), kNoErr);
        return !testing::Test::HasFailure();
    });
}

// A damaged file gives an error, or a library that can be closed again. Afterwards, the sound file is still loaded completely.
TEST_F(LibraryTest, IsRefusedOrWholeWhenItsFileIsDamaged)
{
    const std::string sound = File(Property("FQ.Lib.Version", "2.1.3.4") + Property("FQ.Lib.Locked", "locked") + LibraryTest::Unit("a.kq", Property("FQ.LibItem.Scope", "2", "Int")) +
                                   Item("F", "Folder", LibraryTest::Unit("b.kq")) + Item("Sub.jqlib", "Library", "", "../Sub.jqlib") + Item("x.txt", "Document", "", "../x.txt") +
                                   Item("Friends", "Friends List", Item("Other.jqlib", "Friended Library", "", "../Other.jqlib")) +
                                   Item("D", "LibraryData", Property("FQ.LibData.Version", "2.0") + Property("FQ.LibData.ItemData", "old")));
    const auto treeOf = [&](const std::string& bytes) {
        m_load.Get()->failedFiles.Clear();
        JQLibrary* const library = LoadFile(bytes);
        EXPECT_NE(library == nullptr, m_err == kNoErr);
        const std::string tree = library ? Tree(library->Contents()) : "none";
        if (library) {
            EXPECT_EQ(library->RemoveRecurse(), kNoErr);
        }
        EXPECT_TRUE(WatchLinkObjs(kLinkBaseType).empty());
        m_lines.Take();
        return tree;
    };
    const std::string whole = treeOf(sound);
    EXPECT_EQ(whole, "F(b.kq) a.kq Sub.jqlib x.txt D");
    ForEachDamage(sound, [&](const std::string& damaged, Damage damage) {
        const std::string tree = treeOf(damaged);
        EXPECT_TRUE(damage == Damage::kChanged || tree == "none") << tree;
        EXPECT_EQ(treeOf(sound), whole);
    });
}

TEST_F(LibraryTest, ReadsWhatItsFileLists)
{
    JQLibrary* const library = LoadFile(File(Property("FQ.Lib.Version", "2.1.3.4") + Property("FQ.Lib.Description", "pumps") + Unit("b.kq") +
                                             Item("Folder", "Folder", Property("FQ.LibItem.Scope", "2", "Int") + Unit("a.kq")) +
                                             Item("notes.txt", "Document", "", "../notes.txt") + Item("Help", "{9D8C2841-BA99-4019-95DF-E075C305D0E0}")));
    ASSERT_EQ(m_err, kNoErr);
    ASSERT_TRUE(library);
    EXPECT_EQ(Tree(library->Contents()), "Folder(a.kq) b.kq notes.txt Help");
    EXPECT_EQ(library->Version(), (LibVersion{2, 1, 3, 4}));
    EXPECT_EQ(library->Description(), "pumps");
    EXPECT_EQ(library->LocalName(), "Lib.jqlib");
    EXPECT_FALSE(library->IsLocked());
    EXPECT_TRUE(library->HasDefaultPassword());

    const LibraryItem* const unit = library->FindKQItem(Ident("Lib.jqlib:a.kq"));
    ASSERT_TRUE(unit);
    EXPECT_EQ(unit->GetScope(), LibraryItem::kPrivate) << "the unit must have the access scope of its folder";
    EXPECT_EQ(static_cast<const LibraryDocItem*>(unit)->GetIdentity().GetPath()->ToString(PathRef::kStringUnix), "/c/a.kq");
    EXPECT_EQ(Load("Lib.jqlib", "/c/Lib.jqlib"), library) << "the library was read twice";
}

// The names have equal lengths, and letters that the system's text lacks. If these became question marks, two items would have one name.
TEST_F(LibraryTest, TellsNamesOfAllScriptsApart)
{
    const std::string start = "\u041F\u0443\u0441\u043A.kq", stop = "\u0421\u0442\u043E\u043F.kq";
    const std::string reading = "\u0427\u0442\u0435\u043D\u0438\u0435", writing = "\u0417\u0430\u043F\u0438\u0441\u044C";
    JQLibrary* const library = LoadFile(File(Item(reading, "Folder", Unit(start)) + Item(writing, "Folder", Unit(stop)) +
                                             Item(reading + ".pdf", "Document", "", "../" + reading + ".pdf") +
                                             Item(writing + ".pdf", "Document", "", "../" + writing + ".pdf")));
    ASSERT_EQ(m_err, kNoErr);
    ASSERT_TRUE(library);
    EXPECT_EQ(Tree(library->Contents()), reading + "(" + start + ") " + writing + "(" + stop + ") " + reading + ".pdf " + writing + ".pdf");
    for (const std::string& name : {start, stop}) {
        const auto* const unit = static_cast<const LibraryDocItem*>(library->FindKQItem(Ident("Lib.jqlib:" + name)));
        ASSERT_TRUE(unit) << name;
        EXPECT_EQ(unit->GetIdentity().GetPath()->ToString(PathRef::kStringUnix), "/c/" + name);
    }
}

TEST_F(LibraryTest, KeepsFoldersFirst)
{
    JQLibrary* const library = LoadFile(File(""));
    ASSERT_TRUE(library);
    LibraryFolder& top = library->Contents();
    const auto folder = [&](const char* name) { return std::make_unique<LibraryFolder>(library, name, gNullJQGuid); };
    const auto entry = [&](const char* name) { return std::make_unique<LibraryNonFileItem>(library, name, IOServerItemID); };
    top.AddChild(folder("A"));
    top.AddChild(entry("b"));
    top.AddChild(folder("C"));
    top.AddChildInOrder(entry("d"), nullptr, false);
    top.AddChild(std::make_unique<PropertyFolder>(library, "P", gNullJQGuid));
    EXPECT_EQ(Tree(top), "A() C() d b P()");

    auto* const a = static_cast<LibraryFolder*>(top.Children()[0].get());
    auto* const c = static_cast<LibraryFolder*>(top.Children()[1].get());
    EXPECT_EQ(a->MoveItem(c, nullptr, true), kNoErr);
    EXPECT_EQ(c->MoveItem(a, nullptr, true), kArgErr) << "a folder was moved into its own subfolder";
    EXPECT_EQ(Tree(top), "A(C()) d b P()");

    EXPECT_EQ(a->SetScope(LibraryItem::kCommunity), kNoErr);
    c->AddChild(entry("e"));
    EXPECT_EQ(c->Children()[0]->GetScope(), LibraryItem::kCommunity);
    EXPECT_EQ(c->SetScope(LibraryItem::kPublic), kWrongStateErr);
    EXPECT_EQ(top.Children()[1]->SetScope(LibraryItem::kNoScope), kMissingValueErr);
    EXPECT_EQ(a->Delete(true), kNoErr);
    EXPECT_EQ(Tree(top), "d b P()");
}

// Items that are still listed stay the same objects. All others are removed, and so are the library's former properties.
TEST_F(LibraryTest, IsReadAgain)
{
    JQLibrary* const library = LoadFile(File(Property("FQ.Lib.Locked", "locked") + Property("FQ.Lib.Description", "old") + Unit("a.kq") + Unit("b.kq") +
                                             Item("P", "Property Folder", Item("old", "{55B66CBD-2EE0-4017-A920-B3C7C4DB3621}")) +
                                             Item("Friends", "Friends List", Item("Other.jqlib", "Friended Library", "", "../Other.jqlib"))));
    ASSERT_TRUE(library);
    EXPECT_TRUE(library->IsLocked());
    const LibraryItem* const kept = library->FindKQItem(Ident("Lib.jqlib:a.kq"));

    const std::string changed = File(Item("P", "Property Folder") + Item("F", "Folder", Unit("a.kq")) + Unit("c.kq"));
    for (int i = 0; i < 2; i++) {
        ASSERT_EQ(ReadAgain(library, changed), kNoErr);
        EXPECT_EQ(Tree(library->Contents()), "F(a.kq) P() c.kq");
        EXPECT_EQ(library->FindKQItem(Ident("Lib.jqlib:a.kq")), kept);
        EXPECT_FALSE(library->IsLocked());
        EXPECT_EQ(library->Description(), "");
        EXPECT_EQ(WatchRefs(library->GetRefs(), LibToFriendRef::kType).size(), 0u);
    }
}

// Properties of an item that the file no longer contains get the values that they have in a new library.
TEST_F(LibraryTest, ForgetsWhatItsItemsWere)
{
    const std::string isPrivate = Property("FQ.LibItem.Scope", "2", "Int");
    const std::string file = Item("notes.txt", "Document", "", "../notes.txt");
    JQLibrary* const library = LoadFile(File(Unit("a.kq", isPrivate) + Item("F", "Folder", isPrivate + Unit("b.kq")) + file +
                                             Item("D", "LibraryData", Property("FQ.LibData.Version", "2.0") + Property("FQ.LibData.ItemData", "old"))));
    ASSERT_TRUE(library) << m_err;
    for (int i = 0; i < 2; i++) {
        ASSERT_EQ(ReadAgain(library, File(Unit("a.kq") + Item("F", "Folder", Unit("b.kq")) + file + Item("D", "LibraryData"))), kNoErr);
        EXPECT_EQ(Tree(library->Contents()), "F(b.kq) a.kq notes.txt D");
        for (const char* name : {"Lib.jqlib:a.kq", "Lib.jqlib:b.kq"})
            EXPECT_EQ(library->FindKQItem(Ident(name))->GetScope(), LibraryItem::kPublic) << name;
        const auto& data = static_cast<const LibraryDataItem&>(*library->Contents().Children().back());
        EXPECT_EQ(data.Version(), LibVersion());
        EXPECT_EQ(data.GetItemData(), nullptr);
        EXPECT_EQ(WatchRefs(library->GetRefs(), LibToFileRef::kType).size(), 1u);
        EXPECT_TRUE(static_cast<const LibraryDocItem&>(*library->Contents().Children()[2]).GetLinkRef());
    }
}

// The library looks for its members first, unless a client has switched that off.
TEST_F(LibraryTest, LooksForItsMembersBeforeItIsRenamed)
{
    JQLibrary* const library = LoadFile(File(Unit("a.kq")));
    ASSERT_TRUE(library);
    const LinkRef* const member = static_cast<const LibraryDocItem*>(library->FindKQItem(Ident("Lib.jqlib:a.kq")))->GetLinkRef();
    for (const int32_t suppressed : {1, 0}) {
        gSuppressUpdateNamePreflight = suppressed;
        library->ClearFlags(kObjRenamed);
        EXPECT_EQ(library->FinishPartialLoad(m_load.Get()), !suppressed);
        EXPECT_EQ(member->HasFlags(kRefLoadTried), !suppressed);
    }
}

TEST_F(LibraryTest, KeepsWhatItWasIfItCannotBeReadAgain)
{
    JQLibrary* const library = LoadFile(File(Property("FQ.Lib.Locked", "locked") + Property("FQ.Lib.Description", "good") + Unit("a.kq")));
    ASSERT_TRUE(library) << m_err;
    EXPECT_NE(ReadAgain(library, File(Property("FQ.Lib.FriendGUID", "none") + Property("FQ.Lib.Description", "bad"))), kNoErr);
    EXPECT_NE(ReadAgain(library, File(Property("FQ.Lib.Description", "bad") + Item("Lib.jqlib", "Library", "", "../Lib.jqlib"))), kNoErr);
    EXPECT_TRUE(library->IsLocked());
    EXPECT_EQ(library->Description(), "good");
    EXPECT_TRUE(library->FindKQItem(Ident("Lib.jqlib:a.kq")));
}

TEST_F(LibraryTest, RefusesWhatCannotBe)
{
    struct RefusedCase { const char* name; std::string contents; MgErr err; };
    const RefusedCase cases[] = {
        {"itself", File(Item("Lib.jqlib", "Library", "", "../Lib.jqlib")), kCorruptErr},
        {"twice the same", File(Unit("a.kq") + Unit("a.kq")), kCorruptErr},
        {"two folders of one name", File(Item("F", "Folder") + Item("F", "Folder")), kCorruptErr},
        {"scope", File(Item("a.kq", "KQ", Property("FQ.LibItem.Scope", "5", "Int"), "../a.kq")), kCorruptErr},
        {"newer", File("", "10008001"), kNewerVersionErr},
        {"older", File("", "10007000"), kOlderLibraryErr},
        {"signed without a password", File("") + "<?sig 00112233445566778899AABBCCDDEEFF?>", kSignatureErr},
        {"password without signature", File(Property("FQ.Lib.Locked", "00112233445566778899AABBCCDDEEFF")), kSignatureErr},
        {"bad GUID", File(Property("FQ.Lib.FriendGUID", "{00112233-4455-6677-8899-AABBCCDDEEFF}")), 121},
        {"no document", "no document at all", kCorruptErr},
    };
    for (const RefusedCase& c : cases) {
        SCOPED_TRACE(c.name);
        m_load.Get()->failedFiles.Clear();
        EXPECT_EQ(LoadFile(c.contents), nullptr);
        EXPECT_EQ(m_err, c.err);
        EXPECT_EQ(LoadFile(File("")), nullptr);
        EXPECT_EQ(m_err, kCorruptErr) << "a file that failed was read again in the same load";
        EXPECT_EQ(LinkObjFindByName(Ident("Lib.jqlib"), JQLibrary::kType), nullptr);
    }
    EXPECT_EQ(Load("None.jqlib", "/c/None.jqlib"), nullptr);
    EXPECT_EQ(m_err, kNotFoundErr);
}

TEST_F(LibraryTest, ChecksSignatures)
{
    const std::string text = File(Property("FQ.Lib.Locked", "00112233445566778899AABBCCDDEEFF"));
    MD5Digest digest;
    uint8_t clear[16];
    ASSERT_EQ(ComputeLibraryFileDigest(text.data(), text.size(), &digest), kNoErr);
    UnscrambleDigestTo(&digest, clear);
    std::string signature = "<?sig ";
    for (const uint8_t byte : clear) {
        char digits[3];
        std::snprintf(digits, sizeof digits, "%02x", byte);
        signature += digits;
    }
    JQLibrary* const library = LoadFile(text + "\r\n" + signature + "?>\r\n");
    ASSERT_EQ(m_err, kNoErr);
    EXPECT_FALSE(library->HasDefaultPassword());
    EXPECT_TRUE(library->FileDigest() == digest);
    std::string changed = text;
    changed[changed.find("0011")] = '1';
    Put("/c/Other.jqlib", changed + signature + ">");
    EXPECT_EQ(Load("Other.jqlib", "/c/Other.jqlib"), nullptr);
    EXPECT_EQ(m_err, kSignatureErr);
}

TEST_F(LibraryTest, SurvivesDamagedFiles)
{
    const std::string good = File(Property("FQ.Lib.Version", "1.2") + Item("F", "Folder", Unit("a.kq")) + Unit("b.kq") +
                                  Item("D", "LibraryData", Property("FQ.LibData.Version", "1.0")));
    std::mt19937 random(7);
    for (int i = 0; i < 150; i++) {
        std::string bad = good;
        if (i % 2)
            bad.resize(random() % bad.size());
        else
            bad[random() % bad.size()] = char(random());
        m_load.Get()->failedFiles.Clear();
        const LibraryLoadOptions options{.bytes = bad.data(), .size = uint32_t(bad.size())};
        if (LinkObj* const library = LoadLibraryForRef(&m_err, Ident("Lib.jqlib", "/c/Lib.jqlib"), m_load.Get(), options))
            EXPECT_EQ(library->RemoveNoRecurse(), kNoErr);
        else
            EXPECT_NE(m_err, kNoErr);
        EXPECT_EQ(LinkObjFindByName(Ident("Lib.jqlib"), JQLibrary::kType), nullptr);
    }
}

// -- Nested libraries, and access to their members

class NestedLibraries : public LibraryTest {
protected:
    NestedLibraries()
    {
        Put("/c/Outer.jqlib", File(Item("Inner.jqlib", "Library", Property("FQ.LibItem.Scope", "2", "Int"), "../Inner.jqlib") + Unit("o.kq")));
        Put("/c/Inner.jqlib", File(Property("FQ.Lib.ContainingLib", "Outer.jqlib") + Property("FQ.Lib.ContainingLibPath", "../Outer.jqlib") +
                                   Property("FQ.Lib.FriendGUID", "00112233-4455-6677-8899-AABBCCDDEEFF") +
                                   Item("Friends", "Friends List", Item("Friend.jqlib", "Friended Library", "", "../Friend.jqlib")) + Unit("public.kq") +
                                   Unit("private.kq", Property("FQ.LibItem.Scope", "2", "Int")) +
                                   Unit("community.kq", Property("FQ.LibItem.Scope", "4", "Int"))));
        m_inner = Load("Outer.jqlib:Inner.jqlib", "/c/Inner.jqlib");
    }
    JQLibrary* m_inner;
};

TEST_F(NestedLibraries, ComeWithTheirContainer)
{
    ASSERT_TRUE(m_inner) << m_err;
    LinkObj* const outer = LinkObjFindByName(Ident("Outer.jqlib"), JQLibrary::kType);
    ASSERT_TRUE(outer);
    JQLibrary* container = nullptr;
    EXPECT_EQ(m_inner->CheckContainingLibrary(LinkObj::kNearestLibrary, &container, nullptr), LinkObj::kInLibrary);
    EXPECT_EQ(container, outer);
    EXPECT_EQ(Load("Inner.jqlib", "/c/Inner.jqlib"), nullptr);
    EXPECT_EQ(m_err, kNotFoundErr) << "a library that belongs to another one must not load by itself";
    EXPECT_FALSE(m_inner->IsBad());

    EXPECT_EQ(outer->UpdateName(Ident("New.jqlib", "/c/New.jqlib"), LinkObj::kRefsFollowFlagged), kNoErr);
    EXPECT_EQ(m_inner->Identity().GetDelimitedName(), "New.jqlib:Inner.jqlib");
    EXPECT_EQ(static_cast<JQLibrary*>(outer)->LocalName(), "New.jqlib");
    EXPECT_TRUE(m_inner->FindKQItem(Ident("New.jqlib:Inner.jqlib:private.kq")));
}

TEST_F(NestedLibraries, LetInWhoMay)
{
    ASSERT_TRUE(m_inner) << m_err;
    TestObj* const inside = TestObj::Make("Outer.jqlib:Inner.jqlib:x");
    TestObj* const beside = TestObj::Make("Outer.jqlib:x");
    TestObj* const outside = TestObj::Make("x");
    TestObj* const fromFriend = TestObj::Make("Friend.jqlib:x");
    struct AccessCase { const char* name; const LinkObj* caller; LibraryItem::Scope scope; int32_t result; };
    const AccessCase cases[] = {
        {"private from inside", inside, LibraryItem::kPrivate, kMayUse},
        {"private from beside", beside, LibraryItem::kPrivate, kDeniedPrivate},
        {"private without a caller", nullptr, LibraryItem::kPrivate, kDeniedPrivate},
        {"public from beside", beside, LibraryItem::kPublic, kMayUse},
        {"public from outside: the library is private", outside, LibraryItem::kPublic, kDeniedPrivate},
        {"community from inside", inside, LibraryItem::kCommunity, kMayUse},
        {"community for a stranger", beside, LibraryItem::kCommunity, kDeniedNoFriend},
        {"community for a friend without a GUID", fromFriend, LibraryItem::kCommunity, kDeniedNoFriend},
        {"protected, which only classes have", inside, LibraryItem::kProtected, kUnknownScope},
    };
    for (const AccessCase& c : cases)
        EXPECT_EQ(m_inner->CheckAccessScope(c.scope, c.caller), c.result) << c.name;
    EXPECT_TRUE(m_inner->NeedsFriendedToReachCommunityScope(*beside));
    EXPECT_FALSE(m_inner->NeedsFriendedToReachCommunityScope(*inside));
}

// -- Data items

TEST_F(LibraryTest, CarriesData)
{
    JQLibrary* const library = LoadFile(File(Item("Limits", "LibraryData", Property("FQ.LibData.Version", "2.1.0.7") + Property("FQ.LibData.ItemData", "text"))));
    ASSERT_TRUE(library) << m_err;
    LinkObj* const data = FindLibraryDataItemLinkObj(&m_err, Ident("Lib.jqlib:Limits", "/c/Lib.jqlib"), m_load.Get());
    ASSERT_TRUE(data);
    EXPECT_EQ(data->GetRealLinkObj(), library);
    const JqVariant* const value = GetJQLibraryInterface()->GetItemData(data);
    ASSERT_TRUE(value);
    MgErr err = kNoErr;
    EXPECT_EQ(TextOf(*value, &err), "text");
    EXPECT_EQ(library->GetScopeOfAccessControlledItem(*data), JQLibrary::kPublicItem);
    EXPECT_EQ(library->UpdateName(Ident("New.jqlib", "/c/New.jqlib"), LinkObj::kRefsFollowFlagged), kNoErr);
    EXPECT_EQ(data->Identity().GetDelimitedName(), "New.jqlib:Limits");
    EXPECT_EQ(FindLibraryDataItemLinkObj(&m_err, Ident("New.jqlib:None", "/c/New.jqlib"), m_load.Get()), nullptr);
}

}  // namespace
