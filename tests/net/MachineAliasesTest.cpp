/*
 * Tests the store of machine aliases, the choice of its file, and the provider that answers names
 * and addresses from it. PutFile writes an alias file below the test's root folder, then a store
 * or the provider reads it on creation, and later changes stay in memory. The provider is shared
 * and counted by references, so its fixture holds one reference and checks at the end that
 * provider and store are gone.
 */
#include "net/MachineAliases.h"
#include "context/ContextTesting.h"
#include "core/JQExcept.h"
#include "support/EngineThread.h"
#include "support/FailingMemory.h"
#include "support/MemResFile.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

PathRef PathOf(const char* text) { return PathRef(text, PathRef::kStringUnix); }

void PutFile(const std::string& path, const std::string& text)
{
    // Joined as text, because the / operator of std::filesystem would let an absolute path such as
    // /c/a.aliases replace the root folder.
    const std::filesystem::path host = RootFolder() + path;
    std::filesystem::create_directories(host.parent_path());
    // The stream is a temporary, so the file is closed and complete when this statement ends.
    std::ofstream(host) << text;
}

// An array of texts in the form in which callers of a provider have it.
struct Texts {
    LStrArrayHandle array = nullptr;
    ~Texts() { (void)LStrArrayResize(&array, 0); }

    std::vector<std::string> Items() const
    {
        std::vector<std::string> items;
        // A null array counts as empty, which is the state before a provider has filled it.
        for (int32_t i = 0; array && i < (*array)->count; i++) {
            LStrHandle item = (*array)->elements[i];
            items.emplace_back(LHStrBuf(item), LHStrBuf(item) + LHStrLen(item));
        }
        return items;
    }
    int32_t Count() const { return array ? (*array)->count : 0; }
};

class MachineAliases : public ContextTest {
protected:
    explicit MachineAliases(const std::string& settings = "") : ContextTest(settings) {}

    static std::string Find(MachineAliasStore& store, const char16_t* name)
    {
        // A failed look-up gives "none", so that a test can check success and address in one
        // comparison.
        LText address;
        return store.Lookup(name, &address.h) ? address.Str() : "none";
    }
    static std::vector<std::string> NamesIn(MachineAliasStore& store)
    {
        Texts names;
        EXPECT_EQ(store.GetNames(&names.array), kNoErr);
        return names.Items();
    }
    static MgErr Names(NameProvider* provider, Texts* names)
    {
        return provider->GetIOControlNames(0, PText("MachineAlias"), &names->array, nullptr, nullptr, 0, nullptr);
    }
    static MgErr Address(NameProvider* provider, const LText& name, Texts* address)
    {
        return provider->GetIOControlAttributes(0, PText("MachineAlias"), name.h, &address->array, nullptr, nullptr);
    }
};

// An alias is a section with a key of the same name. Shelf has only another key, so it is listed
// as a name but has no address.
constexpr char kTwoMachines[] = "[Rig]\nRig=10.0.0.7\n[Bench]\nBench=10.0.0.8\n[Shelf]\nother=10.0.0.9\n";

TEST_F(MachineAliases, LieBesideTheirFile)
{
    // Only the last extension of the file name is replaced, so a.b.c leads to a.b.aliases. The dot
    // in the folder app.d doesn't count, and a name without an extension gets one.
    const std::pair<const char*, const char*> cases[] = {
        {"/c/app/startup.rtexe", "/c/app/startup.aliases"},
        {"/c/app/a.b.c", "/c/app/a.b.aliases"},
        {"/c/app.d/plain", "/c/app.d/plain.aliases"},
    };
    for (const auto& [file, aliases] : cases) {
        PathRef path = PathOf(file);
        // Input and output are the same path here, so the function must not spoil its input before
        // it has finished with it.
        EXPECT_EQ(MakeAliasFilePath(&path, &path), kNoErr);
        EXPECT_EQ(path.ToString(PathRef::kStringUnix), aliases);
    }
    PathRef none, kept = PathOf("/c/kept");
    EXPECT_NE(MakeAliasFilePath(&none, &kept), kNoErr);
    // A failure leaves the output path as it was.
    EXPECT_EQ(kept.Name(), "kept");
}

