// The machine on which a context's units run: its name and address, folders, platform, and a few commands. Each
// component node has a target, and a context uses that of its node. On the controller there is exactly one: the
// local host.
//
// Targets are made and released on the main thread. Any thread that holds a reference may ask a target.
#pragma once
#include "components/Forward.h"
#include "context/DirChain.h"
#include "context/PlatformInfo.h"
#include "core/JQGuid.h"
#include <atomic>
#include <memory>

class ConfigManager;
class JQContextBinding;
class JqVariant;
class TargetExecBehavior;

// The variables and tags that a target offers to others.
class ITargetTagService {
public:
    virtual ~ITargetTagService() = default;
    virtual MgErr UnInit() = 0;
    virtual void RemoveContext(uint32_t appRefOrNone) = 0;
};
using NewTagServiceProc = std::unique_ptr<ITargetTagService> (*)();
inline constinit NewTagServiceProc gNewTargetTagService = nullptr;  // set at the start of the engine

class JQTarget {
public:
    virtual ~JQTarget();
    JQTarget(const JQTarget&) = delete;
    JQTarget& operator=(const JQTarget&) = delete;

    // A new target has a reference count of 0. Releasing the last reference deletes the target. Both functions
    // return the new count.
    int32_t AddRef() { return ++m_references; }
    int32_t ReleaseRef();
    void Init();  // call once; throws JQExcept
    MgErr UnInit();

    // -- Contexts
    virtual MgErr Register(JQContext* context) { return kNoErr; }
    virtual MgErr UnRegister(OrNull<JQContext*> context);
    // Null means that units can't run.
    virtual TargetExecBehavior* IExecSubSystem(JQContext* context, int32_t unused, JQContextBinding* binding) = 0;
    virtual MgErr GoOnline(JQContext* context, int32_t unused, int32_t unused2) { return kNoErr; }
    virtual bool CanTargetAppBeCalledFromProxyKQ(JQContext* context) = 0;
    JQContext* ScratchCntxt() const;
    JQContext* ProbeContext(JQContext* context) const { return context; }

    // -- Names
    LStrHandle ClassName() const { return m_className; }  // null if it has none
    ConstPStr ShortClassName() const { return m_shortClassName; }
    MgErr SetShortClassName(ConstPStr name);              // returns kNoShortNameErr, and changes nothing, if the name is empty
    ConstPStr InstanceName() const { return m_instanceName; }
    ConstPStr URL() const { return m_instanceName; }
    MgErr SetURL(OrNull<ConstPStr> url);                  // an empty text changes nothing
    [[nodiscard]] MgErr Description(OrNull<LStrHandle*> out) const;
    virtual int32_t GetID() const = 0;
    bool IsCompatible(const JQTarget& other) const;             // true for the same class
    bool operator==(const JQTarget&) const;               // compares class and URL
    int32_t IsAMatch(OrNull<const JQTarget*> other) const { return other && *other == *this ? 0 : 1; }

    // -- Settings. Functions return kConfigNotSetErr if the name is missing, or if the target has no settings.
    [[nodiscard]] MgErr GetTargetAttributes(LStrHandle name, LStrHandle* value) const;
    [[nodiscard]] MgErr SetTargetAttributes(LStrHandle name, LStrHandle value, bool inMemoryOnly);
    MgErr ApplyTargetAppPropertyChanges(JQContext* context, ConfigManager* config) { return kNoErr; }
    bool IndicatorConstantsEnabled() const { return m_indicatorConstants; }

    // -- Folders
    ConstPath GetTargetDir() const { return m_dirChain ? m_dirChain->GetPath() : nullptr; }
    const JQTargetDirChain* TargetDirChain() const { return m_dirChain.get(); }
    const DirChain* TargetLibChain() const { return m_libChain; }
    MgErr LocateFile(Path file, int32_t unused2, int32_t unused) const { return kNotSupportedErr; }

