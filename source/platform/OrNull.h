// Marks pointer parameters that may be null, in the signatures of all folders.
#pragma once

// A pointer or handle of type OrNull<...> may be null, and null then has a meaning. Passing null for any other
// pointer is a mistake, which some functions answer with an error.
template <class Pointer>
using OrNull = Pointer;
