#include "context/JQTarget.h"
#include "components/IAppServerExec.h"
#include "components/IRTProtocol.h"
#include "config/ConfigManager.h"
#include "context/ContextApi.h"
#include "context/TargetExecBehavior.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "platform/CpuLoad.h"
#include "platform/Host.h"
#include "text/strings/LString.h"
#include "types/core/variants/JqVariantInterface.h"
#include <algorithm>
#include <string_view>

const char* DeviceTypeName(DeviceType type)
{
    static constexpr const char* kNames[] = {"LocalHost", "RT", "Desktop", "Remote", "PDA", "Touch Panel", "FPGA", "Other"};
    return kNames[std::min<uint32_t>(type, std::size(kNames) - 1)];
}

JQTarget::JQTarget(OrNull<LStrHandle> className, OrNull<ConstPStr> instanceName, OrNull<ConfigManager*> config, OrNull<const JQGuidType*> guid,
                   std::unique_ptr<TargetPlatformInfo> platform)
    : m_config(config), m_platform(std::move(platform))
{
    if (gNewTargetTagService)
        m_tagService = gNewTargetTagService();
    if (instanceName)
        PStrCpy(m_instanceName, instanceName);
    if (guid)
        m_guid = *guid;
    OrThrow(DSCopyHandle(&m_className, className));
    if (m_config)
        m_config->AddRef();
}

JQTarget::~JQTarget()
{
    DSDisposeHandle(m_className);
    if (m_config)
        m_config->RemoveRef();
}

int32_t JQTarget::ReleaseRef()
{
    const int32_t left = --m_references;
    if (left > 0)
        return left;
    UnInit();
    delete this;
    return 0;
}

void JQTarget::Init()
{
    if (m_dirChain)
        throw JQExcept(kArgErr, "JQTarget::Init() Already allocated DirChains!!!", _fileName_, __LINE__);
    m_dirChain = RunTimeDirChain();
    m_libChain = m_dirChain ? m_dirChain->FirstAvailTargetLibChain() : nullptr;
    if (!m_platform)
        m_platform = NewDirChainTargetPlatformInfo(m_dirChain.get(), 0, 0);
    int32_t enabled = 0;
    constexpr char kToken[] = "indicatorConstantsEnabled";
    if (!m_config || m_config->GetDefault(kCfgBool, kToken, &enabled) == kConfigNotSetErr)
        (void)DirChainGetDefault(m_dirChain.get(), kCfgBool, kToken, &enabled);
    m_indicatorConstants = enabled;
}

MgErr JQTarget::UnInit()
{
    const MgErr err = m_tagService ? m_tagService->UnInit() : kNoErr;
    m_tagService.reset();
    m_libChain = nullptr;
    m_dirChain.reset();
    return err;
}

MgErr JQTarget::UnRegister(OrNull<JQContext*> context)
{
    if (m_tagService)
        m_tagService->RemoveContext(context ? context->GetImportedHandle() : 0);
    return kNoErr;
}

JQContext* JQTarget::ScratchCntxt() const { return gEditorJQContext; }

MgErr JQTarget::SetShortClassName(ConstPStr name)
{
    if (!name || !name[0])
        return kNoShortNameErr;
    PStrCpy(m_shortClassName, name);
    return kNoErr;
}

MgErr JQTarget::SetURL(OrNull<ConstPStr> url)
{
    if (url && url[0])
        PStrCpy(m_instanceName, url);
    return kNoErr;
}

MgErr JQTarget::Description(OrNull<LStrHandle*> out) const
{
    if (!out)
        return kNoErr;
    uint8_t text[256];
    PPrintf(text, "%H %p", m_className, m_instanceName);
    return PToLHStr(text, out);
}

bool JQTarget::IsCompatible(const JQTarget& other) const
{
    return m_className && other.m_className && LHStrEqual(m_className, other.m_className);
}

bool JQTarget::operator==(const JQTarget& other) const
{
    return IsCompatible(other) && PStrCaseEqual(URL(), other.URL());
}

static std::string TextOf(OrNull<LStrHandle> text) { return {reinterpret_cast<const char*>(LHStrBuf(text)), size_t(LHStrLen(text))}; }

MgErr JQTarget::GetTargetAttributes(LStrHandle name, LStrHandle* value) const
{
    return m_config && LHStrLen(name) > 0 ? m_config->GetDefault(kCfgLStr, TextOf(name), value) : kConfigNotSetErr;
}

MgErr JQTarget::SetTargetAttributes(LStrHandle name, LStrHandle value, bool inMemoryOnly)
{
    return m_config && LHStrLen(name) > 0 ? m_config->Write(kCfgLStr, TextOf(name), value, inMemoryOnly) : kConfigNotSetErr;
}

