// References to projects and to the items in them. No project is ever open in this engine, so no
// such refnum is ever issued. The objects exist only where a lower layer makes one for its own use.
#pragma once
#include "server/AppRefCore.h"

class CProjectItem;

class ProjRef {
public:
    ProjRef(AppRefCore* app, int32_t classId) : m_app(app), m_classId(classId) {}
    virtual ~ProjRef() = default;
    ProjRef(const ProjRef&) = delete;
    ProjRef& operator=(const ProjRef&) = delete;

    // A reference stands for one of the following; the others are null.
    virtual CProjectItem* GetProjectItem() { return nullptr; }
    virtual void* GetFileViewTreeItem() { return nullptr; }
    virtual void* GetPropBagItem() { return nullptr; }
    virtual void* GetVariableHandle() const { return nullptr; }
    virtual void* GetProvider() { return nullptr; }
    virtual void* GetItemType() { return nullptr; }
    virtual void* GetCopyOperation() { return nullptr; }
    virtual void* GetCopyItem() { return nullptr; }
    virtual void* GetCopyConflict() { return nullptr; }
    virtual void* GetCopyExpert() { return nullptr; }

    virtual uint32_t GetObroFlags() { return m_flags; }
    virtual void SetObroFlags(uint32_t flags) { m_flags = flags; }
    virtual bool IsProxy() { return false; }
    virtual void Release() { delete this; }
    virtual MgErr Disconnect() { return kNoErr; }
    virtual MgErr Register() { return kNoErr; }
    virtual bool MustSerializeCalls() { return true; }
    virtual bool RefersToValidObject();
    virtual MgErr Clone(ProjRef** copy) { return kArgErr; }
    virtual void* GetScene() { return nullptr; }

    AppRefCore* App() const { return m_app; }
    int32_t ClassId() const { return m_classId; }
    uint32_t SelfRef() const { return 0; }

private:
    AppRefCore* const m_app;
    uint32_t m_flags = 0;
    const int32_t m_classId;
};

class ProjItemRef final : public ProjRef {
public:
    ProjItemRef(AppRefCore* app, int32_t classId, CProjectItem* item) : ProjRef(app, classId), m_item(item) {}
    CProjectItem* GetProjectItem() override { return m_item; }
    MgErr Disconnect() override { return m_item = nullptr, kNoErr; }

private:
    CProjectItem* m_item;
};

extern CookieJar<ProjRef*> gProjRefJar;

bool IsProjClassId(int32_t classId);
inline bool IsProjRefNum(uint32_t ref) { return false; }
MgErr GetProjRef(uint32_t ref, ProjRef** out, bool validates);  // kBadObjRefErr
bool CompareProjRefs(uint32_t a, uint32_t b);                   // whether they lead to the same item or provider
inline int32_t CompareSceneRefs(uint32_t a, uint32_t b) { return 0; }
inline MgErr ProjRefRelease(uint32_t ref) { return kNotInThisSystemErr; }
MgErr ProjRefArrayRelease(OrNull<const UHandle> refs);
