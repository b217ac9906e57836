// An application context: one instance of the engine's application, with the units, libraries and classes that
// were loaded into it, its settings and the way its units run. Every context hangs under a component node, and
// through it belongs to one target.
//
// Contexts are counted. Any thread may open one, hold it and release it; it closes, and ends, on the main loop
// only. Who keeps a context without holding it asks IsValidContext before each use.
#pragma once
#include "components/Forward.h"
#include "config/CfgTokens.h"
#include "config/ConfigTypes.h"
#include "context/ContextNotify.h"
#include "context/TargetExecBehavior.h"
#include "core/Flags.h"
#include "core/JQGuid.h"
#include "core/lists/CookieJar.h"
#include "core/memory/CountedPtr.h"
#include "files/paths/PathRef.h"
#include "platform/OutsideApi.h"
#include "text/strings/CPStr.h"
#include "text/strings/LString.h"
#include <atomic>
#include <memory>
#include <vector>

class CntxtObserver;
class CompNode;
class ConfigManager;
class ContextConfig;
class DebugStream;
class DirChain;
class JQContextBinding;
class JQContextInDarkHelper;
class JQContextProfilingStatHelper;
class JQContextRemoteDebugAppHelper;
class TagDataTable;
class ThisApp;

enum JQContextFlags : uint32_t {
    kPlainContext = 0,
    kPrivateContext = 0x1,
    kPrivateButAllowSaveChanges = 0x2,            // only with kPrivateContext
    kApplyChanges_ReaderContext = 0x4,
    kApplyChanges_NoParticipation = 0x8,          // wins over the reader
    kRemoteDebugContext = 0x10,
    kCloseWhenNothingRuns = 0x20,
    kCloseWhenLastUnitLeaves = 0x40,
    kMarkWhenClosing = 0x80,                      // no application reference is handed out once it closes by itself
    kDoNotPatchDSLinks = 0x100,
    kAtomicContext = 0x2000,
    kUserPriorityContext = 0x8000,                // only with kPrivateContext; wins over kAtomicContext
    kContextLoadsNoRefees = 0x10000,              // what its link objects refer to
    kContextIgnoresLinkErrors = 0x80000,
    kRemoteDebugContextToo = 0x200000,
};
FLAGS(JQContextFlags)

enum JQContextState : uint32_t {
    kContextOpen = 0,
    kContextCloseBegun = 1,      // its units and libraries have been closed
    kContextMarked = 2,          // will be destroyed: no further application references
    kContextLoadsNoMembers = 8,  // its libraries come without their members
    kContextState220 = 0x20,     // whoever opens it may set this for clients, who read it as property 220
};
FLAGS(JQContextState)

enum ContextMark : int32_t { kMarkClosing = 0, kMarkNoMoreAppRefs = 1, kMarkBoth = 2 };
class JQContext {
public:
    // Only CompNode::OpenJQContextObj makes contexts. kNoContextNameErr: no name or no binding; kMemErr: no application object.
    JQContext(CompNode* node, ConstPStr name, std::unique_ptr<JQContextBinding> binding, JQContextFlags flags,
              JQContextState state, OrNull<ConfigManager*> cfgManager);
    ~JQContext();
    JQContext(const JQContext&) = delete;
    JQContext& operator=(const JQContext&) = delete;

    void Init(int32_t execSelector, int32_t unused);  // throws JQExcept

    // True from the end of its construction until its destruction. Any pointer may be asked about.
    static bool IsValidContext(OrNull<const void*> context);  // of any address

    // -- References (all give the new count of their kind)
    uint32_t AddRef();
    // The last one closes the context: at once on the main thread, else posted to it. Gives what remains, or the
    // result of the close.
    int32_t ReleaseRef();
    void ReleaseRefLater();           // as ReleaseRef, but if it is the last the main loop closes the context
    // Held while a method of the application server runs on the context; a marked context gives no further ones.
    uint32_t AddAppServerIncDecMethodRefCount();
    uint32_t ReleaseAppServerIncDecMethodRefCount();
    uint32_t MethodRefCnt() const { return m_methodReferences; }
    uint32_t GetAppRefCount() const;  // application references that the server has handed out
    uint32_t TotalRefCnt() const;
    void Purge();                     // closes it soon if nobody holds it
    // Ends the contexts whose close has finished; the linker calls it at the end of each close operation.
    static void DoPostedCloses();  // behind the main loop, which does them else
    static MgErr ProcessCtxtUninitQueue();
    uint32_t ResetRefCountsForShutdown();
    void Mark(ContextMark mode);
    JQContextState StateFlags() const { return JQContextState(m_stateFlags.load()); }

