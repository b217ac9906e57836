// The machine on which the units of a context run: its name and address, folders, platform, and a few commands.
// Every component node has one, and contexts reach theirs through their node. On the controller there is exactly
// one, the local host.
//
// Made and released on the main thread; any thread may ask a target that is held.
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

// The variables and tags that a target serves to others.
class ITargetTagService {
public:
    virtual ~ITargetTagService() = default;
    virtual MgErr UnInit() = 0;
    virtual void RemoveContext(uint32_t appRefOrNone) = 0;
};
using NewTagServiceProc = std::unique_ptr<ITargetTagService> (*)();
inline constinit NewTagServiceProc gNewTargetTagService = nullptr;  // handed over at the start

class JQTarget {
public:
    virtual ~JQTarget();
    JQTarget(const JQTarget&) = delete;
    JQTarget& operator=(const JQTarget&) = delete;

    // A new target has no reference; the last release takes it down. Both give the new count.
    int32_t AddRef() { return ++m_references; }
    int32_t ReleaseRef();
    void Init();  // once; throws JQExcept
    MgErr UnInit();

    // -- Contexts
    virtual MgErr Register(JQContext* context) { return kNoErr; }
    virtual MgErr UnRegister(OrNull<JQContext*> context);
    virtual TargetExecBehavior* IExecSubSystem(JQContext* context, int32_t unused, JQContextBinding* binding) = 0;  // null: units can't run
    virtual MgErr GoOnline(JQContext* context, int32_t unused, int32_t unused2) { return kNoErr; }
    virtual bool CanTargetAppBeCalledFromProxyKQ(JQContext* context) = 0;
    JQContext* ScratchCntxt() const;
    JQContext* ProbeContext(JQContext* context) const { return context; }

    // -- Names
    LStrHandle ClassName() const { return m_className; }  // null: none
    ConstPStr ShortClassName() const { return m_shortClassName; }
    MgErr SetShortClassName(ConstPStr name);              // kNoShortNameErr, and the old one stays
    ConstPStr InstanceName() const { return m_instanceName; }
    ConstPStr URL() const { return m_instanceName; }
    MgErr SetURL(OrNull<ConstPStr> url);                  // an empty one changes nothing
    [[nodiscard]] MgErr Description(OrNull<LStrHandle*> out) const;
    virtual int32_t GetID() const = 0;
    bool IsCompatible(const JQTarget& other) const;             // of the same class
    bool operator==(const JQTarget&) const;               // of the same class and URL
    int32_t IsAMatch(OrNull<const JQTarget*> other) const { return other && *other == *this ? 0 : 1; }

    // -- Settings. kConfigNotSetErr without a name, or without settings.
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
    uint32_t DataCacheEntrySize(uint32_t levelNumber) const;  // 0: there is no such level
    uint64_t DataCacheSize(uint32_t levelNumber) const;

    // -- Services. kNoSuchCommandErr.
    [[nodiscard]] virtual MgErr CallCommand(LStrHandle command, OrNull<JqVariant*> in, OrNull<JqVariant**> out);  // commands: server/InternalCommands.cpp
    ITargetTagService* TagService() const { return m_tagService.get(); }
    void* SymbolService() const { return nullptr; }

    // -- What this engine answers for every target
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
    // Copies what it gets. Without platform information, Init makes it from the target's folder.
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

void SetRTTargetCPULoadMonitoringEnabledState(bool on);  // measures what the processor is used for

// This machine. Its commands: SetCPUMonitoring, GetCPUUsage, GetMemInfo.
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
const char* DeviceTypeName(DeviceType type);  // beyond the last: the last
