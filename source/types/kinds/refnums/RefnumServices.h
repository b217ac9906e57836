// What the descriptors of refnums need of the managers behind the objects that refnums stand for. Start-up
// installs them through TDHooks.h before any refnum is touched. The answers here are right for an engine that has
// no such objects.
#pragma once
#include "types/core/TDHooks.h"
#include "types/core/variants/JQDataWriter.h"
#include "types/kinds/containers/DeclaredSize.h"
#include "types/kinds/refnums/TDOMId.h"

struct DSHeader;

// Refnums that travel by the name of their object.
class IReferenceManagerForTDCore {
public:
    virtual int32_t ResourceObjNameLength(OrNull<const void*> refnumDatum) { return 0; }
    virtual MgErr CopyRsrcObjNameToStr(const void* refnumDatum, void* stringDatum, DeclaredSize declaredSize) { return kNotSupportedErr; }
    virtual void FlattenRsrcObjName(OrNull<const void*> refnumDatum, JQDataWriter* writer) { writer->WriteU32(0); }

protected:
    ~IReferenceManagerForTDCore() = default;
};

// How far refnum types of one class may differ and still be wired to each other.
enum ClassMatch : int32_t {
    kMatchAny = 0,
    kMatchFamily = 1,   // one class descends from the other
    kMatchUnknown = 2,  // nobody knows the class
    kMatchParents = 3,  // only to a parent
};

// Refnums of sessions.
class IObjectManagerForTDCore {
public:
    // A session that the caller opened gets a refnum of that type.
    virtual MgErr GMRegisterSesnTDR(uint32_t session, void* refnumDatum, const TDR& type) { return kNotSupportedErr; }
    virtual MgErr GMCookieToSesn(OrNull<const void*> refnumDatum, uint32_t* session, ConvertFlags flags) { return kNotSupportedErr; }
    // The size of what the object adds to its name in flattened data, which is also written if asked for.
    virtual int32_t GMFlatRefnumDataSizeFlatten(const TDR& type, const void* refnumDatum, Bool32 write, OrNull<DSHeader*> dataSpace,
                                                OrNull<JQDataWriter*> writer, int32_t writerMode)
    {
        return 0;
    }
    virtual MgErr GMFlatRefnumDataUnflatten(const TDR& type, void* refnumDatum, JQDataReader* reader) { return kNoErr; }

    // The classes.
    virtual bool OMProviderExists(const TDROMId& id) { return false; }
    virtual int32_t OMMatchExactTD(const TDROMId& id) { return kMatchUnknown; }
    virtual bool OMIsParent(const TDROMId& parent, const TDROMId& child) { return false; }
    virtual bool DAZuGenIsParentChild(const TDROMId& a, const TDROMId& b) { return false; }  // either way round
    virtual TDROMId OMGetFirstParent(const TDROMId& id) { return TDROMId(); }                // null: none
    virtual bool OMHasImplementsRelation(const TDR& a, const TDR& b) { return false; }
    virtual bool OMIsGenClassRefnumTermHidden(const TDROMId& id) { return false; }

protected:
    ~IObjectManagerForTDCore() = default;
};

// The classes of the application's own objects, by their codes.
class IJQObjectManagerForTDCore {
public:
    virtual bool IsJQObjClassSupportedInVersion(uint32_t version, JQObjClassCode classId) { return true; }
    virtual bool JQClassHasSubType(int32_t classId) { return false; }  // whether its refnums can differ within the class
    virtual bool JQClassInheritsFrom(int32_t classId, int32_t baseClassId) { return classId == baseClassId; }  // also from itself
    virtual const void* GetJQObjInfo(JQObjClassCode classId) { return nullptr; }  // null: an unknown class
    virtual bool IsControlClass(int32_t classId) { return false; }

protected:
    ~IJQObjectManagerForTDCore() = default;
};