TEST_F(MachineAliases, AreReadFromTheFile)
{
    PutFile("/c/a.aliases", kTwoMachines);
    const PathRef file = PathOf("/c/a.aliases");
    MachineAliasStore store(&file);
    EXPECT_THAT(NamesIn(store), ElementsAre("Bench", "Rig", "Shelf"));
    EXPECT_EQ(Find(store, u"Rig"), "10.0.0.7");
    // Names are found regardless of upper and lower case.
    EXPECT_EQ(Find(store, u"rig"), "10.0.0.7");
    EXPECT_EQ(Find(store, u"Shelf"), "none");
    EXPECT_EQ(Find(store, u""), "none");
    LText address;
    EXPECT_EQ(ResolveAlias(store, LText("BENCH").h, &address.h), 0);
    EXPECT_EQ(address.Str(), "10.0.0.8");
    EXPECT_EQ(ResolveAlias(store, LText("10.1.1.1").h, &address.h), 1);
    EXPECT_EQ(address.Str(), "10.1.1.1");
    EXPECT_THAT(m_lines.Take(), ElementsAre(DebugLine{0, "no Aliases = 3"}));
}

TEST_F(MachineAliases, ChangeInMemoryOnly)
{
    PutFile("/c/a.aliases", kTwoMachines);
    const PathRef file = PathOf("/c/a.aliases");
    const std::string longName(200, 'n');
    {
        MachineAliasStore store(&file);
        store.Set(u"Cell", u"10.0.0.1");
        store.Set(longName.c_str(), u"10.0.0.2");
        // An empty address removes the alias, so Rig is missing from the list below.
        store.Set(u"Rig", u"");
        // Without a section name nothing is stored, whether or not a key is given, as in the next
        // call.
        store.Set(u"", u"10.0.0.3");
        store.Set(u"", u"Bench", u"10.0.0.4");
        store.Set(u"Shelf", u"other", u"");
        // With three arguments, section and key are given separately. A key named like its section
        // is what the short form sets, so Shelf now has an address.
        store.Set(u"Shelf", u"Shelf", u"10.0.0.5");
        // A name that would break the form of the file, with a bracket and a line end, isn't taken
        // either.
        store.Set(u"a]\n[b", u"10.0.0.6");
        EXPECT_THAT(NamesIn(store), ElementsAre("Bench", "Cell", longName, "Shelf"));
        EXPECT_EQ(Find(store, u"Cell"), "10.0.0.1");
        EXPECT_EQ(Find(store, u"Shelf"), "10.0.0.5");
        LText value;
        EXPECT_EQ(store.Lookup(u"Shelf", u"other", &value.h), 0);
        // An empty key removes the whole section, and the value has no effect.
        store.Set(u"Shelf", u"", u"ignored");
        EXPECT_THAT(NamesIn(store), ElementsAre("Bench", "Cell", longName));
    }
    // A second store on the same file still sees Rig and no Cell, which proves that the first one
    // wrote nothing back.
    MachineAliasStore again(&file);
    EXPECT_THAT(NamesIn(again), ElementsAre("Bench", "Rig", "Shelf"));
}

TEST_F(MachineAliases, MayBeAbsentButNotUnreadable)
{
    const PathRef absent = PathOf("/c/no.aliases"), unnamed(PathRef::kAbsolute), broken = PathOf("/c/broken.aliases");
    // Neither a file that doesn't exist nor a path without a file name is an error: the store logs
    // a line, starts empty and can still be changed.
    MachineAliasStore none(&absent), nameless(&unnamed);
    EXPECT_THAT(NamesIn(none), IsEmpty());
    none.Set(u"Rig", u"10.0.0.7");
    EXPECT_EQ(Find(none, u"Rig"), "10.0.0.7");
    EXPECT_THAT(m_lines.Take(), ElementsAre(DebugLine{0, "File /c/no.aliases does not exist"},
                                            DebugLine{0, "Missing file name for aliases"}));
    PutFile("/c/broken.aliases", "\xFF\xFE[");
    // A file that exists but can't be parsed makes the constructor throw, so there is no
    // half-filled store.
    EXPECT_EQ(CodeOf([&] { MachineAliasStore store(&broken); }), kIOErr);
    EXPECT_EQ(m_lines.Take().at(0), (DebugLine{2, "Failed to load alias file /c/broken.aliases"}));
}

