// Links from managed objects. Only a development system has them. In this engine a class may have a linker
// manager, but all its functions refuse to work.
#pragma once
#include "core/MgErr.h"
#include "objects/IOMRefType.h"

class BasicObject;
class ObjectHeap;
class TDROMId;

class OMLinkerMgr : public IOMRefType {};
class OMJQObjLinkerMgr final : public OMLinkerMgr {};  // for application objects

class OMLinkerInterface {
public:
    OMLinkerMgr* CreateOMJQObjLinkerMgr() { return new OMJQObjLinkerMgr; }  // the caller must release it
    // Always return kNotInThisSystemErr.
    MgErr OMLinkerRemoveLinkRef(OMLinkerMgr* manager, BasicObject* refer, const TDROMId& id);
    MgErr OMLinkerAddLinkRef(OMLinkerMgr* manager, ObjectHeap* heap, BasicObject* refer);
    MgErr OMLinkerLinkRefNeedsUpdate(OMLinkerMgr* manager, BasicObject* refer);
};

OMLinkerInterface* GetOMLinkerInterface();