    // -- Identity
    ConstPStr Name() const { return m_name; }  // a 0 follows it
    void SetGUID(OrNull<const JQGuidType*> guid);
    JQContextFlags Flags() const { return JQContextFlags(m_flags.load()); }
    void SetFlag(JQContextFlags flag, bool on) { on ? m_flags |= flag : m_flags &= ~flag; }  // of those that say when it closes
    bool IsPrivate() const { return m_flags & kPrivateContext; }
    bool DoNotPatchDSLinks() const { return m_flags & kDoNotPatchDSLinks; }
    uint32_t GetAtomicID() const { return m_atomicID; }  // 0: of no atomic group
    CompNode* Node() const { return m_node; }
    JQContext* FindSibling(ConstPStr name) const;        // under the same node
    JQContext* Maker() const;                            // whose it is if it has no settings of its own: the main one, unless it was told
    void SetMaker(JQContext& maker) { m_maker = maker.Cookie(); }
    ThisApp* GetThisApp() const { return m_app.get(); }  // null without the server of references
    uint32_t GetImportedHandle() const;                  // the application's own refnum; 0: none

    // -- Target
    JQTarget* GetJQTarget() const;
    const DirChain* TargetLibChain() const;              // null: the engine's own folders
    JQContextBinding* GetBinding() const { return m_binding; }
    MgErr GoOnline(int32_t unused, int32_t unused2);
    bool IsOnline() const;

    // -- Settings. kConfigNotSetErr without a configuration manager.
    ConfigManager* Settings() const { return m_cfgManager; }  // null: it has none of its own
    ContextConfig& Config() const { return *m_config; }
    MgErr CfgGetDefault(SettingType type, const char* name, void* value) const;
    [[nodiscard]] MgErr CfgWrite(SettingType type, const char* name, const void* value, bool inMemoryOnly);
    [[nodiscard]] MgErr GetPrefFilePath(Path* path) const;
    [[nodiscard]] MgErr GetHostPrefsSection(LStrHandle* section) const;
    // Access patterns by the number of their setting; the defaults where there is no such token.
    void ReadAccess(SettingNumber settingNumber, CPStrHandle* patterns, OrNull<CPStrHandle> defaults, ConstPStr closedRule) const;  // closedRule: kOnlyThisMachine or kNoUnits (ConfigManager.h)
    LStrHandle GetConfigLStrOrDefault() const;           // the service name under which clients find it
    void SetServiceName(OrNull<LStrHandle> nameGivenAway);  // takes it over; empty: the default name again
    MgErr SetDefaultServiceName(ConstPStr contextName);  // kArgErr: no name
    struct ServiceRegistration {
        bool registered;
        uint16_t port;
    };
    ServiceRegistration& Registration() { return m_registration; }

    // -- The file of the built application whose units it runs. The refnum stays the caller's.
    // magicFlags come from the trailer of the built application's file. They are only kept.
    MgErr SetBoundFile(OrNull<ConstPath> path, int32_t resFileOrNone, uint32_t magicFlags);  // kArgErr: only one of both; then none
    MgErr CopyBoundFile(const JQContext& other);
    [[nodiscard]] MgErr GetBoundFilePath(Path* path) const;  // without one, *path is destroyed
    int32_t GetBoundFile() const { return m_boundFile; }

    // -- Units. The linker keeps them chained; a context knows both ends. Main thread.
    Gexon* FirstKQ() const { return m_firstKQ; }
    Gexon* LastKQ() const { return m_lastKQ; }
    void SetKQEnds(OrNull<Gexon*> first, OrNull<Gexon*> last) { m_firstKQ = first; m_lastKQ = last; }
    bool NoKQsLoaded() const;
    bool OnTestSet(Gexon* unit) const;
    MgErr CleanUpUnits(Bool32 quitting);
    bool MayOpenKQ() const { return true; }
    bool HasPartialLoadWord() const { return m_partialLoads > 0; }  // a library is being loaded in part

    // -- Running. Without an execution behaviour kWrongStateErr for a run, kNoExecBehaviorErr for the others.
    TargetExecBehavior* ExecBehavior() const { return m_execBehavior; }
    // Throws what the new one's Initialize fails with, except kInProgressErr, which it answers.
    MgErr SetTargetExecBehavior(OrNull<TargetExecBehavior*> behavior, int32_t unused);
    void* RTProtoServer() const;
    RTProtocol* GetRTProtocol() const;
    bool IsRemoteRTExecEngine() const;  // as its host says
    bool IsRemoteExecution() const;  // true without a behaviour
    MgErr DoRunCommand(Gexon* unit, Bool32 retrySuspended, Bool32 flushAutoSaves);
    MgErr DoResetCommand(Gexon* unit, uint8_t unused);
    MgErr DoPauseCommand(Gexon* unit);
    MgErr ResetKQ(DataSpace* ds, Bool32 wait);
    void Reset(DataSpace* ds, Bool32 wait);
    void CheckKQStates();            // resets what still runs after the behaviour changed

