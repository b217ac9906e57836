// What every folder's signatures say of null.
#pragma once

// The type of a parameter for which null is of use. For any other pointer or handle it is a mistake, which some functions answer by an error.
template <class Pointer>
using OrNull = Pointer;
