/*
 * Checks how a context gets its settings and what follows from them: the announced service name,
 * the remote debug protocol, free names, access through application references and the bound file.
 * The fixture's settings text reaches a context only when the test passes GetConfigManager() to
 * Open; otherwise the context takes the defaults. Small fakes stand in for the server, the remote
 * panel and the application server, and a Provided object installs them for one test. Contexts
 * must be closed before a test ends, because the base fixture checks that none is left.
 */
#include "ContextTesting.h"
#include "context/ContextHelpers.h"
#include "context/JQContext.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Turns a list of Pascal strings into std::string objects. The first byte of an item is its
// length, so the bytes 3, 'R', 'i', 'g' give "Rig". A null list gives an empty vector.
std::vector<std::string> ItemsOf(CPStrHandle list)
{
    std::vector<std::string> items;
    for (int32_t i = 0; list && i < (*list)->count; i++) {
        ConstPStr item = CPStrIndex(list, i);
        items.emplace_back(item + 1, item + 1 + item[0]);
    }
    return items;
}

class ContextSettings : public ContextTest {
protected:
    ContextSettings()
        : ContextTest("server.tcp.enabled=True\nserver.tcp.port=4000\nserver.kq.callsEnabled=False\n"
                      "server.tcp.access=\"+10.0.*;-*\"\nserver.tcp.serviceName=\"Rig\"\nDebugServerEnabled=False\n")
    {
        // The base constructor has already set up the settings, the system and the node. The
        // defaults are freed in this class's destructor, which runs before the base takes those
        // down.
        gContextConfigDefaults.InitDefaults();
    }
    ~ContextSettings() override { gContextConfigDefaults.FreeAll(); }
};

TEST_F(ContextSettings, ComeFromTheFileOrTheDefaults)
{
    // The file says DebugServerEnabled=False, but the flag kRemoteDebugContextToo outweighs it, as
    // the last check on this context shows.
    JQContext* configured = Open("a", kRemoteDebugContextToo, GetConfigManager());
    const ContextConfig& config = configured->Config();
    EXPECT_TRUE(config.tcpEnabled);
    EXPECT_EQ(config.tcpPort, 4000);
    EXPECT_FALSE(config.kqCallsEnabled);
    EXPECT_TRUE(config.kqPropertiesEnabled);
    // The access string is split at the semicolon, and the order of its patterns is kept.
    EXPECT_THAT(ItemsOf(config.tcp.patterns), ElementsAre("+10.0.*", "-*"));
    EXPECT_THAT(ItemsOf(config.kq.patterns), ElementsAre("+*"));
    EXPECT_TRUE(config.debugServerEnabled) << "a context for remote debugging must always have its debug server";

    JQContext* plain = Open("b");
    EXPECT_FALSE(plain->Config().tcpEnabled);
    EXPECT_EQ(plain->Config().tcpPort, 0);
    EXPECT_TRUE(plain->Config().kqCallsEnabled);
    EXPECT_FALSE(plain->Config().debugServerEnabled);
    EXPECT_THAT(ItemsOf(plain->Config().tcp.patterns), testing::Contains("+127.0.0.1")) << "the context must accept its own machine even before the network starts";
    EXPECT_EQ(plain->CfgGetDefault(kCfgBool, "x", nullptr), kConfigNotSetErr);
    CloseJQContextObj(&plain);
    CloseJQContextObj(&configured);
}

class Locator : public IServer {
public:
    MgErr UpdatePortWithServiceLocator(int32_t announce, uint16_t port, LStrHandle name) override
    {
        // Writes sign, port and name as one string, so announcing "Rig" on port 80 is logged as
        // "+80Rig" and a withdrawal with port 0 as "-0Rig".
        m_log.push_back((announce ? "+" : "-") + std::to_string(port) + std::string(LHStrBuf(name), LHStrBuf(name) + LHStrLen(name)));
        return kNoErr;
    }
    std::vector<std::string> m_log;
};

