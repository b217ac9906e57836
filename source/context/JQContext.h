// An application context: one instance of the engine's application, with the units, libraries and classes loaded
// into it, its settings and the way its units run. Each context belongs to a component node, and through it to one
// target.
//
// Contexts are reference-counted. Any thread may open a context, add a reference and release it; but a context is
// only closed and deleted on the main loop. Code that keeps a pointer without a reference must call IsValidContext
// before each use.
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
    kApplyChanges_NoParticipation = 0x8,          // overrides kApplyChanges_ReaderContext
    kRemoteDebugContext = 0x10,
    kCloseWhenNothingRuns = 0x20,
    kCloseWhenLastUnitLeaves = 0x40,
    kMarkWhenClosing = 0x80,                      // hands out no application references once it closes by itself
    kDoNotPatchDSLinks = 0x100,
    kAtomicContext = 0x2000,
    kUserPriorityContext = 0x8000,                // only with kPrivateContext; overrides kAtomicContext
    kContextLoadsNoRefees = 0x10000,              // doesn't load what its link objects refer to
    kContextIgnoresLinkErrors = 0x80000,
    kRemoteDebugContextToo = 0x200000,
};
FLAGS(JQContextFlags)

enum JQContextState : uint32_t {
    kContextOpen = 0,
    kContextCloseBegun = 1,      // its units and libraries have been closed
    kContextMarked = 2,          // will be deleted, and hands out no more application references
    kContextLoadsNoMembers = 8,  // its libraries are loaded without their members
    kContextState220 = 0x20,     // set by whoever opens the context; clients read it as property 220
};
FLAGS(JQContextState)

enum ContextMark : int32_t { kMarkClosing = 0, kMarkNoMoreAppRefs = 1, kMarkBoth = 2 };
class JQContext {
public:
    // Called by CompNode::OpenJQContextObj only. Throws kNoContextNameErr without a name or binding, and kMemErr
    // without an application object.
    JQContext(CompNode* node, ConstPStr name, std::unique_ptr<JQContextBinding> binding, JQContextFlags flags,
              JQContextState state, OrNull<ConfigManager*> cfgManager);
    ~JQContext();
    JQContext(const JQContext&) = delete;
    JQContext& operator=(const JQContext&) = delete;

    void Init(int32_t execSelector, int32_t unused);  // throws JQExcept

    // True from the end of the context's construction until its destruction. Accepts any address.
    static bool IsValidContext(OrNull<const void*> context);

    // -- References. The functions return the new count of their kind of references.
    uint32_t AddRef();
    // Releasing the last reference closes the context: at once on the main thread, else by a call posted to it.
    // Returns the remaining count, or the result of closing.
    int32_t ReleaseRef();
    void ReleaseRefLater();           // like ReleaseRef, but always leaves closing to the main loop
    // References held while a method of the application server runs on the context. A marked context gives out no
    // new ones.
    uint32_t AddAppServerIncDecMethodRefCount();
    uint32_t ReleaseAppServerIncDecMethodRefCount();
    uint32_t MethodRefCnt() const { return m_methodReferences; }
    uint32_t GetAppRefCount() const;  // number of application references that the server has handed out
    uint32_t TotalRefCnt() const;
    void Purge();                     // closes the context soon if it has no references
    // Runs the closes that are posted to the main loop at once. Call when the main loop has ended.
    static void DoPostedCloses();
    // Deletes the contexts that have finished closing; the linker calls it after each close operation.
    static MgErr ProcessCtxtUninitQueue();
    uint32_t ResetRefCountsForShutdown();
    void Mark(ContextMark mode);
    JQContextState StateFlags() const { return JQContextState(m_stateFlags.load()); }

