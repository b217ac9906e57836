// What every folder's signatures say of null.
#pragma once

// The type of a parameter that may be null. Any other pointer or handle never is.
template <class Pointer>
using OrNull = Pointer;
