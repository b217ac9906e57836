// The linker, as lower folders see it. Main thread only, except for functions that post work.
#pragma once
#include "components/Component.h"
#include "components/Forward.h"

class LoadState;

struct CloseOptions {
    bool mayBeRefused = false;      // set when a person closes everything: objects may then refuse to be closed
    bool withoutQuestions = false;
};

class ILinker {
public:
    virtual int32_t GetKFilterForLinker() { return 1; }
    // A null context means all contexts.
    virtual MgErr CloseAllLinkObjs(OrNull<JQContext*> context, const CloseOptions& options) { return kNoErr; }
    virtual void NotifyLinkRefsContextBeingDestroyed(JQContext* context) {}
    // Runs the operation at once, in the current close operation or a new one, and returns its result. The end of
    // a close operation calls JQContext::ProcessCtxtUninitQueue.
    virtual MgErr DoOperationUnderCloseOperation(MgErr (*operation)(JQContext*), OrNull<JQContext*> context);
    virtual bool IsCloseOpInProgress();

    virtual LinkObj* LinkObjFindByName(const LinkIdentity& identity, LinkObjType type) { return nullptr; }
    virtual LinkObj* ExtLibObjFindByName(const LinkIdentity& identity, LinkObjType typeOrDefault) { return nullptr; }
    virtual bool IsAmalgamationPieceOrDisposeOnSave(LinkObj* object) { return false; }
    virtual LoadState* GetgLoadState() { return nullptr; }  // state of the current load
    virtual MgErr PostCloseOrPurgeLinkObj(LinkObj* object, Bool32 purgeOnly, Bool32 direct, int32_t unused) { return kNoErr; }
    virtual void UninstallLoadProgressProc(int32_t tokenOrNone) {}
};
