// Where a target's files are looked for: a folder, then those of the parent chain.
#pragma once
#include "config/ConfigTypes.h"
#include "context/IPaths.h"
#include "files/paths/PathRef.h"
#include "platform/OutsideApi.h"
#include <memory>

class ConfigManager;
class JQTargetDirChain;

class DirChain {
public:
    explicit DirChain(OrNull<ConstPath> folder);  // null: none
    virtual ~DirChain() = default;
    DirChain(const DirChain&) = delete;
    DirChain& operator=(const DirChain&) = delete;

    ConstPath GetPath() const { return m_path.get(); }
    virtual const DirChain* GetParentChain() const = 0;
    bool IsRoot() const { return !GetParentChain(); }

    // "<kqlib>/a.kq" and the like, in place; kMemErr without a path.
    MgErr ResolvePseudoPath(Path* pathInOut) const;
    MgErr EncodePathToPseudoPath(Path pathInOut, OrNull<ConstPath> base, int32_t mask) const;

    virtual MgErr FLibDir(Path out) const = 0;
    virtual ConstPath FLibDir() const = 0;  // null: none
    virtual ConfigManager* GetCfgAccess() const { return nullptr; }

private:
    std::unique_ptr<PathRef> m_path;
};

// Libraries. Its parent belongs to the parent of the target's chain.
class LibDirChain : public DirChain {
public:
    using DirChain::DirChain;
    const DirChain* GetParentChain() const override;
    MgErr FLibDir(Path out) const override;
    ConstPath FLibDir() const override { return GetPath(); }
    void SetOwningParent(const JQTargetDirChain* owner) { m_owner = owner; }

private:
    const JQTargetDirChain* m_owner = nullptr;
};

class JQTargetDirChain : public DirChain {
public:
    JQTargetDirChain(OrNull<ConstPath> folder, OrNull<std::unique_ptr<LibDirChain>> libraries, OrNull<ConfigManager*> config);
    ~JQTargetDirChain() override;

    const DirChain* GetParentChain() const override { return m_parent; }
    MgErr FLibDir(Path out) const override;
    ConstPath FLibDir() const override;
    ConfigManager* GetCfgAccess() const override { return m_config; }
    const LibDirChain* TargetLibChain() const { return m_libraries.get(); }
    const LibDirChain* FirstAvailTargetLibChain() const;  // from here up, the first whose folder exists
    MgErr SetParentChain(OrNull<JQTargetDirChain*> parent);  // kFailureErr, and nothing changes: it would go in a circle

private:
    JQTargetDirChain* m_parent = nullptr;  // outlives this one
    std::unique_ptr<LibDirChain> m_libraries;
    ConfigManager* m_config;
};

// The engine's own folder; all targets share it while one of them lives. Main thread.
std::shared_ptr<JQTargetDirChain> RunTimeDirChain();

// A token of the chain's settings or its parents'. kConfigNotSetErr: none has it, and the value stays.
MgErr DirChainGetDefault(OrNull<const DirChain*> chain, SettingType type, const char* name, void* value);

extern Path gTargetsDir;  // the folder with what belongs to single targets; null before the start
MgErr InitTargetDir();    // kNoTargetsPathErr: the setting names no path
void UninitTargetDir();

extern "C" {
// Files are not located through target chains here: kNotSupportedErr.
OUTSIDE_API MgErr LocateFileByTargetDirChain(...);
OUTSIDE_API MgErr LocateTargetFile(...);
}