    // -- Identity
    ConstPStr Name() const { return m_name; }  // a zero byte follows the name
    void SetGUID(OrNull<const JQGuidType*> guid);
    JQContextFlags Flags() const { return JQContextFlags(m_flags.load()); }
    // Only for flags that say when the context closes.
    void SetFlag(JQContextFlags flag, bool on) { on ? m_flags |= flag : m_flags &= ~flag; }
    bool IsPrivate() const { return m_flags & kPrivateContext; }
    bool DoNotPatchDSLinks() const { return m_flags & kDoNotPatchDSLinks; }
    uint32_t GetAtomicID() const { return m_atomicID; }  // 0 if it belongs to no atomic group
    CompNode* Node() const { return m_node; }
    JQContext* FindSibling(ConstPStr name) const;        // a context of the same node
    JQContext* Maker() const;  // context whose settings count if this one has none: the main context, unless SetMaker named another
    void SetMaker(JQContext& maker) { m_maker = maker.Cookie(); }
    ThisApp* GetThisApp() const { return m_app.get(); }  // null if there is no server of references
    uint32_t GetImportedHandle() const;                  // refnum of the application itself, or 0

    // -- Target
    JQTarget* GetJQTarget() const;
    const DirChain* TargetLibChain() const;              // null means the engine's own folders
    JQContextBinding* GetBinding() const { return m_binding; }
    MgErr GoOnline(int32_t unused, int32_t unused2);
    bool IsOnline() const;

    // -- Settings. Functions return kConfigNotSetErr without a configuration manager.
    ConfigManager* Settings() const { return m_cfgManager; }  // null if it has none of its own
    ContextConfig& Config() const { return *m_config; }
    MgErr CfgGetDefault(SettingType type, const char* name, void* value) const;
    [[nodiscard]] MgErr CfgWrite(SettingType type, const char* name, const void* value, bool inMemoryOnly);
    [[nodiscard]] MgErr GetPrefFilePath(Path* path) const;
    [[nodiscard]] MgErr GetHostPrefsSection(LStrHandle* section) const;
    // Reads access patterns by the number of their setting, or copies the defaults if that isn't set. closedRule
    // is kOnlyThisMachine or kNoUnits (ConfigManager.h).
    void ReadAccess(SettingNumber settingNumber, CPStrHandle* patterns, OrNull<CPStrHandle> defaults, ConstPStr closedRule) const;
    LStrHandle GetConfigLStrOrDefault() const;           // service name under which clients find the context
    void SetServiceName(OrNull<LStrHandle> nameGivenAway);  // takes over the name; an empty one restores the default
    MgErr SetDefaultServiceName(ConstPStr contextName);  // returns kArgErr without a name
    struct ServiceRegistration {
        bool registered;
        uint16_t port;
    };
    ServiceRegistration& Registration() { return m_registration; }

    // -- File of the built application whose units the context runs. Its refnum still belongs to the caller.
    // Pass both path and file, or neither: kArgErr if only one is given, and the context then has no file.
    // magicFlags come from the file's trailer, and are only stored.
    MgErr SetBoundFile(OrNull<ConstPath> path, int32_t resFileOrNone, uint32_t magicFlags);
    MgErr CopyBoundFile(const JQContext& other);
    [[nodiscard]] MgErr GetBoundFilePath(Path* path) const;  // destroys *path if there is no file
    int32_t GetBoundFile() const { return m_boundFile; }

    // -- Units. The linker keeps them in a chain; the context knows its first and last unit. Main thread only.
    Gexon* FirstKQ() const { return m_firstKQ; }
    Gexon* LastKQ() const { return m_lastKQ; }
    void SetKQEnds(OrNull<Gexon*> first, OrNull<Gexon*> last) { m_firstKQ = first; m_lastKQ = last; }
    bool NoKQsLoaded() const;
    bool OnTestSet(Gexon* unit) const;
    MgErr CleanUpUnits(Bool32 quitting);
    bool MayOpenKQ() const { return true; }
    bool HasPartialLoadWord() const { return m_partialLoads > 0; }  // true while a library is being loaded in part

