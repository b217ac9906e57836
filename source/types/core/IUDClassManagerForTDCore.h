// The functions that the types of class instances need from the class manager, which owns the data. A datum is a
// reference to an instance; null stands for an instance of the class that all others descend from. The default
// implementations behave as if there were no classes.
#pragma once
#include "components/Component.h"
#include "types/core/descriptors/QualifiedName.h"
#include "types/core/descriptors/StaticTD.h"

class TDROMId;

class IUDClassManagerForTDCore {
public:
    // For loaded classes. Each class also counts as its own parent.
    virtual bool IsParent(const TDROMId& parent, const TDROMId& child) { return false; }
    // Gives the present name, as the class may have been renamed.
    virtual bool GetCurrentName(const TDROMId& id, QualifiedName* name) { return false; }
    virtual int32_t DefinedType(const TDROMId& id, Bool32 fallback) { return fallback; }
    // Returns whether this is the cluster in which a probe shows the data of the class.
    virtual bool MatchesProbe(const TDROMId& id, const TDR& cluster) { return false; }

    // For data of a type. If the class of the type isn't loaded, these functions load it.
    virtual MgErr TakeDefault(const TDR& classType, void* datum) { return kNotFoundErr; }  // the datum must be null; it gets a copy
    virtual MgErr ResetToDefaultData(const TDR& classType, void* datum) { return kNotFoundErr; }
    // Skips the data if `datum` is null.
    virtual MgErr ReadData(const TDR& classType, JQDataReader* reader, OrNull<void*> datum) { return kNotFoundErr; }
    virtual MgErr WriteData(const TDR& classType, JQDataWriter* writer, const void* datum) { return kNotFoundErr; }
    virtual int32_t FlatDataSize(const TDR& classType, JQDataWriter* writer, OrNull<const void*> datum) { return 0; }
    virtual MgErr CopyData(const TDR& classType, const void* source, void* destination, OrNull<const JQContext*> context) { return kNotFoundErr; }
    // Converts to an instance of another class, or to the cluster for a probe.
    virtual MgErr CopyDataConvert(const TDR& classType, const TDR& destinationTD, const void* source, void* destination, ConvertFlags flags)
    {
        return kNotFoundErr;
    }

    // Releases an instance of any class.
    virtual void Release(void* datum, bool mayCloseClass) {}  // sets the datum to null
    virtual int32_t ShrinkData(const TDR& classType, void* datum) { return 0; }  // returns the number of bytes released
    // Returns the type of the instance's actual class, which may be a descendant of the declared one. The class owns
    // the type. Returns the null type for a null datum.
    virtual const TDR& GetTypeOfInstance(const void* datum) { return GNullTD(); }
};
