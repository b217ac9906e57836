#include "types/core/TypeTransforms.h"
#include "types/core/descriptors/TDAttributes.h"
#include "types/core/descriptors/TDTraverse.h"
#include "types/kinds/containers/TDContainer.h"
#include "types/kinds/numbers/TDVoid.h"
#include "types/kinds/refnums/TDContainerRefnum.h"
#include <new>

static void MustSucceed(MgErr err)
{
    if (err)
        throw std::bad_alloc();
}

static bool RemoveFromElement(TDWSingleContainer& td, bool removeNames, bool voidObjectRefnums)
{
    TDW element = td.GetEltTD();
    const bool removed = RemoveTypeDefsInPlace(element, removeNames, voidObjectRefnums);
    if (element)
        MustSucceed(td.SetEltTD(element.View()));
    return removed;
}

static bool RemoveFromElements(TDWMultiContainer& td, bool removeNames, bool voidObjectRefnums)
{
    bool removed = false;
    for (uint32_t i = 0; i < td.GetNumElts(); i++) {
        TDW element = td.GetEltTD(i);
        removed |= RemoveTypeDefsInPlace(element, removeNames, voidObjectRefnums);
        MustSucceed(td.ReplaceEltTDAt(element.View(), i));
    }
    return removed;
}

static bool RemoveFromContainedType(TDWContainerRefnum& td, bool removeNames, bool voidObjectRefnums)
{
    TDW contained = TDRContainerRefnum(td.GetTDImpPtr()).GetContainedType().CloneOrCheckOut();
    if (!contained)
        return false;
    const bool forget = voidObjectRefnums && !td.IsDataLogRef();
    const bool removed = !forget && RemoveTypeDefsInPlace(contained, removeNames, voidObjectRefnums);
    MustSucceed(td.SetContainedType(forget ? GetVoidTD() : contained.View()));
    return removed;
}

static bool RemoveFromParts(TDW& td, bool removeNames, bool voidObjectRefnums)
{
    if (td.IsArray() || td.IsArrayDataPtr() || td.IsPtrTo()) {
        TDWSingleContainer container(td);
        return RemoveFromElement(container, removeNames, voidObjectRefnums);
    }
    if (td.IsClust() || td.IsFunction()) {
        TDWMultiContainer container(td);
        return RemoveFromElements(container, removeNames, voidObjectRefnums);
    }
    if (td.IsDataLogRef() || td.IsJQObjStrictKQRef() || td.IsJQObjStrictControlRef()) {
        TDWContainerRefnum refnum(td);
        return RemoveFromContainedType(refnum, removeNames, voidObjectRefnums);
    }
    return false;
}

bool RemoveTypeDefsInPlace(TDW& td, bool removeNames, bool voidObjectRefnums)
{
    const bool wasTypedef = td.IsTypedef();
    if (wasTypedef)
        td.ClearTypedef();
    const bool removed = RemoveFromParts(td, removeNames, voidObjectRefnums);
    if (removeNames)
        td.ClearName();
    return wasTypedef || removed;
}

bool RemoveTypeDefs(const TDR& td, TDR* result, bool removeNames, bool voidObjectRefnums)
{
    TDW copy = td.CloneOrCheckOut();
    const bool removed = RemoveTypeDefsInPlace(copy, removeNames, voidObjectRefnums);
    *result = copy.CheckIn();
    return removed;
}

// Names of typedefs

struct TypedefNames {
    const QualifiedName &oldName, &newName;
};

static TDTraverseValue RenameOne(TDW& td, void* data, bool&)
{
    const TypedefNames& names = *static_cast<const TypedefNames*>(data);
    const TDRTypedef typedefAttr = td.GetTypedef();
    if (!td.IsTypedef() || typedefAttr.GetQualifiedName().Compare(names.oldName))
        return kTDTraverseOn;
    TDWTypedef renamed(names.newName, typedefAttr.GetFlags());
    if (!renamed.GetImpPtr() || (typedefAttr.GetPath() && renamed.SetPath(typedefAttr.GetPath())))
        return kMemErr;
    return td.SetTypedef(TDRTypedef(renamed));
}

MgErr RenameTypedefInType(TDW& td, const QualifiedName& oldName, const QualifiedName& newName)
{
    TypedefNames names{oldName, newName};
    return td.Traverse(RenameOne, &names, TDWShouldRecurse_Always);
}

struct TypedefSearch {
    const QualifiedName& name;
    TDR found;
};

static TDTraverseValue FindOne(const TDR& td, void* data)
{
    TypedefSearch& search = *static_cast<TypedefSearch*>(data);
    if (!td.IsTypedef() || td.GetTypedef().GetQualifiedName().Compare(search.name))
        return kTDTraverseOn;
    search.found = td;
    return 1;
}

TDR FindTypedefInType(const TDR& td, const QualifiedName& name)
{
    TypedefSearch search{name, TDR()};
    td.Traverse(FindOne, &search, TDRShouldRecurse_Always);
    return search.found;
}
