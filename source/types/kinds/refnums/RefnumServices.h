// What the descriptors of refnums need from the managers of the objects that refnums stand for. Start-up installs the
// managers through TDHooks.h before any refnum is used. The default implementations here suit an engine without such
// objects.
#pragma once
#include "types/core/TDHooks.h"
#include "types/core/variants/JQDataWriter.h"
#include "types/kinds/containers/DeclaredSize.h"
#include "types/kinds/refnums/TDOMId.h"

struct DSHeader;

// For refnums that are flattened as the name of their object.
class IReferenceManagerForTDCore {
public:
    virtual int32_t ResourceObjNameLength(OrNull<const void*> refnumDatum) { return 0; }
    virtual MgErr CopyRsrcObjNameToStr(const void* refnumDatum, void* stringDatum, DeclaredSize declaredSize) { return kNotSupportedErr; }
    virtual void FlattenRsrcObjName(OrNull<const void*> refnumDatum, JQDataWriter* writer) { writer->WriteU32(0); }

protected:
    ~IReferenceManagerForTDCore() = default;
};

// How far two refnum types of one class may differ and still be wired to each other.
enum ClassMatch : int32_t {
    kMatchAny = 0,
    kMatchFamily = 1,   // one class descends from the other
    kMatchUnknown = 2,  // the class is unknown
    kMatchParents = 3,  // only a wire to a parent class is allowed
};

// For refnums of sessions.
class IObjectManagerForTDCore {
public:
    // Registers a session that the caller opened, and stores a refnum of this type for it.
    virtual MgErr GMRegisterSesnTDR(uint32_t session, void* refnumDatum, const TDR& type) { return kNotSupportedErr; }
    virtual MgErr GMCookieToSesn(OrNull<const void*> refnumDatum, uint32_t* session, ConvertFlags flags) { return kNotSupportedErr; }
    // Returns the size of the data that the object adds to its name when flattened. Also writes them if `write` is
    // true.
    virtual int32_t GMFlatRefnumDataSizeFlatten(const TDR& type, const void* refnumDatum, Bool32 write, OrNull<DSHeader*> dataSpace,
                                                OrNull<JQDataWriter*> writer, int32_t writerMode)
    {
        return 0;
    }
    virtual MgErr GMFlatRefnumDataUnflatten(const TDR& type, void* refnumDatum, JQDataReader* reader) { return kNoErr; }

    // Relations between the classes.
    virtual bool OMProviderExists(const TDROMId& id) { return false; }
    virtual int32_t OMMatchExactTD(const TDROMId& id) { return kMatchUnknown; }
    virtual bool OMIsParent(const TDROMId& parent, const TDROMId& child) { return false; }
    virtual bool DAZuGenIsParentChild(const TDROMId& a, const TDROMId& b) { return false; }  // true whichever of the two is the parent
    virtual TDROMId OMGetFirstParent(const TDROMId& id) { return TDROMId(); }                // null if there is none
    virtual bool OMHasImplementsRelation(const TDR& a, const TDR& b) { return false; }
    virtual bool OMIsGenClassRefnumTermHidden(const TDROMId& id) { return false; }

protected:
    ~IObjectManagerForTDCore() = default;
};

// The classes of the application's own objects, identified by their codes.
class IJQObjectManagerForTDCore {
public:
    virtual bool IsJQObjClassSupportedInVersion(uint32_t version, int16_t classId) { return true; }
    // Returns whether refnums of the class can have different subtypes.
    virtual bool JQClassHasSubType(int32_t classId) { return false; }
    // Each class also inherits from itself.
    virtual bool JQClassInheritsFrom(int32_t classId, int32_t baseClassId) { return classId == baseClassId; }
    virtual const void* GetJQObjInfo(int16_t classId) { return nullptr; }  // null for an unknown class
    virtual bool IsControlClass(int32_t classId) { return false; }

protected:
    ~IJQObjectManagerForTDCore() = default;
};