    // -- Running. Without an execution behaviour, running a unit returns kWrongStateErr and other functions return
    // kNoExecBehaviorErr.
    TargetExecBehavior* ExecBehavior() const { return m_execBehavior; }
    // Throws the error of the new behaviour's Initialize. kInProgressErr isn't thrown but returned.
    MgErr SetTargetExecBehavior(OrNull<TargetExecBehavior*> behavior, int32_t unused);
    void* RTProtoServer() const;
    RTProtocol* GetRTProtocol() const;
    bool IsRemoteRTExecEngine() const;  // as the host reports it
    bool IsRemoteExecution() const;  // also true without an execution behaviour
    MgErr DoRunCommand(Gexon* unit, Bool32 retrySuspended, Bool32 flushAutoSaves);
    MgErr DoResetCommand(Gexon* unit, uint8_t unused);
    MgErr DoPauseCommand(Gexon* unit);
    MgErr ResetKQ(DataSpace* ds, Bool32 wait);
    void Reset(DataSpace* ds, Bool32 wait);
    void CheckKQStates();            // resets units that still run after the behaviour has changed

    // -- Helpers and observers
    JQContextRemoteDebugAppHelper* RemoteDebug() const { return m_remoteDebug.get(); }
    JQContextInDarkHelper* InDark() const { return m_inDark.get(); }  // null once the context closes
    std::vector<CntxtObserver*>& Observers() { return m_observers; }
    TagDataTable*& TagData() { return m_tagData; }       // made at the first use, deleted with the context

    // Context cookies: numbers for code that can't keep a pointer.
    static MgErr InitContextJar();
    static MgErr DisposeContextJar();
    uint32_t Cookie();                                   // made by the first call; 0 if memory runs out
    static JQContext* FromCookie(uint32_t cookie);       // returns null if no context has the cookie

    static JQContextFlags SanitizeFlags(JQContextFlags flags, bool warn);

private:
    friend class CompNode;
    friend void CntxtNotifyObservers(JQContext* context, CntxtNotificationKind kind, OrNull<void*> who, uint32_t unused);

    void DisposeCookie();
    void Publish(CompNode* node);                  // makes the context visible to other threads
    void Abandon();                  // closes a context that couldn't be opened completely
    void CloseIfIdle(CntxtNotificationKind notification);
    int32_t CloseNow();
    [[nodiscard]] MgErr PostClose(bool force);
    void LoadConfigEntries();
    MgErr UnInit();
    MgErr DelayContextUnInit();
    static MgErr CloseLinkObjs(JQContext* context);
    static MgErr ProcessUninitQueue(JQContext* context);
    static void PostedCloseJQContext(JQContext* context, bool force);  // the context may have been deleted by then, as for all posted calls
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
    bool m_closing = false;          // changed under the lock of the context lists: from then on the context can't be found by name
    std::atomic<bool> m_autoClosePosted = false;
    std::atomic<uint32_t> m_cookie = 0;
    uint32_t m_maker = 0;            // cookie of the context returned by Maker(), which may be deleted earlier
    std::unique_ptr<JQContextProfilingStatHelper> m_profilingStats;
    std::unique_ptr<JQContextRemoteDebugAppHelper> m_remoteDebug;
    std::unique_ptr<JQContextInDarkHelper> m_inDark;
};

inline constinit JQContext* gMyComputerJQContext = nullptr;   // main context; also used where the context isn't known
inline constinit JQContext* gNoKQsInThisContext = nullptr;
inline constinit JQContext* gEditorJQContext = nullptr;       // private context for the editor's side
inline constinit JQContext* gAutoLaunchKQsJQContext = nullptr;  // private context for units that start by themselves
inline constinit int32_t gNitPickCntxtRefs = 0;                // not 0: each change of a reference count is reported

extern "C" {
// For a null context they return an empty name and no folders.
const char* JQContextGetName(OrNull<const JQContext*> context);
const DirChain* JQContextGetTargetLibChain(OrNull<const JQContext*> context);
// Leaves *path unchanged if no file is bound.
OUTSIDE_API MgErr JQContextGetBoundFileAndPath(const JQContext* context, int32_t* resourceFile, Path* path);
}

void JQContextGetDbgName(OrNull<const JQContext*> context, PStr out);  // name for messages

// Writes [JQContext "name" (0x...)]. A null context has an empty name.
DebugStream& DebugStreamPutJQContext(DebugStream& stream, OrNull<const JQContext*> context);
inline DebugStream& operator<<(DebugStream& stream, OrNull<const JQContext*> context) { return DebugStreamPutJQContext(stream, context); }

// Sets the system's state: active while any unit of any context runs, else idle.
void CheckSetSystemIdle();