static const CpuDescription& Describe(const TargetPlatformInfo& platform)
{
    static const CpuDescription kUnknown;
    const CpuDescription* known = platform.CPU_Info().GetCPUDescription(kEveryCpu);
    return known ? *known : kUnknown;
}

uint32_t JQTarget::NumCoresPerPackage() const { return Describe(Platform()).coresPerPackage; }
uint32_t JQTarget::NumLogProcsPerCore() const { return Describe(Platform()).threadsPerCore; }

static CacheDescription CacheOf(const TargetPlatformInfo& platform, uint32_t level)
{
    const CacheDescription* cache = level <= 3 ? Describe(platform).Cache(level) : nullptr;
    return cache ? *cache : CacheDescription{};
}

uint32_t JQTarget::DataCacheEntrySize(uint32_t levelNumber) const { return CacheOf(Platform(), levelNumber).lineSize; }
uint64_t JQTarget::DataCacheSize(uint32_t levelNumber) const { return CacheOf(Platform(), levelNumber).size; }

MgErr JQTarget::CallCommand(LStrHandle command, OrNull<JqVariant*> in, OrNull<JqVariant**> out)
{
    constexpr int32_t kLongestCommand = 99;
    if (!command || LHStrLen(command) > kLongestCommand)
        return kNoSuchCommandErr;
    return Component<IAppServerExec>::Get().IntCmds_CallCommand(TextOf(command).c_str(), in, out);
}

RTLocalTarget::RTLocalTarget(OrNull<LStrHandle> className, OrNull<ConstPStr> instanceName, OrNull<ConfigManager*> config,
                             OrNull<const JQGuidType*> guid)
    : JQTarget(className, instanceName, config, guid, std::make_unique<DefTargetPlatformInfo>())
{
}

TargetExecBehavior* RTLocalTarget::IExecSubSystem(JQContext*, int32_t, JQContextBinding* binding)
{
    if (TargetExecBehavior* withProtocol = Component<IRTProtocol>::Get().CreateRTEmbExecBehavior())
        return withProtocol;
    return gNewDefaultExecBehavior ? gNewDefaultExecBehavior() : nullptr;
}

// -- Commands of the local target

void SetRTTargetCPULoadMonitoringEnabledState(bool wanted)
{
    static std::atomic<bool> on = false;
    if (on.exchange(wanted) != wanted)
        wanted ? CPULoadMonitorInit() : CPULoadMonitorUnInit();
}

static MgErr SetCPUMonitoring(JqVariant* in, JqVariant**)
{
    int32_t wanted = 0;
    if (!in)
        return kArgErr;
    if (MgErr err = in->GetBool(&wanted))
        return err;
    SetRTTargetCPULoadMonitoringEnabledState(wanted);
    return kNoErr;
}

static MgErr GetCPUUsage(JqVariant*, JqVariant** out)
{
    if (!out)
        return kArgErr;
    CPUUsage usage;
    ThreadTimeGetPrioritizedCPUUsage(&usage);
    const std::pair<const char*, double> shares[] = {{"usageIdle", usage.idle}, {"usageLow", usage.low},
        {"usageNormal", usage.normal}, {"usageHigh", usage.high}, {"usageTimeCritical", usage.timeCritical}};
    for (auto [name, share] : shares)
        if (MgErr err = JqVariantCStrSetDoubleAttr(out, name, share))
            return err;
    return kNoErr;
}

static MgErr GetMemInfo(JqVariant*, JqVariant** out)
{
    if (!out)
        return kArgErr;
    RTMemStats stats = {};
    if (GetRTMemStats(&stats))
        return kFailureErr;
    const uint32_t total = std::min<uint64_t>(uint64_t(stats.allocated) + stats.free, UINT32_MAX);
    const std::pair<const char*, uint32_t> figures[] = {
        {"memAvailable", stats.free}, {"memContiguous", stats.largestFree}, {"memTotal", total}};
    for (auto [name, bytes] : figures)
        if (MgErr err = JqVariantCStrSetUI32Attr(out, name, bytes))
            return err;
    return kNoErr;
}

MgErr RTLocalTarget::CallCommand(LStrHandle command, OrNull<JqVariant*> in, OrNull<JqVariant**> out)
{
    static constexpr struct {
        std::string_view name;
        MgErr (*run)(JqVariant* in, JqVariant** out);
    } kCommands[] = {
        {"SetCPUMonitoring", SetCPUMonitoring},
        {"GetCPUUsage", GetCPUUsage},
        {"GetMemInfo", GetMemInfo},
    };
    for (const auto& known : kCommands)
        if (known.name == TextOf(command))
            return known.run(in, out);
    return kNoSuchCommandErr;
}