TEST_F(MachineAliases, ServeManyThreads)
{
    const PathRef absent = PathOf("/c/no.aliases");
    MachineAliasStore store(&absent);
    // Each thread has a name of its own, so it must find its entry whatever the other one does.
    // The list of names may or may not contain the other's entry, so its contents aren't checked
    // here.
    auto change = [&](const char16_t* name) {
        for (int i = 0; i < 300; i++) {
            store.Set(name, u"10.0.0.1");
            EXPECT_EQ(Find(store, name), "10.0.0.1");
            NamesIn(store);
            store.Set(name, u"");
        }
    };
    EngineThread other([&] { change(u"Rig"); });
    change(u"Bench");
    other.Join();
    // Each round ends by removing its name, so nothing may be left over.
    EXPECT_THAT(NamesIn(store), IsEmpty());
}

// -- Which file is used

std::string AliasFileOf(JQContext* context)
{
    PathRef path;
    EXPECT_EQ(GetAliasFilePath(context, &path), kNoErr);
    return path.ToString(PathRef::kStringUnix);
}

TEST_F(MachineAliases, OfABoundFileWinOverTheApplications)
{
    JQContext* plain = Open("plain", 0, GetConfigManager());
    JQContext* bound = Open("bound", kRemoteDebugContext, GetConfigManager());
    const PathRef file = PathOf("/c/bound/one.rtexe");
    EXPECT_EQ(AliasFileOf(bound), "/c/fq-rt/startup.aliases") << "a context without a bound file must use the default aliases";
    EXPECT_EQ(plain->SetBoundFile(&file, 7, 0), kNoErr);
    EXPECT_EQ(bound->SetBoundFile(&file, 7, 0), kNoErr);
    EXPECT_EQ(AliasFileOf(bound), "/c/fq-rt/startup.aliases") << "a bound file without aliases must lead to the default aliases";
    // The file's existence decides, not its contents: an empty one is enough to win.
    PutFile("/c/bound/one.aliases", "");
    EXPECT_EQ(AliasFileOf(bound), "/c/bound/one.aliases");
    // The plain context has the same bound file, yet keeps the default aliases. Only the one
    // opened with kRemoteDebugContext follows its bound file.
    EXPECT_EQ(AliasFileOf(plain), "/c/fq-rt/startup.aliases");
    EXPECT_EQ(AliasFileOf(nullptr), "/c/fq-rt/startup.aliases");
    for (JQContext* one : {plain, bound})
        CloseJQContextObj(&one);
}

class ConfiguredAliases : public MachineAliases {
protected:
    ConfiguredAliases() : MachineAliases("AliasFilePath=/c/set/our.aliases\n") {}
};

TEST_F(ConfiguredAliases, WinOverAllOthers)
{
    // The default file exists and the configured one is never written, so the setting wins even if
    // its file is absent.
    PutFile("/c/fq-rt/startup.aliases", "");
    JQContext* context = Open("one", 0, GetConfigManager());
    EXPECT_EQ(AliasFileOf(context), "/c/set/our.aliases");
    CloseJQContextObj(&context);
}

// -- The provider of names

class MachineAliasProvider : public MachineAliases {
protected:
    MachineAliasProvider() { PutFile("/c/fq-rt/startup.aliases", kTwoMachines); }
    ~MachineAliasProvider() override
    {
        // This reference has to go first, because provider and store live until the last one is
        // released.
        if (m_provider)
            m_provider->ReleaseRef();
        EXPECT_EQ(MachineAliasNameProvider::gDefaultMachineAliasNameProvider, nullptr);
        EXPECT_EQ(MachineAliasNameProvider::gDefaultAliases, nullptr);
    }
    NameProvider* Provider()
    {
        // GetDefaultMachineAliasNameProvider adds no reference for its caller, so one is taken
        // here, once. While it returns null, each call tries again.
        if (!m_provider && (m_provider = GetDefaultMachineAliasNameProvider(nullptr)))
            m_provider->AddRef();
        return m_provider;
    }

    Provided<IAppServerExec, IAppServerExec> m_server;
    NameProvider* m_provider = nullptr;
};

TEST_F(MachineAliasProvider, ListsNamesWhileThereIsAServer)
{
    Texts names;
    EXPECT_EQ(Names(Provider(), &names), kNoErr);
    EXPECT_THAT(names.Items(), ElementsAre("Bench", "Rig", "Shelf"));
    // The provider itself remains, but without a server it lists no names.
    Component<IAppServerExec>::Provide(nullptr);
    EXPECT_EQ(Names(Provider(), &names), kNotFoundErr);
}

