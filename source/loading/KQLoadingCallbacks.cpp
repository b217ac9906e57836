/*
 * Passes the linker's requests for a reference's target on to KQLinkObj__Load.
 */
#include "loading/KQLoadingCallbacks.h"
#include "loading/KQLoad.h"

LinkObj* KQLoadingCallbacks::KQLinkObj_Load(MgErr* err, const LinkIdentity& identity, LinkObjType unitType, LoadState* load, OrNull<LinkRef*>)
{
    return KQLinkObj__Load(err, identity, unitType, load);
}
