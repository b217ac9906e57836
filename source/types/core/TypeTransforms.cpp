/*
 * Rewrites types: it strips typedefs and labels, evens out small differences, lifts fixed sizes,
 * drops fixed-point ranges and renames typedefs. Functions that take a const TDR work on a
 * writable copy and check it in at the end; those that take a TDW change it in place. Apart from
 * renaming, which uses Traverse, the recursion runs through ChangeElement, ChangeElements and
 * ChangeContainedType, so each transform only decides which kinds of type to enter.
 */
#include "types/core/TypeTransforms.h"
#include "types/core/descriptors/TDAttributes.h"
#include "types/core/descriptors/TDTraverse.h"
#include "types/kinds/containers/TDArrayBase.h"
#include "types/kinds/containers/TDBlock.h"
#include "types/kinds/containers/TDFunction.h"
#include "types/kinds/numbers/TDFixedPoint.h"
#include "types/kinds/numbers/TDVoid.h"
#include "types/kinds/refnums/TDContainerRefnum.h"
#include "types/kinds/texts/TDStringBase.h"
#include <algorithm>
#include <new>

// Turns an error of any code into std::bad_alloc. Callers of the transforms that use it must
// expect the exception, and a type changed in place may then be only partly changed.
static void MustSucceed(MgErr err)
{
    if (err)
        throw std::bad_alloc();
}

// Each function calls change(element) for the direct elements of a type and stores the changed
// elements. Returns true if any call returned true.

template <class Change> static bool ChangeElement(TDWSingleContainer td, Change change)
{
    TDW element = td.GetEltTD();
    const bool changed = change(element);
    // The callback runs even if there is no element, but a missing element is not stored back.
    if (element)
        MustSucceed(td.SetEltTD(element.View()));
    return changed;
}

template <class Change> static bool ChangeElements(TDWMultiContainer td, Change change)
{
    bool changed = false;
    for (uint32_t i = 0; i < td.GetNumElts(); i++) {
        TDW element = td.GetEltTD(i);
        // The |= makes the callback run for each element. A short-circuiting || would stop
        // changing elements after the first true.
        changed |= change(element);
        MustSucceed(td.ReplaceEltTDAt(element.View(), i));
    }
    return changed;
}

template <class Change> static bool ChangeContainedType(TDWContainerRefnum td, Change change)
{
    TDW contained = TDRContainerRefnum(td.GetTDImpPtr()).GetContainedType().CloneOrCheckOut();
    // A refnum without a contained type is left alone, and the callback isn't called.
    if (!contained)
        return false;
    const bool changed = change(contained);
    MustSucceed(td.SetContainedType(contained.View()));
    return changed;
}

static bool IsStrictRefnum(const TDW& td) { return td.IsJQObjStrictKQRef() || td.IsJQObjStrictControlRef(); }

// Typedefs

static bool RemoveFromParts(TDW& td, bool removeNames, bool voidObjectRefnums)
{
    const auto remove = [=](TDW& part) { return RemoveTypeDefsInPlace(part, removeNames, voidObjectRefnums); };
    if (td.IsArray() || td.IsArrayDataPtr() || td.IsPtrTo())
        return ChangeElement(TDWSingleContainer(td), remove);
    if (td.IsClust() || td.IsFunction())
        return ChangeElements(TDWMultiContainer(td), remove);
    // The comma expression returns false, so replacing the contained type by void doesn't count as
    // removing a typedef. This test must precede the next one, which would enter the contained
    // type instead.
    if (IsStrictRefnum(td) && voidObjectRefnums)
        return ChangeContainedType(TDWContainerRefnum(td), [](TDW& part) { return part = GetVoidTD().CloneOrCheckOut(), false; });
    return (td.IsDataLogRef() || IsStrictRefnum(td)) && ChangeContainedType(TDWContainerRefnum(td), remove);
}