TEST_F(ContextSettings, AnnounceTheNameUnderWhichClientsFindTheContext)
{
    Provided<IServer, Locator> locator;
    JQContext* context = Open("Cell");
    auto rename = [&](const char* name) {
        LText text(name);
        // The context takes over the handle. The exchange leaves text.h null, so the LText no
        // longer refers to it.
        context->SetServiceName(std::exchange(text.h, nullptr));
    };
    context->Registration() = {true, 80};
    // An empty name stands for the default "Cell/KQ Server". Setting either of the two changes
    // nothing while the default is in force, so nothing is logged.
    rename("");
    rename("Cell/KQ Server");
    EXPECT_THAT(locator.m_log, IsEmpty());
    rename("Rig");
    rename("Rig");
    rename("");
    // A real change withdraws the old name with port 0 and then announces the new one with port
    // 80. The second "Rig" adds no entry.
    EXPECT_THAT(locator.m_log, ElementsAre("-0Cell/KQ Server", "+80Rig", "-0Rig", "+80Cell/KQ Server"));
    CloseJQContextObj(&context);
}

class DebugProtocol : public IRemotePanel {
public:
    // The fake returns its own address as an opaque token and doesn't look inside it. m_alive
    // rises here and falls on disposal, so it shows how many protocols are still open.
    RDProtocolGlobals* CreateRDProtocolGlobals() override { return m_alive++, reinterpret_cast<RDProtocolGlobals*>(this); }
    int32_t InitRDProtocolGlobals(RDProtocolGlobals*, JQContext*, int32_t) override { return m_result; }
    void DisposeRDProtocolGlobals(RDProtocolGlobals*) override { m_alive--; }
    int32_t m_result = 0;
    int m_alive = 0;
};

TEST_F(ContextSettings, RemoteDebuggingStartsOnce)
{
    Provided<IRemotePanel, DebugProtocol> protocol;
    JQContext* plain = Open("a");
    // A context opened without a remote debug flag refuses with 58.
    EXPECT_EQ(plain->RemoteDebug()->StartRemoteDebugProtocol(), 58);
    JQContext* context = Open("b", kRemoteDebugContext);
    protocol.m_result = 77;
    EXPECT_EQ(context->RemoteDebug()->StartRemoteDebugProtocol(), 77);
    // The globals had been created before the initialization failed with 77, so the failed start
    // must dispose of them again.
    EXPECT_EQ(protocol.m_alive, 0);
    EXPECT_FALSE(context->Config().debugServerEnabled);
    protocol.m_result = 0;
    for (int i = 0; i < 2; i++)
        InitRemoteDebugProtocolProc(context);
    // The second start finds the protocol running and creates no further globals.
    EXPECT_EQ(protocol.m_alive, 1);
    JQContext* const gone = context;
    CloseJQContextObj(&context);
    // The procedure may run after its context has closed. It must notice that the pointer is no
    // longer a valid context and do nothing.
    InitRemoteDebugProtocolProc(gone);
    EXPECT_EQ(protocol.m_alive, 0);
    CloseJQContextObj(&plain);
}

// -- Plain functions

TEST_F(ContextSettings, UntitledNamesAreFree)
{
    PText name;
    // Without a base name "AppInstance" is used. The numbers run on from call to call whatever the
    // base is: 2 here, then 3 is taken and gives 4, then 5.
    NewUntitledJQContextName(name, nullptr);
    EXPECT_EQ(name.Str(), "AppInstance Untitled  2");
    JQContext* taken = Open("Rig Untitled  3");
    NewUntitledJQContextName(name, PText("Rig"));
    EXPECT_EQ(name.Str(), "Rig Untitled  4");
    // A base of 255 characters already fills a Pascal string, so it is cut until the suffix fits.
    NewUntitledJQContextName(name, PText(std::string(255, 'x')));
    EXPECT_TRUE(name.Str().ends_with("x Untitled  5")) << name.Str();
    CloseJQContextObj(&taken);
}

