#include "server/members/MemberInfo.h"
#include "core/DebugStream.h"
#include "objects/JQObjClasses.h"
#include "server/members/MemberTypes.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/kinds/refnums/TDJQObjRefnum.h"
#include <algorithm>

// -- Flags. Few members differ from the others of their class.

constexpr uint64_t kUsualFlags = kRunsWithoutReservation | kForControlKQ | kForGlobalKQ | kForPolyKQ;
constexpr uint64_t kOfRunningFlags = kRunsWithoutReservation;  // there is nothing to run in a control or a global unit

struct FlagsOf {
    uint32_t id;
    uint64_t flags;
};

static constexpr FlagsOf kPropertyFlags[] = {
    {104, kUsualFlags | kHandsOutRefs},  // of the application
    {131, kUsualFlags | kHandsOutRefs},
    {144, kUsualFlags | kHandsOutRefs},
    {515, kUsualFlags & ~kRunsWithoutReservation},  // of units: these three change how it is compiled
    {516, kUsualFlags & ~kRunsWithoutReservation},
    {517, kUsualFlags & ~kRunsWithoutReservation},
    {554, kUsualFlags | kHandsOutRefs},
    {623, kUsualFlags | kHandsOutRefs},
    {0x5D37C00A, kUsualFlags | kHandsOutRefs},  // of targets
};

static constexpr FlagsOf kMethodFlags[] = {
    {1003, kOfRunningFlags | kRunsUnit},  // of units
    {1004, kOfRunningFlags},
    {1127, kOfRunningFlags | kRunsUnit},
    {1132, kUsualFlags | kHandsOutRefs},
    {1150, kUsualFlags | kHandsOutRefs},
    {1151, kUsualFlags | kHandsOutRefs},
    {2038, kUsualFlags | kHandsOutRefs},  // of the application
    {2066, kUsualFlags | kHandsOutRefs},
    {2069, kUsualFlags | kHandsOutRefs},
    {2078, kUsualFlags | kHandsOutRefs},
    {2305, kUsualFlags | kHandsOutRefs},
    {2317, kUsualFlags | kHandsOutRefs},
};

template <size_t kCount> static uint64_t Lookup(const FlagsOf (&table)[kCount], uint32_t id)
{
    const auto found = std::ranges::find(table, id, &FlagsOf::id);
    return found != std::end(table) ? found->flags : kUsualFlags;
}

// -- Properties

struct Property {
    bool exists = false;
    uint32_t id = 0;

    explicit Property(int32_t classId, uint32_t property) : exists(FindPropertyOwner(classId, property)), id(property) {}
    Property() = default;
};

// Each object on the way is the value of a property of the one before.
static Property FollowPath(int32_t classId, const uint32_t* path)
{
    const uint32_t count = path ? path[0] : 0;
    for (uint32_t i = 1; i < count; i++) {
        if (!FindPropertyOwner(classId, path[i])) {
            DBG_REPORT(kDWarnInternal, "Property not found for the class");
            return {};
        }
        classId = TDRJQObjRefnum(PropertyTD(path[i])).GetClassID();
    }
    return count ? Property(classId, path[count]) : Property();
}

static Property FindProperty(int32_t classId, const JQObjParamRec& entry)
{
    return entry.flags & kParamHasPath ? FollowPath(classId, entry.path) : Property(classId, entry.id);
}

bool TestAttrFlag(int32_t classId, const JQObjParamRec& entry, uint64_t mask)
{
    const Property property = FindProperty(classId, entry);
    return property.exists && Lookup(kPropertyFlags, property.id) & mask;
}

bool AnyAttrFlag(int32_t classId, uint32_t count, const JQObjParamRec* vector, uint64_t mask)
{
    return std::any_of(vector, vector + count, [=](const JQObjParamRec& entry) { return TestAttrFlag(classId, entry, mask); });
}

uint64_t GetEntryPropFlags(int32_t classId, const JQObjParamRec& entry)
{
    if (entry.flags & (kParamHasOwnFlags | kParamHasOwnFlagsAndDescriptor))
        return uint64_t(entry.ownFlagsHigh) << 32 | entry.ownFlagsLow;
    const Property property = FindProperty(classId, entry);
    return property.exists ? Lookup(kPropertyFlags, property.id) : ~uint64_t(0);
}

const TDR& GetPropTD(int32_t classId, uint32_t property) { return FindPropertyOwner(classId, property) ? PropertyTD(property) : GNullTD(); }

const TDR& GetPropTD(int32_t classId, const JQObjParamRec& entry)
{
    const Property property = FindProperty(classId, entry);
    return property.exists ? PropertyTD(property.id) : GNullTD();
}

bool BringsOtherType(const JQObjParamRec& entry, const TDR& declared)
{
    return entry.data && (!declared || entry.type.CmpTD(declared, kCmpAnyTypedef) > kDiffSlight);
}

bool BringsOtherTypes(int32_t classId, uint32_t method, int32_t count, const JQObjParamRec* parameters)
{
    for (int32_t i = 0; i < count; i++)
        if (BringsOtherType(parameters[i], GetMethParamTD(classId, method, i)))
            return true;
    return false;
}

void InitObjParamRec(JQObjParamRec* entry, uint32_t property, void* data, bool reads, int32_t classId)
{
    *entry = JQObjParamRec();
    entry->flags = reads ? uint32_t(kParamIsRead) : 0;
    entry->id = property;
    entry->data = data;
    entry->type = GetPropTD(classId, property);
}

// -- Methods

bool TestMethFlag(int32_t classId, uint32_t method, uint64_t mask)
{
    return FindMethodOwner(classId, method) && Lookup(kMethodFlags, method) & mask;
}

const TDR& GetMethParamTD(int32_t classId, uint32_t method, int32_t parameter)
{
    return FindMethodOwner(classId, method) ? MethodParameterTD(method, parameter) : GNullTD();
}