bool RemoveTypeDefsInPlace(TDW& td, bool removeNames, bool voidObjectRefnums)
{
    // Read before ClearTypedef, since the answer is needed for the result.
    const bool wasTypedef = td.IsTypedef();
    if (wasTypedef)
        td.ClearTypedef();
    const bool removed = RemoveFromParts(td, removeNames, voidObjectRefnums);
    if (removeNames)
        td.ClearName();
    // Reports typedefs only. Cleared labels and refnums turned to void don't show in the result.
    return wasTypedef || removed;
}

bool RemoveTypeDefs(const TDR& td, TDR* result, bool removeNames, bool voidObjectRefnums)
{
    // Descriptors are shared, so the change is made on a copy that is checked in afterwards.
    // *result is set even when the function returns false, because labels may have been removed
    // all the same.
    TDW copy = td.CloneOrCheckOut();
    const bool removed = RemoveTypeDefsInPlace(copy, removeNames, voidObjectRefnums);
    *result = copy.CheckIn();
    return removed;
}

// Differences that users don't notice

static void TrimLabel(TDW& td)
{
    constexpr std::string_view kSpace = " \t\n\f\r\b";
    std::string label;
    if (!td.HasName() || td.GetName(label))
        return;
    // For " ab " start is 1 and the last other character is at 2, so 2 + 1 - 1 = 2 characters
    // remain: "ab". If the label is all space, both searches return npos: start becomes the size,
    // npos + 1 wraps to 0, and substr gives an empty text.
    const size_t start = std::min(label.find_first_not_of(kSpace), label.size());
    const std::string trimmed = label.substr(start, label.find_last_not_of(kSpace) + 1 - start);
    if (trimmed != label)
        MustSucceed(td.SetName(trimmed));
}

static void ClearTypedefFlags(TDW& td)
{
    const TDRTypedef old = td.GetTypedef();
    if (!td.IsTypedef() || !old.GetFlags())
        return;
    // Attributes are shared too, so a new one with flags 0 takes over the name and the path, and
    // the old one stays as it is.
    TDWTypedef plain(old.GetQualifiedName(), 0);
    if (old.GetPath())
        MustSucceed(plain.SetPath(old.GetPath()));
    MustSucceed(td.SetTypedef(TDRTypedef(plain)));
}

static void KeepWhatCallersSee(TDWFunction function)
{
    constexpr TerminalFlags kSeen = kTerminalOutput | kTerminalRequired | kTerminalDynamicDispatch;
    for (const FunctionFlags flag : {kFunctionFlag0100, kFunctionFlag0200, kFunctionFlag0400, kFunctionExtraWords})
        function.SetFunctionFlag(flag, false);
    const TDRFunction pane(function.GetTDImpPtr());
    // Keeps the three flags in kSeen and clears the others. A terminal with kTerminalOutput and a
    // flag outside kSeen keeps just kTerminalOutput.
    for (uint32_t i = 0; i < pane.NumTerminals(); i++)
        MustSucceed(function.SetTerminalFlags(pane.GetTerminalFlags(i) & kSeen, i));
}

void NormalizeTDW(TDW& td)
{
    // The true only satisfies the helpers, which expect a bool; nothing here uses their result.
    const auto normalize = [](TDW& part) { return NormalizeTDW(part), true; };
    ClearTypedefFlags(td);
    TrimLabel(td);
    if (td.IsArray() || td.IsArrayDataPtr() || td.IsRepeatedBlock())
        ChangeElement(TDWSingleContainer(td), normalize);
    else if (td.IsClust() || td.IsFunction())
        ChangeElements(TDWMultiContainer(td), normalize);
    else if (td.IsDataLogRef() || td.IsJQObjStrictKQRef())
        ChangeContainedType(TDWContainerRefnum(td), normalize);
    if (td.IsFunction())
        KeepWhatCallersSee(TDWFunction(td));
}

// Sizes

static bool UnboundString(TDWStringBase string)
{
    const bool bounded = TDRStringBase(string.GetTDImpPtr()).GetSize() != kVariableSize;
    if (bounded)
        string.SetSize(kVariableSize);
    return bounded;
}

