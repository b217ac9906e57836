// Where a target's files are searched for: first in its own folder, then in those of the parent chains.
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
    explicit DirChain(OrNull<ConstPath> folder);  // may be null
    virtual ~DirChain() = default;
    DirChain(const DirChain&) = delete;
    DirChain& operator=(const DirChain&) = delete;

    ConstPath GetPath() const { return m_path.get(); }
    virtual const DirChain* GetParentChain() const = 0;
    bool IsRoot() const { return !GetParentChain(); }

    // Replaces a marker, as in "<kqlib>/a.kq", by its folder. Returns kMemErr without a path.
    MgErr ResolvePseudoPath(Path* pathInOut) const;
    MgErr EncodePathToPseudoPath(Path pathInOut, OrNull<ConstPath> base, int32_t mask) const;

    virtual MgErr FLibDir(Path out) const = 0;
    virtual ConstPath FLibDir() const = 0;  // null if there is none
    virtual ConfigManager* GetCfgAccess() const { return nullptr; }

private:
    std::unique_ptr<PathRef> m_path;
};

// The chain of library folders. Its parent is the library chain of the target's parent chain.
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
    const LibDirChain* FirstAvailTargetLibChain() const;  // first library chain whose folder exists, from this target upwards
    MgErr SetParentChain(OrNull<JQTargetDirChain*> parent);  // returns kFailureErr, and changes nothing, if the chain would become a circle

private:
    JQTargetDirChain* m_parent = nullptr;  // must outlive this object
    std::unique_ptr<LibDirChain> m_libraries;
    ConfigManager* m_config;
};

// Returns the chain of the engine's own folder. All targets share it while any target exists. Main thread only.
std::shared_ptr<JQTargetDirChain> RunTimeDirChain();

// Reads a setting of the chain or its parents. Returns kConfigNotSetErr, and leaves *value unchanged, if none has
// it.
MgErr DirChainGetDefault(OrNull<const DirChain*> chain, SettingType type, const char* name, void* value);

extern Path gTargetsDir;  // folder with the files of single targets; null before the start
MgErr InitTargetDir();    // returns kNoTargetsPathErr if the setting contains no path
void UninitTargetDir();

extern "C" {
// Always return kNotSupportedErr: this engine doesn't search for files along the chains.
OUTSIDE_API MgErr LocateFileByTargetDirChain(...);
OUTSIDE_API MgErr LocateTargetFile(...);
}
