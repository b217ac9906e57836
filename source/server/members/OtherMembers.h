// Why properties and methods without a row in the tables are refused.
#pragma once
#include "objects/JQObjClasses.h"
#include "server/members/Member.h"

// Ranges of numbers without a row for which the reason isn't kElsewhere.
struct OtherProperties {
    uint32_t first, last;
    Reason notRead, notWritten;
};
struct OtherMethods {
    uint32_t first, last;
    Reason notCalled;
};

template <class Run, size_t kCount> constexpr bool AreInOrder(const Run (&runs)[kCount])
{
    return std::ranges::adjacent_find(runs, [](const Run& a, const Run& b) { return b.first <= a.last || b.last < b.first; }) == std::end(runs);
}

template <class Run, size_t kCount> const Run* FindRun(const Run (&sortedRuns)[kCount], uint32_t member)
{
    const auto found = std::ranges::lower_bound(sortedRuns, member, {}, &Run::last);
    return found != std::end(sortedRuns) && found->first <= member ? found : nullptr;
}

// Returns a row that refuses the property. If the property doesn't belong to the class at all, the
// reason is kNowhere.
template <class Row, size_t kCount> Row OtherProperty(int32_t classId, const OtherProperties (&sortedOthers)[kCount], uint32_t property)
{
    if (!FindPropertyOwner(classId, property))
        return Row(property, "", nullptr, kNowhere, kNowhere, kOfRunning);
    const OtherProperties* const run = FindRun(sortedOthers, property);
    return Row(property, "", nullptr, run ? run->notRead : kElsewhere, run ? run->notWritten : kElsewhere);
}

template <class Row, size_t kCount> Row OtherMethod(int32_t classId, const OtherMethods (&sortedOthers)[kCount], uint32_t method)
{
    if (!FindMethodOwner(classId, method))
        return Row(method, "", {}, kNoMethod, kOfRunning);
    const OtherMethods* const run = FindRun(sortedOthers, method);
    return Row(method, "", {}, run ? run->notCalled : kElsewhere);
}
