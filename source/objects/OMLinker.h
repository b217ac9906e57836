// Link references of managed objects. Only a development system has any: here a class may have its linker manager, and
// every use of one is refused.
#pragma once
#include "core/MgErr.h"
#include "objects/IOMRefType.h"

class BasicObject;
class ObjectHeap;
class TDROMId;

class OMLinkerMgr : public IOMRefType {};
class OMJQObjLinkerMgr final : public OMLinkerMgr {};  // of application objects

class OMLinkerInterface {
public:
    OMLinkerMgr* CreateOMJQObjLinkerMgr() { return new OMJQObjLinkerMgr; }  // the caller releases it
    // Always kNotInThisSystemErr.
    MgErr OMLinkerRemoveLinkRef(OMLinkerMgr* manager, BasicObject* refer, const TDROMId& id);
    MgErr OMLinkerAddLinkRef(OMLinkerMgr* manager, ObjectHeap* heap, BasicObject* refer);
    MgErr OMLinkerLinkRefNeedsUpdate(OMLinkerMgr* manager, BasicObject* refer);
};

OMLinkerInterface* GetOMLinkerInterface();