static bool UnboundDimensions(TDWArrayBase array)
{
    bool bounded = false;
    for (uint32_t i = 0; i < array.GetNumDims(); i++) {
        // The old size is checked before it is overwritten. For sizes of 3 and kVariableSize, the
        // first makes bounded true and the second leaves it so.
        bounded |= array.Imp()->GetDimSize(i) != kVariableSize;
        MustSucceed(array.SetDimSize(i, kVariableSize));
    }
    return bounded;
}

static bool Unbound(TDW& td)
{
    if (td.IsString() || td.IsTag())
        return UnboundString(TDWStringBase(td));
    if (td.IsClust())
        return ChangeElements(TDWMultiContainer(td), Unbound);
    // A repeat count of 0 returns false without entering the element. The count itself is never
    // changed.
    if (td.IsRepeatedBlock())
        return TDWRepeatedBlock(td).GetRepeatCount() && ChangeElement(TDWSingleContainer(td), Unbound);
    if (!td.IsArray() || td.IsArrayInterface())
        return false;
    const bool bounded = UnboundDimensions(TDWArrayBase(td));
    // ChangeElement must stand on the left: with bounded first, an array of fixed size would skip
    // its element, and a bounded string inside it would keep its size.
    return ChangeElement(TDWSingleContainer(td), Unbound) || bounded;
}

bool MakeTDUnbounded(const TDR& td, OrNull<TDR*> result)
{
    TDW copy = td.CloneOrCheckOut();
    const bool bounded = Unbound(copy);
    // Without a bound the caller gets the original descriptor back, not the copy. A null result
    // just asks the question.
    if (result)
        *result = bounded ? copy.CheckIn() : td;
    return bounded;
}

// Ranges

static bool RemoveRange(TDW& td)
{
    if (td.IsClust())
        return ChangeElements(TDWMultiContainer(td), RemoveRange);
    if (td.IsArray() && !td.IsArrayInterface())
        return ChangeElement(TDWSingleContainer(td), RemoveRange);
    TDWFixedPoint number(td);
    if (!number)
        return false;
    const TDFixedPointImp& old = *number.Imp();
    // `old` refers to the descriptor that SetEncoding is about to change, so the overflow setting
    // is saved first and set again afterwards.
    const bool hasOverflowStatus = old.IncludesOverflowStatus();
    number.SetEncoding(old.IsSigned(), int32_t(old.WordLength()), old.IntegerWordLength(), kFXPInvalidPartLength);
    number.SetIncludeOverflowStatus(hasOverflowStatus);
    // True for any fixed-point number, even one that had no range of its own.
    return true;
}

TDR RemoveFXPRangeAndDelta(const TDR& tdOrNone)
{
    TDW copy = tdOrNone.CloneOrCheckOut();
    // A type without fixed-point numbers in the places that RemoveRange enters comes back as the
    // original descriptor.
    return RemoveRange(copy) ? copy.CheckIn() : tdOrNone;
}

// Names of typedefs

struct TypedefNames {
    const QualifiedName &oldName, &newName;
};

static TDTraverseValue RenameOne(TDW& td, void* data, bool&)
{
    const TypedefNames& names = *static_cast<const TypedefNames*>(data);
    const TDRTypedef typedefAttr = td.GetTypedef();
    // Compare returns 0 for equal names, so any other value means a different typedef, and the
    // traversal goes on.
    if (!td.IsTypedef() || typedefAttr.GetQualifiedName().Compare(names.oldName))
        return kTDTraverseOn;
    // Builds a new attribute with the old flags and path. The type gets it only in the last step,
    // so a failure before that leaves its old typedef in place.
    TDWTypedef renamed(names.newName, typedefAttr.GetFlags());
    if (!renamed.GetImpPtr() || (typedefAttr.GetPath() && renamed.SetPath(typedefAttr.GetPath())))
        return kMemErr;
    return td.SetTypedef(TDRTypedef(renamed));
}

MgErr RenameTypedefInType(TDW& td, const QualifiedName& oldName, const QualifiedName& newName)
{
    // Holds references to the caller's names, which is enough because it is used only during this
    // call.
    TypedefNames names{oldName, newName};
    return td.Traverse(RenameOne, &names, TDWShouldRecurse_Always);
}