    // -- Helpers and observers
    JQContextRemoteDebugAppHelper* RemoteDebug() const { return m_remoteDebug.get(); }
    JQContextInDarkHelper* InDark() const { return m_inDark.get(); }  // null once it closes
    std::vector<CntxtObserver*>& Observers() { return m_observers; }
    TagDataTable*& TagData() { return m_tagData; }       // made by who first needs it; ends with the context

    // Context cookies, for those who can't hold a pointer.
    static MgErr InitContextJar();
    static MgErr DisposeContextJar();
    uint32_t Cookie();                                   // made on the first call; 0: no memory
    static JQContext* FromCookie(uint32_t cookie);       // null: none

    static JQContextFlags SanitizeFlags(JQContextFlags flags, bool warn);

private:
    friend class CompNode;
    friend void CntxtNotifyObservers(JQContext* context, CntxtNotificationKind kind, OrNull<void*> who, uint32_t unused);

    void DisposeCookie();
    void Publish(CompNode* node);                  // from now on others find it
    void Abandon();                  // with the maker's reference
    void CloseIfIdle(CntxtNotificationKind notification);
    int32_t CloseNow();
    [[nodiscard]] MgErr PostClose(bool force);
    void LoadConfigEntries();
    MgErr UnInit();
    MgErr DelayContextUnInit();
    static MgErr CloseLinkObjs(JQContext* context);
    static MgErr ProcessUninitQueue(JQContext* context);
    static void PostedCloseJQContext(JQContext* context, bool force);  // which may have gone, as in the others that are posted
    bool WaitsForItsUnits();
    static bool HasRunningUnits(const JQContext* context);
    static void PostedCheckKQStates(JQContext* context);
    static uint32_t AssignAtomicID(JQContextFlags flags);

    struct AppDeletor { void operator()(ThisApp*) const; };

    CompNode* m_node = nullptr;
    std::unique_ptr<ThisApp, AppDeletor> m_app;
    uint8_t m_name[257] = {};
    JQContextBinding* m_binding = nullptr;
    ConfigManager* m_cfgManager = nullptr;
    std::atomic<uint32_t> m_flags;
    uint32_t m_atomicID = 0;
    std::atomic<uint32_t> m_stateFlags;
    std::atomic<uint32_t> m_references = 0;
    std::atomic<uint32_t> m_methodReferences = 0;
    CountedPtr<TargetExecBehavior> m_execBehavior;
    std::unique_ptr<ContextConfig> m_config;
    ServiceRegistration m_registration = {};
    std::vector<CntxtObserver*> m_observers;
    JQGuidType m_guid = gNullJQGuid;
    PathRef m_boundPath;
    int32_t m_boundFile = 0;
    uint32_t m_boundMagicFlags = 0;
    int32_t m_partialLoads = 0;
    Gexon* m_firstKQ = nullptr;
    Gexon* m_lastKQ = nullptr;
    TagDataTable* m_tagData = nullptr;
    bool m_closing = false;          // changed with the lists' lock: nobody finds it by name any more
    std::atomic<bool> m_autoClosePosted = false;
    std::atomic<uint32_t> m_cookie = 0;
    uint32_t m_maker = 0;            // his cookie: he may end before
    std::unique_ptr<JQContextProfilingStatHelper> m_profilingStats;
    std::unique_ptr<JQContextRemoteDebugAppHelper> m_remoteDebug;
    std::unique_ptr<JQContextInDarkHelper> m_inDark;
};

inline constinit JQContext* gMyComputerJQContext = nullptr;   // the main context; also stands for an unknown one
inline constinit JQContext* gNoKQsInThisContext = nullptr;
inline constinit JQContext* gEditorJQContext = nullptr;       // private ones, for the editor's side
inline constinit JQContext* gAutoLaunchKQsJQContext = nullptr; // and for units that start by themselves
inline constinit int32_t gNitPickCntxtRefs = 0;                // not 0: each change of a count is reported

extern "C" {
// Of null, an empty name and no folders.
const char* JQContextGetName(OrNull<const JQContext*> context);
const DirChain* JQContextGetTargetLibChain(OrNull<const JQContext*> context);
// *path stays as it is without a bound file.
OUTSIDE_API MgErr JQContextGetBoundFileAndPath(const JQContext* context, int32_t* resourceFile, Path* path);
}

void JQContextGetDbgName(OrNull<const JQContext*> context, PStr out);  // for messages

// [JQContext "name" (0x...)]; null has an empty name.
DebugStream& DebugStreamPutJQContext(DebugStream& stream, OrNull<const JQContext*> context);
inline DebugStream& operator<<(DebugStream& stream, OrNull<const JQContext*> context) { return DebugStreamPutJQContext(stream, context); }

// Whether any unit of any context runs decides whether the system counts as active.
void CheckSetSystemIdle();
