/*
 * Copies names and user data out of session refnum types, tag types and refnums that are tags, and
 * puts changed ones back. The readers collect an error from each step and hand it to OrEmptyAll,
 * so a caller gets either all outputs or none. The writers edit a writable copy and store it last,
 * without OrEmpty, so a failed edit leaves the variant alone. Refnums go through ChangeRefnumType,
 * which keeps the value, while plain tags use ChangeType, which resets it.
 */
#include "services/variants/TypeEditing.h"
#include "types/kinds/refnums/TDSessionRefnums.h"

static MgErr CopyName(OrNull<const char*> name, OrNull<LStrHandle*> text) { return CToLHStr(name ? name : "", text); }

static MgErr CopyUserData(OrNull<const JqVariant*> data, JqVariant** slot)
{
    return CodeOf([&] { return CopyJqVariant(data, slot, nullptr); });
}

// Clears all outputs if there is an error, and returns the error.
static MgErr OrEmptyAll(MgErr err, std::initializer_list<LStrHandle*> names, OrNull<JqVariant**> data)
{
    // Needed when a later step fails: a class name copied before the user data failed would
    // otherwise remain in the caller's variable.
    for (LStrHandle* name : names)
        if (err)
            DSDisposeHandleAndClear(name);
    return OrEmpty(data, err);
}

// -- Refnums

static const char* KindNameOf(const TDRIOBaseDAZu& id)  // returns null if such refnums have no kind name
{
    if (id.IsUserDefinedDAZu()) {
        const char* const name = TDRUserDefinedDAZu(id).GetUDKindName();
        // An unnamed user-defined kind must give an empty text here, because null tells CopyNames
        // that the refnum is of the wrong sort.
        return name ? name : "";
    }
    if (id.IsIOOMId())
        return id.GetKind() == kRefOcul ? "OCUL" : id.GetKind() == kRefVisa ? "VISA" : nullptr;
    return id.IsIVIOMId() ? "IVI" : nullptr;
}

static MgErr CopyNames(const TDRIOBaseDAZu& id, OrNull<LStrHandle*> className, OrNull<LStrHandle*> kindName)
{
    const char* const kind = KindNameOf(id);
    // The kind is settled first, so a refnum without a kind name fails before the class name is
    // copied.
    const MgErr err = kind ? CopyName(kind, kindName) : kArgErr;
    return err ? err : CopyName(id.GetIOClassName(), className);
}

MgErr GVariantTDR_GetUserDefinedRefnumInfo(FilledSlot sessionRefnumSlot, LStrHandle* className, LStrHandle* kindName,
                                           JqVariant** userData)
{
    if (!sessionRefnumSlot || !className || !kindName || !userData)
        return kArgErr;
    const TDRRCRefnum type(TypeInSlot(sessionRefnumSlot));
    MgErr err = CopyNames(type.GetIOBaseDAZu(), className, kindName);
    if (!err)
        err = CopyUserData(type.GetUserData(), userData);
    return OrEmptyAll(err, {className, kindName}, userData);
}

static MgErr SetNames(TDWRCRefnum& td, OrNull<const char*> className, OrNull<const char*> kindName)
{
    // This is a separate writable object, so the new names reach `td` only through SetDAZu at the
    // end. It is null if the refnum's id isn't a user-defined one, which gives kArgErr.
    TDWUserDefinedDAZu id(td.GetDAZu());
    MgErr err = id ? id.SetIOClassName(className) : kArgErr;
    if (!err)
        err = id.SetUDKindName(kindName);
    return err ? err : td.SetDAZu(id.CheckIn());
}

