#include "context/DirChain.h"
#include "config/ConfigManager.h"
#include "context/IPaths.h"
#include "core/DebugStream.h"
#include "core/MGAppInterface.h"
#include "files/manager/FileManager.h"
#include "files/manager/SystemDirs.h"
#include "files/paths/PathFunctions.h"
#include "files/resources/ResourceManager.h"

DirChain::DirChain(OrNull<ConstPath> folder) : m_path(folder ? std::make_unique<PathRef>(*folder) : nullptr) {}

MgErr DirChain::ResolvePseudoPath(Path* pathInOut) const
{
    if (!pathInOut || !*pathInOut)
        return kMemErr;
    Component<IPaths>::Get().PseudoPathToPath(*pathInOut, this);
    return kNoErr;
}

MgErr DirChain::EncodePathToPseudoPath(Path pathInOut, OrNull<ConstPath> base, int32_t mask) const
{
    Component<IPaths>::Get().PathToPseudoOrRelPath(pathInOut, base, mask, this);
    return kNoErr;
}

const DirChain* LibDirChain::GetParentChain() const
{
    auto* above = m_owner ? static_cast<const JQTargetDirChain*>(m_owner->GetParentChain()) : nullptr;
    return above ? above->FirstAvailTargetLibChain() : nullptr;
}

MgErr LibDirChain::FLibDir(Path out) const { return FPathCpy(out, GetPath()); }

JQTargetDirChain::JQTargetDirChain(OrNull<ConstPath> folder, OrNull<std::unique_ptr<LibDirChain>> libraries, OrNull<ConfigManager*> config)
    : DirChain(folder), m_libraries(std::move(libraries)), m_config(config)
{
    if (m_libraries)
        m_libraries->SetOwningParent(this);
    if (m_config)
        m_config->AddRef();
}

JQTargetDirChain::~JQTargetDirChain()
{
    if (m_config)
        m_config->RemoveRef();
}

MgErr JQTargetDirChain::FLibDir(Path out) const
{
    if (m_libraries)
        return m_libraries->FLibDir(out);
    return FEmptyPath(out) ? kNoErr : kMemErr;
}

ConstPath JQTargetDirChain::FLibDir() const { return m_libraries ? m_libraries->FLibDir() : nullptr; }

const LibDirChain* JQTargetDirChain::FirstAvailTargetLibChain() const
{
    for (const JQTargetDirChain* chain = this; chain; chain = chain->m_parent)
        if (chain->m_libraries && FExists(chain->m_libraries->FLibDir()))
            return chain->m_libraries.get();
    return nullptr;
}

MgErr JQTargetDirChain::SetParentChain(OrNull<JQTargetDirChain*> parent)
{
    for (const JQTargetDirChain* chain = parent; chain; chain = chain->m_parent) {
        if (chain == this || FPathCmp(chain->GetPath(), GetPath()) == 0) {
            DBG_REPORT(kDWarn, "Circular Linkage!");
            return kFailureErr;
        }
    }
    m_parent = parent;
    return kNoErr;
}

std::shared_ptr<JQTargetDirChain> RunTimeDirChain()
{
    static std::weak_ptr<JQTargetDirChain> shared;
    if (auto chain = shared.lock())
        return chain;
    PathRef folder(PathRef::kAbsolute);
    if (Component<IPaths>::Get().FLibDir(&folder, nullptr) != kNoErr)
        return nullptr;
    auto chain = std::make_shared<JQTargetDirChain>(&folder, std::make_unique<LibDirChain>(&folder), nullptr);
    shared = chain;
    return chain;
}

MgErr DirChainGetDefault(OrNull<const DirChain*> chain, SettingType type, const char* name, void* value)
{
    for (; chain; chain = chain->GetParentChain()) {
        ConfigManager* const config = chain->GetCfgAccess();
        if (config && config->GetDefault(type, name, value) == kNoErr)
            return kNoErr;
    }
    return kConfigNotSetErr;
}

Path gTargetsDir = nullptr;

// The setting has the name of the folder, which can be translated.
static void TargetsFolderName(PStr name)
{
    constexpr int32_t kFolderNames = 3063;
    if (!gMGApp || RGetIndString(gMGApp->GetJQRsrcFileRefNum(), name, kFolderNames, 1) || !name[0])
        CToPStr("JQTargets", name);
}

static MgErr BuildTargetsDir(Path folder, bool* isConfigured)
{
    if (MgErr err = FAppPath(&folder))
        return err;
    uint8_t name[256];
    TargetsFolderName(name);
    PathRef configured(PathRef::kNotAPath);
    const MgErr err = CfgGetDefault(kCfgPath, name, &configured);
    if (err && err != kMemErr)  // settings that can't be read were reported when the engine read them
        return FAppendName(folder, reinterpret_cast<ConstPStr>("\7Targets"));
    if (err)
        return err;
    *isConfigured = true;
    if (FIsAPathOfType(&configured, kRelPathCode))
        return FAddPath(folder, &configured, folder);
    return FIsAPath(&configured) ? FPathCpy(folder, &configured) : kNoTargetsPathErr;
}

MgErr InitTargetDir()
{
    Path folder = FEmptyPath(nullptr);
    bool isConfigured = false;
    MgErr err = folder ? BuildTargetsDir(folder, &isConfigured) : kMemErr;
    if (!err && !FIsAPath(folder))
        err = kNoTargetsPathErr;
    if (err) {
        DBG_REPORT(kDWarn, "InitTargetDir: Failed to build path to Targets folder. err = " << DbgFmtHex(uint32_t(err)));
        FDestroyPath(&folder);
        return err;
    }
    UninitTargetDir();
    gTargetsDir = folder;
    DBG_REPORT(kDPrintf, "Targets = " << *folder);
    if (isConfigured && !folder->Exists())  // few controllers have this folder
        DBG_REPORT(kDPrintf, *folder << " does not exist!");
    return kNoErr;
}

void UninitTargetDir() { FDestroyPath(&gTargetsDir); }

MgErr LocateFileByTargetDirChain(...) { return kNotSupportedErr; }
MgErr LocateTargetFile(...) { return kNotSupportedErr; }