TEST_F(MachineAliasProvider, AnswersAddresses)
{
    Texts address;
    EXPECT_EQ(Names(Provider(), &address), kNoErr);  // the next call has to replace these contents
    EXPECT_EQ(Address(Provider(), LText("rig"), &address), kNoErr);
    EXPECT_THAT(address.Items(), ElementsAre("10.0.0.7"));
    for (const char* unknown : {"Shelf", "nobody", ""}) {
        EXPECT_EQ(Address(Provider(), LText(unknown), &address), kArgErr);
        EXPECT_THAT(address.Items(), IsEmpty());
    }
}

// An application whose texts contain the name "Me" for this machine.
class NamedApp : public TestApp {
public:
    NamedApp()
    {
        // A string list begins with its count in two bytes, the high one first: 281 becomes 1 and
        // 25. The 280 zero bytes are empty strings, so "Me", after its length byte 2, is string
        // 281.
        std::string list = {281 >> 8, 281 & 0xFF};
        list.append(280, 0).append("\2Me");
        m_texts.Add(MakeQuadChar("STR#"), list, 33400);
    }
    int32_t GetJQRsrcFileRefNum() override { return m_texts.Refnum(); }

private:
    MemResFile m_texts;
};

TEST_F(MachineAliasProvider, KnowsThisMachineByItsName)
{
    Texts address;
    Provider();
    {
        NamedApp app;
        EXPECT_EQ(Address(m_provider, LText("ME"), &address), kNoErr);
        EXPECT_THAT(address.Items(), ElementsAre("localhost"));
        LText found;
        EXPECT_TRUE(FindMachineAddress(u"mE", &found.h));
        EXPECT_EQ(found.Str(), "localhost");
        EXPECT_FALSE(FindMachineAddress(u"You", &found.h));
        // An alias in the store wins over the machine's own name, so the answer changes from
        // localhost to 10.0.0.1.
        MachineAliasNameProvider::gDefaultAliases->Set(u"me", u"10.0.0.1");
        EXPECT_EQ(Address(m_provider, LText("Me"), &address), kNoErr);
        EXPECT_THAT(address.Items(), ElementsAre("10.0.0.1"));
    }
    // The NamedApp has ended with its block, so the fixture's own application takes its place
    // again.
    gMGApp = &m_app;
}

TEST_F(MachineAliasProvider, EndsWithItsLastReference)
{
    Provider();
    MachineAliasNameProvider::gDefaultAliases->Set(u"Cell", u"10.0.0.1");
    Texts address;
    EXPECT_EQ(Address(GetDefaultMachineAliasNameProvider(nullptr), LText("Cell"), &address), kNoErr);
    // Clears the member before the release, so that the next Provider call fetches a new provider
    // and the destructor doesn't release the old one again.
    std::exchange(m_provider, nullptr)->ReleaseRef();
    EXPECT_EQ(Address(Provider(), LText("Cell"), &address), kArgErr) << "a new provider must read the file again";
}

TEST_F(MachineAliasProvider, IsThereOnceTheFileIsMended)
{
    PutFile("/c/fq-rt/startup.aliases", "\xFF\xFE[");
    EXPECT_EQ(Provider(), nullptr);
    EXPECT_EQ(m_lines.Take().at(0), (DebugLine{2, "Failed to load alias file /c/fq-rt/startup.aliases"}));
    // The failure isn't remembered: no provider was kept, so the next call reads the file again.
    PutFile("/c/fq-rt/startup.aliases", "");
    EXPECT_NE(Provider(), nullptr);
}

TEST_F(MachineAliasProvider, SurvivesAShortageOfMemory)
{
    // Created before memory runs short, so that only the two queries below meet failing
    // allocations.
    Provider();
    const LText rig("Rig");
    ForEachFailingAllocation([&] {
        Texts names, address;
        const MgErr err = Names(m_provider, &names);
        // A shortage while listing names is reported as kNotFoundErr with an empty array, while
        // the look-up of an address reports kMemErr. A partly filled list is never accepted.
        EXPECT_TRUE(err ? err == kNotFoundErr && !names.Count() : names.Count() == 3);
        const MgErr addressErr = Address(m_provider, rig, &address);
        EXPECT_TRUE(addressErr ? addressErr == kMemErr : address.Count() == 1);
        return !err && !addressErr;
    });
}

}  // namespace
