// What the descriptors of refnums need of the managers behind the objects that refnums stand for. Start-up
// installs them through TDHooks.h before any refnum is touched. The answers here are right for an engine that has
// no such objects.
#pragma once
#include "types/core/TDHooks.h"
#include "types/core/variants/JQDataWriter.h"
#include "types/kinds/refnums/TDOMId.h"

struct DSHeader;

// Refnums that travel by the name of their object.
class IReferenceManagerForTDCore {
public:
    virtual int32_t ResourceObjNameLength(const void* refnum) { return 0; }
    virtual MgErr CopyRsrcObjNameToStr(const void* refnum, void* string, int32_t declaredSize) { return kNotSupportedErr; }
    virtual void FlattenRsrcObjName(const void* refnum, JQDataWriter* writer) { writer->WriteU32(0); }

protected:
    ~IReferenceManagerForTDCore() = default;
};

// Refnums of sessions.
class IObjectManagerForTDCore {
public:
    virtual MgErr GMCookieToSesn(const void* refnum, uint32_t* session, int32_t flags) { return kNotSupportedErr; }
    // The size of what the object adds to its name in flattened data, which is also written if asked for.
    virtual int32_t GMFlatRefnumDataSizeFlatten(const TDR& type, const void* refnum, int32_t write, DSHeader* dataSpace,
                                                JQDataWriter* writer, int32_t mode)
    {
        return 0;
    }
    virtual bool OMIsParent(const TDROMId& parent, const TDROMId& child) { return false; }  // of the classes
    virtual TDROMId OMGetFirstParent(const TDROMId& id) { return TDROMId(); }               // null: none

protected:
    ~IObjectManagerForTDCore() = default;
};

// The classes of the application's own objects, by their codes.
class IJQObjectManagerForTDCore {
public:
    virtual bool IsJQObjClassSupportedInVersion(uint32_t version, int16_t classCode) { return true; }
    virtual bool JQClassHasSubType(int32_t classCode) { return false; }  // whether its refnums can differ within the class
    virtual bool JQClassInheritsFrom(int32_t classCode, int32_t baseCode) { return classCode == baseCode; }  // also from itself
    virtual const void* GetJQObjInfo(int16_t classCode) { return nullptr; }  // null: an unknown class
    virtual bool IsControlClass(int32_t classCode) { return false; }

protected:
    ~IJQObjectManagerForTDCore() = default;
};