    // -- Platform
    const TargetPlatformInfo& Platform() const { return *m_platform; }
    JQAppOSTarget OSCode() const { return Platform().OS_Info().OS(); }
    JQAppCPUTarget CPUCode() const { return Platform().CPU_Info().Arch(); }
    const std::string& OSName() const { return Platform().OS_Info().Name(); }
    const std::string& OSNameDetailed() const { return Platform().OS_Info().DetailedName(); }
    const std::string& OSVersion() const { return Platform().OS_Info().VersionStr(); }
    const std::string& OSBuildNumber() const { return Platform().OS_Info().BuildNumberStr(); }
    const std::string& CPUName() const { return Platform().CPU_Info().ArchStr(); }
    uint32_t NumLogicalProcessors() const { return Platform().CPU_Info().NumLogicalCPUs(); }
    uint32_t NumCPUPackages() const { return Platform().CPU_Info().NumCPUPackages(); }
    uint32_t NumCoresPerPackage() const;
    uint32_t NumLogProcsPerCore() const;
    uint32_t DataCacheEntrySize(uint32_t levelNumber) const;  // 0 if there is no such level
    uint64_t DataCacheSize(uint32_t levelNumber) const;

    // -- Services. CallCommand returns kNoSuchCommandErr for an unknown command; the commands are in
    // server/InternalCommands.cpp.
    [[nodiscard]] virtual MgErr CallCommand(LStrHandle command, OrNull<JqVariant*> in, OrNull<JqVariant**> out);
    ITargetTagService* TagService() const { return m_tagService.get(); }
    void* SymbolService() const { return nullptr; }

    // -- The same answer for every target in this engine
    int32_t IPAddress() const { return 0; }
    bool IgnoreUnresolvedDLLRef(JQContext* context) const { return false; }
    bool RequiredToGoOffLineBeforeClose(JQContext* context) const { return false; }
    bool SupportsJQProfiler() const { return false; }
    bool PreallocateEnabled() const { return false; }
    bool ShouldLibraryAllowMembersToLeaveMemory() const { return true; }
    virtual bool AllowReentrantDebugging() const { return true; }
    bool NewKQsDefaultReentrant() const { return false; }
    bool SupportsRemoteQuantiqProbe() const { return false; }

protected:
    // Copies its arguments. If platform is null, Init reads the platform information from the target's folder.
    JQTarget(OrNull<LStrHandle> className, OrNull<ConstPStr> instanceName, OrNull<ConfigManager*> config, OrNull<const JQGuidType*> guid = nullptr,
             std::unique_ptr<TargetPlatformInfo> platform = nullptr);

private:
    LStrHandle m_className = nullptr;
    uint8_t m_shortClassName[256] = {};
    uint8_t m_instanceName[256] = {};
    JQGuidType m_guid = gNullJQGuid;
    ConfigManager* m_config;
    std::unique_ptr<ITargetTagService> m_tagService;
    std::unique_ptr<TargetPlatformInfo> m_platform;
    std::shared_ptr<JQTargetDirChain> m_dirChain;
    const DirChain* m_libChain = nullptr;
    bool m_indicatorConstants = false;
    std::atomic<int32_t> m_references = 0;
};

void SetRTTargetCPULoadMonitoringEnabledState(bool on);  // switches the measuring of processor load on or off

// The local machine. Its commands are SetCPUMonitoring, GetCPUUsage and GetMemInfo.
class RTLocalTarget : public JQTarget {
public:
    RTLocalTarget(OrNull<LStrHandle> className, OrNull<ConstPStr> instanceName, OrNull<ConfigManager*> config,
                  OrNull<const JQGuidType*> guid = nullptr);
    TargetExecBehavior* IExecSubSystem(JQContext* context, int32_t unused, JQContextBinding* binding) override;
    bool CanTargetAppBeCalledFromProxyKQ(JQContext* context) override { return true; }
    int32_t GetID() const override { return 0; }
    MgErr CallCommand(LStrHandle command, OrNull<JqVariant*> in, OrNull<JqVariant**> out) override;
    bool AllowReentrantDebugging() const override { return false; }
};

enum DeviceType : int32_t { kLocalHostDevice, kRTDevice };
const char* DeviceTypeName(DeviceType type);  // a number beyond the last gives the last name
