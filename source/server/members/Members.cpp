#include "server/members/Members.h"
#include "core/DebugStream.h"
#include "objects/JQObjClasses.h"
#include "server/methods/AppMethodTable.h"
#include "server/methods/JQTargetMethods.h"
#include "server/methods/KQMethodTable.h"
#include "server/properties/AppProperties.h"
#include "server/properties/JQTargetProperties.h"
#include "server/properties/KQProperties.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"
#include "types/kinds/refnums/TDJQObjRefnum.h"

// Flags for members of panel objects. The host that shows the panel knows these objects, and whether a value is a reference to another
// object.
constexpr MemberFlags kOfPanel = kUsual | kHandsOutRefs;

// -- Properties

PropertyFacts FindProperty(int32_t classId, uint32_t property)
{
    if (JQObjClassInherits(classId, kClassUnit))
        return FindKQProperty(property);
    if (classId == kClassApplication)
        return FindAppProperty(property);
    if (classId == kClassTarget)
        return FindJQTargetProperty(property);
    const Reason why = FindPropertyOwner(classId, property) ? kIsDone : kNowhere;
    return {property, nullptr, kOfPanel, why, why};
}

// Follows a path of properties: each value on the way is the object that has the next property.
static PropertyFacts FollowPath(int32_t classId, OrNull<const uint32_t*> path)
{
    const uint32_t count = path ? path[0] : 0;
    for (uint32_t i = 1; i < count; i++)
        classId = TDRJQObjRefnum(FindProperty(classId, path[i]).TypeFor(true)).GetClassID();
    const PropertyFacts none{0, nullptr, kUsual, kNowhere, kNowhere};
    const PropertyFacts found = count ? FindProperty(classId, path[count]) : none;
    if (!found.Exists())
        DBG_REPORT(kDWarnInternal, "Property not found for the class");
    return found;
}

PropertyFacts FindProperty(int32_t classId, const JQObjParamRec& entry)
{
    return entry.flags & kParamHasPath ? FollowPath(classId, entry.path) : FindProperty(classId, entry.id);
}

uint64_t FlagsOf(const PropertyFacts& property, const JQObjParamRec& entry)
{
    if (!property.type && entry.flags & (kParamHasOwnFlags | kParamHasOwnFlagsAndDescriptor))
        return uint64_t(entry.ownFlagsHigh) << 32 | entry.ownFlagsLow;
    return property.Exists() ? uint64_t(property.flags) : ~uint64_t(0);
}

uint64_t GetEntryPropFlags(int32_t classId, const JQObjParamRec& entry) { return FlagsOf(FindProperty(classId, entry), entry); }

bool AnyAttrFlag(int32_t classId, PropertyVector vector, MemberFlags mask)
{
    return std::ranges::any_of(vector, [=](const JQObjParamRec& entry) { return FindProperty(classId, entry).flags & mask; });
}

bool IsLaidOutAs(const TDR& type, const TDR& other)
{
    const auto isWhole = [](const TDR& number) { return number.IsInteger() || number.IsBool(); };
    const bool differsInItems = (type.HasEnum() || other.HasEnum()) && isWhole(type) && isWhole(other) && type.DataSize() == other.DataSize();
    return differsInItems || !(type.CmpTD(other, kCmpAnyTypedef) & ~(kDiffSlight | kDiffEnumItems));
}

bool BringsOtherType(const Caller& caller, const JQObjParamRec& entry, const TDR& declaredOrNone)
{
    return !caller.isLocal && declaredOrNone && entry.data && !IsLaidOutAs(entry.type, declaredOrNone);
}

const TDR& TypeOfProperty(int32_t classId, const JQObjParamRec& entry)
{
    const MemberType declared = entry.type ? nullptr : FindProperty(classId, entry).type;
    return declared ? declared() : entry.type;
}

const TDR& TypeOfParameter(const MethodFacts& method, const JQObjParamRec& entry, int32_t parameter) { return entry.type ? entry.type : method.TypeOf(parameter); }

void InitObjParamRec(JQObjParamRec* entry, uint32_t property, void* data, bool reads, int32_t classId)
{
    *entry = JQObjParamRec();
    entry->flags = reads ? kParamIsRead : kParamIsWritten;
    entry->id = property;
    entry->data = data;
    entry->type = FindProperty(classId, property).TypeFor(reads);
}

// -- Methods

MethodFacts FindMethod(int32_t classId, uint32_t method)
{
    if (JQObjClassInherits(classId, kClassUnit))
        return FindKQMethod(method);
    if (classId == kClassApplication)
        return FindAppMethod(method);
    if (classId == kClassTarget)
        return FindJQTargetMethod(method);
    return {method, {}, kOfPanel, FindMethodOwner(classId, method) ? kIsDone : kNoMethod};
}

bool BringsOtherTypes(const MethodFacts& method, const JQMethCallRec& call)
{
    const auto isOther = [&](const JQObjParamRec& entry, const TDR& declared) {
        // Where the method declares no type, e.g. for a missing result, the client may only pass void.
        return declared ? BringsOtherType(call.caller, entry, declared) : entry.data && !entry.type.IsVoid();
    };
    for (int32_t i = 0; !call.caller.isLocal && i < call.count; i++)
        if (isOther(call.parameters[i], method.TypeOf(i)))
            return true;
    return false;
}
