// What the properties and methods answer that exist, but not here: runs of numbers with one error each.
#pragma once
#include "server/ServerCalls.h"
#include <algorithm>
#include <iterator>

constexpr MgErr kUnknownPropertyErr = 1028, kReadOnlyPropertyErr = 1029, kUnknownMethodErr = 1036, kEditedElsewhereErr = 1013;

struct Answer {
    int32_t first, last;
    MgErr err;
};

template <size_t kCount> constexpr bool AreInOrder(const Answer (&answers)[kCount])
{
    for (size_t i = 1; i < kCount; i++)
        if (answers[i].first <= answers[i - 1].last || answers[i].last < answers[i].first)
            return false;
    return true;
}

template <size_t kCount> MgErr AnswerFor(const Answer (&answers)[kCount], int32_t number, MgErr otherwise)
{
    const auto found = std::ranges::lower_bound(answers, number, {}, &Answer::last);
    return found != std::end(answers) && found->first <= number ? found->err : otherwise;
}
