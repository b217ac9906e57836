#include "core/memory/MemoryManager.h"
#include "objects/RefObject.h"
#include "types/core/variants/JQDataWriter.h"
#include "types/kinds/containers/DataCopy.h"
#include "types/kinds/refnums/RefnumServices.h"
#include <string_view>

bool IsReallyUnnamedObj(OrNull<const RefObject*> object) { return !object || LHStrLen(object->name) <= 0; }

bool IsUnnamedObj(OrNull<const RefObject*> object)
{
    return IsReallyUnnamedObj(object) ||
           std::string_view(reinterpret_cast<const char*>(LHStrBuf(object->name)), LHStrLen(object->name)).starts_with("_unnamedTask<");
}

// Call with the mutex held.
static LStrHandle NameOf(OrNull<const RefObject*> refnum) { return RefObjLookupRefnum(refnum, kLockIsHeld) ? refnum->name : nullptr; }

static int32_t CompareNames(LStrHandle a, LStrHandle b, bool caseSensitive, bool reverse)
{
    if (reverse)
        std::swap(a, b);
    return caseSensitive ? LHStrCmp(a, b) : LHStrCaseCmp(a, b);
}

int32_t ResourceObjNameCmp(OrNull<const RefObject*> a, OrNull<const RefObject*> b, bool caseSensitive, bool reverse)
{
    const ThMutexHolder hold(gRefObjMutex);
    return CompareNames(NameOf(a), NameOf(b), caseSensitive, reverse);
}

int32_t ResourceObjNameStrCmp(OrNull<const RefObject*> object, OrNull<LStrHandle> text, bool caseSensitive, bool reverse)
{
    const ThMutexHolder hold(gRefObjMutex);
    return CompareNames(NameOf(object), text, caseSensitive, reverse);
}

int32_t ResourceObjNameSubStrCmp(OrNull<const RefObject*> object, OrNull<ConstPStr> text, bool caseSensitive, bool reverse)
{
    struct {
        int32_t cnt;
        uint8_t str[255];
    } copy;
    auto* longText = reinterpret_cast<LStr*>(&copy);
    PToLStr(text, longText);
    return ResourceObjNameStrCmp(object, &longText, caseSensitive, reverse);
}

MgErr CopyRsrcObjNameToStr(OrNull<const RefObject*> object, LStrHandle* text, int32_t maxLengthOrAll)
{
    if (!text)
        return kArgErr;
    const ThMutexHolder hold(gRefObjMutex);
    if (!RefObjLookupRefnum(object, kLockIsHeld))
        return DSDisposeHandleAndClear(text);
    return maxLengthOrAll == -1 ? DSCopyHandle(text, object->name) : CopyBndFixString(object->name, text, maxLengthOrAll);
}

int32_t ResourceObjNameLengthEx(OrNull<const RefObject*> object, bool reallyUnnamedOnly)
{
    const ThMutexHolder hold(gRefObjMutex);
    if (!RefObjLookupRefnum(object, kLockIsHeld) || (!reallyUnnamedOnly && IsUnnamedObj(object)))
        return 0;
    return LHStrLen(object->name);
}

int32_t ResourceObjNameLength(OrNull<const RefObject*> object) { return ResourceObjNameLengthEx(object, false); }

void FlattenRsrcObjName(OrNull<const RefObject*> object, JQDataWriter* writer)
{
    const ThMutexHolder hold(gRefObjMutex);
    const LStrHandle name = NameOf(object);
    writer->WriteLStr(name && !IsUnnamedObj(object) ? *name : nullptr);
}

// -- Functions for the types, which pass the address of a refnum

static constinit struct : IReferenceManagerForTDCore {
    int32_t ResourceObjNameLength(OrNull<const void*> refnumDatum) override { return ::ResourceObjNameLength(ObjectAt(refnumDatum)); }
    MgErr CopyRsrcObjNameToStr(const void* refnumDatum, void* stringDatum, DeclaredSize declaredSize) override
    {
        return refnumDatum ? ::CopyRsrcObjNameToStr(ObjectAt(refnumDatum), static_cast<LStrHandle*>(stringDatum), declaredSize) : kArgErr;
    }
    void FlattenRsrcObjName(OrNull<const void*> refnumDatum, JQDataWriter* writer) override { ::FlattenRsrcObjName(ObjectAt(refnumDatum), writer); }
} gNamesForTypes;

IReferenceManagerForTDCore* GetReferenceManagerForTDCore() { return &gNamesForTypes; }
