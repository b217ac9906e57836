// What the numbers answer that have no row.
#pragma once
#include "objects/JQObjClasses.h"
#include "server/members/Member.h"

// Where it isn't kElsewhere.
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

template <class Run, size_t kCount> const Run* FindRun(const Run (&runs)[kCount], uint32_t number)
{
    const auto found = std::ranges::lower_bound(runs, number, {}, &Run::last);
    return found != std::end(runs) && found->first <= number ? found : nullptr;
}

// What the class doesn't have, none of its kinds has.
template <class Row, size_t kCount> Row OtherProperty(int32_t classId, const OtherProperties (&others)[kCount], uint32_t number)
{
    if (!FindPropertyOwner(classId, number))
        return Row(number, "", nullptr, kNowhere, kNowhere, kOfRunning);
    const OtherProperties* const run = FindRun(others, number);
    return Row(number, "", nullptr, run ? run->notRead : kElsewhere, run ? run->notWritten : kElsewhere);
}

template <class Row, size_t kCount> Row OtherMethod(int32_t classId, const OtherMethods (&others)[kCount], uint32_t number)
{
    if (!FindMethodOwner(classId, number))
        return Row(number, "", {}, kNoMethod, kOfRunning);
    const OtherMethods* const run = FindRun(others, number);
    return Row(number, "", {}, run ? run->notCalled : kElsewhere);
}