// Changes the refnum type of a variant and keeps the variant's value.
template <class Writable, class Work> static MgErr ChangeRefnumType(JqVariant** slot, Work change)
{
    return CodeOf([&]() -> MgErr {
        Writable td(TypeInSlot(slot).CloneOrCheckOut());
        if (!td)
            return kArgErr;
        const MgErr err = change(td);
        // Passing the present data, where StoreType passes null, is what keeps the refnum's value.
        // `*slot` can't be null here: an empty variant has the void type, for which `td` is null
        // and the function has already returned.
        return err ? err : SetJqVariantSlotContents(slot, (*slot)->GetData(), td.CheckIn());
    });
}

MgErr GVariantTDR_ModifyUserDefinedRefnum(FilledSlot sessionRefnumSlot, OrNull<const char*> className, OrNull<const char*> kindName,
                                          JqVariant** userDataSlot)
{
    if (!sessionRefnumSlot || !userDataSlot)
        return kArgErr;
    return ChangeRefnumType<TDWRCRefnum>(sessionRefnumSlot, [&](TDWRCRefnum& td) {
        // Only the pointer to the slot was checked, so the variant in it may be null.
        const MgErr err = td.SetUserData(*userDataSlot);
        return err ? err : SetNames(td, className, kindName);
    });
}

// -- Tags

MgErr GVariantTDR_GetUserDefinedTagInfo(FilledSlot tagSlot, LStrHandle* tagClass, JqVariant** tagData)
{
    if (!tagSlot || !tagClass || !tagData)
        return kArgErr;
    const TDRUserDefinedTag type(TypeInSlot(tagSlot));
    // A tag without a class is valid and gives an empty text; only a type that isn't a tag is an
    // error.
    MgErr err = !type ? kArgErr : type.HasTagClass() ? PToLHStr(type.GetTagClass(), tagClass) : CopyName("", tagClass);
    if (!err)
        err = CopyUserData(type.GetUserData(), tagData);
    return OrEmptyAll(err, {tagClass}, tagData);
}

MgErr GVariantTDR_ModifyUserDefinedTag(FilledSlot tagSlot, OrNull<const char*> tagClass, JqVariant** tagDataSlot)
{
    if (!tagSlot || !tagDataSlot)
        return kArgErr;
    return ChangeType<TDWUserDefinedTag>(tagSlot, [&](TDWUserDefinedTag& td) {
        const MgErr err = td.SetTagClass(tagClass);
        return err ? err : td.SetUserData(*tagDataSlot);
    });
}

// -- Refnums that are tags

MgErr GVariantTDR_GetUserDefinedTagRefnumInfo(FilledSlot tagRefnumSlot, LStrHandle* className, LStrHandle* kindName,
                                              JqVariant** tagData)
{
    if (!tagRefnumSlot || !className || !kindName || !tagData)
        return kArgErr;
    const TDRUserDefinedTagRefnum type(TypeInSlot(tagRefnumSlot));
    MgErr err = CopyNames(type.GetIOBaseDAZu(), className, kindName);
    // The refnum has no user data of its own here; they belong to the tag type inside it.
    if (!err)
        err = CopyUserData(type.GetTagTD().GetUserData(), tagData);
    return OrEmptyAll(err, {className, kindName}, tagData);
}

MgErr GVariantTDR_ModifyUserDefinedTagRefnum(FilledSlot tagRefnumSlot, OrNull<const char*> className, OrNull<const char*> kindName,
                                             JqVariant** tagDataSlot)
{
    if (!tagRefnumSlot || !tagDataSlot)
        return kArgErr;
    return ChangeRefnumType<TDWUserDefinedTagRefnum>(tagRefnumSlot, [&](TDWUserDefinedTagRefnum& td) {
        // The tag type is nested in the refnum type, so it needs a writable copy of its own. Its
        // changes count only once SetTagTD has put the checked-in tag back into `td`, which
        // ChangeRefnumType then stores.
        TDWTagBase tag(TDR(td.Imp()->GetTagTD()).CloneOrCheckOut());
        MgErr err = tag.SetUserData(*tagDataSlot);
        if (!err)
            err = td.SetTagTD(tag.CheckIn());
        return err ? err : SetNames(td, className, kindName);
    });
}
