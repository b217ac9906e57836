// The linker as the folders below it reach it: the component behind ILinker.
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
    LinkObj* ExtLibObjFindByName(const LinkIdentity& identity, LinkObjType typeOrDefault) override;  // 0: an outside library
    LoadState* GetgLoadState() override;
    MgErr PostCloseOrPurgeLinkObj(LinkObj* object, Bool32 purgeOnly, Bool32 direct, int32_t unused) override;
    void UninstallLoadProgressProc(int32_t tokenOrNone) override;
};

// Asks whether everything may be closed; any answer but 0 keeps it open. Null: nobody asks.
extern MgErr (*gCloseAllCancelProc)(JQContext*);

// Purges an object soon, on the main loop; without purgeOnly its window closes, too. Nothing happens if it is gone by
// then, or if the same was posted already. kMemErr: nothing was posted.
[[nodiscard]] MgErr PostCloseOrPurgeLinkObj(LinkObj* object, bool purgeOnly, bool direct = false, bool unused = false);
// The same for many at once, which then leave in one close operation.
[[nodiscard]] MgErr PostCloseOrPurgeLinkObjWatcherList(std::vector<LinkObjWatcher> objects, bool purgeOnly, bool direct = false, bool unused = false);