class Server : public IAppServerExec {
public:
    ThisApp* CreateThisApp(JQContext& context) override { return m_fails ? nullptr : reinterpret_cast<ThisApp*>(&context); }
    uint32_t GetSelfRef(ThisApp*) override { return 5; }
    int32_t NAppRefs(ThisApp*) override { return m_references; }
    // Reference 5 is the one that leads to the context; the tests use 6 as an unknown reference.
    JQContext* GetContextFromAppRef(uint32_t ref) override { return ref == 5 ? m_context : nullptr; }
    JQContext* m_context = nullptr;
    bool m_fails = false;
    int32_t m_references = 0;
};

TEST_F(ContextSettings, AreReachedThroughApplicationReferences)
{
    Provided<IAppServerExec, Server> server;
    server.m_context = Open("Cell", 0, GetConfigManager());
    int32_t port = 0;
    EXPECT_EQ(TargetAppGetConfigSettings(5, kCfgI32, PText("server.tcp.port"), &port), kNoErr);
    EXPECT_EQ(port, 4000);
    port = 4001;
    EXPECT_EQ(TargetAppSetConfigSettings(5, kCfgI32, PText("server.tcp.port"), &port, 0), kNoErr);
    // The new value must reach the preferences, not just the context.
    EXPECT_THAT(GetPrefs(), testing::HasSubstr("server.tcp.port=4001"));
    EXPECT_EQ(TargetAppSetConfigSettings(6, kCfgI32, PText(""), &port, 0), kArgErr);

    LText text;
    EXPECT_EQ(TargetURL(5, &text.h), kNoErr);
    EXPECT_EQ(text.Str(), "localhost");
    EXPECT_EQ(TargetClassName(5, &text.h), kNoErr);
    EXPECT_EQ(text.Str(), "RT");
    // The missing result pointer is reported before the unknown reference: the same call with a
    // valid pointer gives kNoContextErr.
    EXPECT_EQ(TargetURL(6, nullptr), kArgErr);
    EXPECT_EQ(TargetURL(6, &text.h), kNoContextErr);
    EXPECT_EQ(TargetClassName(6, &text.h), 1055);

    // The context also stays while clients hold references to it.
    server.m_references = 1;
    server.m_context->ReleaseRef();
    EXPECT_TRUE(Exists("Cell"));
    server.m_references = 0;
    // Once the server counts no more references, Purge makes the context look again. The close
    // itself is done by the posted procedure.
    server.m_context->Purge();
    m_main.RunPosted();
    EXPECT_FALSE(Exists("Cell"));

    server.m_fails = true;
    MgErr err = 0;
    // Without its application object the context can't be opened, and the caller gets null and
    // kMemErr.
    EXPECT_EQ(OpenJQContextUnder(nullptr, PText("Cell"), kPlainContext, kContextOpen, false, nullptr, 1, &err), nullptr);
    EXPECT_EQ(err, kMemErr);
}

TEST_F(ContextSettings, TheBoundFileIsWholeOrNone)
{
    JQContext* context = Open("Cell");
    JQContext* copy = Open("Copy");
    PathRef file("/c/app.exe", PathRef::kStringUnix);
    // A path without a file reference number is refused and nothing is stored. The -1 below shows
    // that the getter really writes the 0.
    EXPECT_EQ(context->SetBoundFile(&file, 0, 0), kArgErr);
    Path path = nullptr;
    int32_t refnum = -1;
    EXPECT_EQ(JQContextGetBoundFileAndPath(context, &refnum, &path), kNoErr);
    EXPECT_EQ(refnum, 0);
    EXPECT_EQ(path, nullptr);
    EXPECT_EQ(context->SetBoundFile(&file, 7, 1), kNoErr);
    EXPECT_EQ(copy->CopyBoundFile(*context), kNoErr);
    EXPECT_EQ(JQContextGetBoundFileAndPath(copy, &refnum, &path), kNoErr);
    EXPECT_EQ(refnum, 7);
    EXPECT_TRUE(FPathEqual(path, &file));
    // A null path together with 0 is accepted and clears the binding.
    EXPECT_EQ(context->SetBoundFile(nullptr, 0, 0), kNoErr);
    EXPECT_EQ(context->GetBoundFilePath(&path), kNoErr);
    EXPECT_EQ(path, nullptr);
    for (JQContext* one : {context, copy})
        CloseJQContextObj(&one);
}

}  // namespace
