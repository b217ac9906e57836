// What the types of class instances ask of the classes: these own the data. A datum is a reference to an instance, and null
// is one of the class that all others descend from. Without classes, no class is found.
#pragma once
#include "components/Component.h"
#include "types/core/descriptors/QualifiedName.h"
#include "types/core/descriptors/StaticTD.h"

class TDROMId;

class IUDClassManagerForTDCore {
public:
    // Of classes that are loaded. A class is its own parent.
    virtual bool IsParent(const TDROMId& parent, const TDROMId& child) { return false; }
    virtual bool GetCurrentName(const TDROMId& id, QualifiedName* name) { return false; }  // it may have been renamed
    virtual int32_t DefinedType(const TDROMId& id, Bool32 fallback) { return fallback; }
    // Whether a cluster is what a probe shows of the class's data.
    virtual bool MatchesProbe(const TDROMId& id, const TDR& cluster) { return false; }

    // Data of a type, whose class is loaded when it is not.
    virtual MgErr TakeDefault(const TDR& classType, void* datum) { return kNotFoundErr; }  // which was null; a copy of its own
    virtual MgErr ResetToDefaultData(const TDR& classType, void* datum) { return kNotFoundErr; }
    virtual MgErr ReadData(const TDR& classType, JQDataReader* reader, OrNull<void*> datum) { return kNotFoundErr; }  // null: passes over it
    virtual MgErr WriteData(const TDR& classType, JQDataWriter* writer, const void* datum) { return kNotFoundErr; }
    virtual int32_t FlatDataSize(const TDR& classType, JQDataWriter* writer, OrNull<const void*> datum) { return 0; }
    virtual MgErr CopyData(const TDR& classType, const void* source, void* destination, OrNull<const JQContext*> context) { return kNotFoundErr; }
    // Into a datum of another class, or into the cluster of a probe.
    virtual MgErr CopyDataConvert(const TDR& classType, const TDR& destinationTD, const void* source, void* destination, ConvertFlags flags)
    {
        return kNotFoundErr;
    }

    // Any datum, whatever its class.
    virtual void Release(void* datum, bool mayCloseClass) {}  // leaves null
    virtual int32_t ShrinkData(const TDR& classType, void* datum) { return 0; }  // the bytes released
    // Of the class that the instance really has, which keeps it; null for a null datum.
    virtual const TDR& GetTypeOfInstance(const void* datum) { return GNullTD(); }
};
