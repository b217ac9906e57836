// The linker, as the folders below it see it. Main thread only, except for what posts.
#pragma once
#include "components/Component.h"
#include "components/Forward.h"

class LoadState;

struct CloseOptions {
    bool mayBeRefused = false;      // a person closes everything: whoever has a reason may keep it open
    bool withoutQuestions = false;
};

class ILinker {
public:
    virtual int32_t GetKFilterForLinker() { return 1; }
    virtual MgErr CloseAllLinkObjs(OrNull<JQContext*> context, const CloseOptions& options) { return kNoErr; }  // null: of all contexts
    virtual void NotifyLinkRefsContextBeingDestroyed(JQContext* context) {}
    // Runs it at once, inside the close operation in progress or in one of its own, and gives its result.
    // The end of a close operation calls JQContext::ProcessCtxtUninitQueue.
    virtual MgErr DoOperationUnderCloseOperation(MgErr (*operation)(JQContext*), OrNull<JQContext*> context);
    virtual bool IsCloseOpInProgress();

    virtual LinkObj* LinkObjFindByName(const LinkIdentity& identity, LinkObjType type) { return nullptr; }
    virtual LinkObj* ExtLibObjFindByName(const LinkIdentity& identity, LinkObjType typeOrDefault) { return nullptr; }
    virtual bool IsAmalgamationPieceOrDisposeOnSave(LinkObj* object) { return false; }
    virtual LoadState* GetgLoadState() { return nullptr; }  // of the load in progress
    virtual MgErr PostCloseOrPurgeLinkObj(LinkObj* object, Bool32 purgeOnly, Bool32 direct, int32_t unused) { return kNoErr; }
    virtual void UninstallLoadProgressProc(int32_t tokenOrNone) {}
};
