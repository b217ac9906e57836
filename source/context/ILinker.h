// The linker, as the folders below it see it. Main thread only, except for what posts.
#pragma once
#include "headless/interfaces/Component.h"
#include "headless/interfaces/Forward.h"

class LoadState;

class ILinker {
public:
    constexpr virtual ~ILinker() = default;

    virtual int32_t GetKFilterForLinker() { return 1; }
    // Null context: of all contexts. Null name: whatever their names.
    virtual MgErr CloseAllLinkObjs(JQContext*, bool, bool, ConstPStr name, bool, bool) { return kNoErr; }
    MgErr CloseAllLinkObjs(JQContext* context, bool first, ConstPStr name, bool third, bool fourth)
    {
        return CloseAllLinkObjs(context, first, true, name, third, fourth);
    }
    virtual void NotifyLinkRefsContextBeingDestroyed(JQContext*) {}
    // Runs it at once, inside the close operation in progress or in one of its own (start), and gives its result.
    // The end of a close operation calls ContextInterface::ProcessCtxtUninitQueue.
    virtual MgErr DoOperationUnderCloseOperation(MgErr (*operation)(JQContext*), JQContext*, bool direct, bool flag,
                                                 bool start, int32_t kind, ConstPStr name);
    virtual bool IsCloseOpInProgress();

    virtual LinkObj* LinkObjFindByName(const LinkIdentity&, QuadChar type) { return nullptr; }
    virtual LinkObj* ExtLibObjFindByName(const LinkIdentity&, QuadChar type) { return nullptr; }
    virtual bool IsAmalgamationPieceOrDisposeOnSave(LinkObj*) { return false; }
    virtual LoadState* GetgLoadState() { return nullptr; }  // of the load in progress
    virtual MgErr PostCloseOrPurgeLinkObj(LinkObj*, int32_t purgeOnly, int32_t, int32_t) { return kNoErr; }
    virtual void UninstallLoadProgressProc(int32_t) {}
};
