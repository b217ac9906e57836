// The implementation of ILinker, through which lower folders use the linker.
#pragma once
#include "context/ILinker.h"
#include "linker/graph/LinkTable.h"

class LinkerInterface : public ILinker {
public:
    MgErr CloseAllLinkObjs(OrNull<JQContext*> context, const CloseOptions& options) override;
    void NotifyLinkRefsContextBeingDestroyed(JQContext* context) override;
    MgErr DoOperationUnderCloseOperation(MgErr (*operation)(JQContext*), OrNull<JQContext*> context) override;
    bool IsCloseOpInProgress() override;
    LinkObj* LinkObjFindByName(const LinkIdentity& identity, LinkObjType type) override { return ::LinkObjFindByName(identity, type); }
    LinkObj* ExtLibObjFindByName(const LinkIdentity& identity, LinkObjType typeOrDefault) override;  // typeOrDefault 0: an outside library
    LoadState* GetgLoadState() override;
    MgErr PostCloseOrPurgeLinkObj(LinkObj* object, Bool32 purgeOnly, Bool32 direct, int32_t unused) override;
    void UninstallLoadProgressProc(int32_t tokenOrNone) override;
};

// Called before everything is closed. Any result except 0 prevents the closing. Null: no check.
extern MgErr (*gCloseAllCancelProc)(JQContext*);

// Posts a request to the main loop to purge an object and, without purgeOnly, to close its window. The request does
// nothing if the object no longer exists by then, or if the same request was already posted. Returns kMemErr if
// nothing could be posted.
[[nodiscard]] MgErr PostCloseOrPurgeLinkObj(LinkObj* object, bool purgeOnly, bool direct = false, bool unused = false);
// Like PostCloseOrPurgeLinkObj, but for several objects, which are handled in one close operation.
[[nodiscard]] MgErr PostCloseOrPurgeLinkObjWatcherList(std::vector<LinkObjWatcher> objects, bool purgeOnly, bool direct = false, bool unused = false);
