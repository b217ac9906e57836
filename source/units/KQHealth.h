// Whether a unit has the code that its callers need, and agrees with the library that holds it. The other checks of a
// unit's health are methods of Gexon. Main thread.
#pragma once
#include "units/Gexon.h"

// Returns true for a program that was saved without compiled code, as statecharts may be. It can be loaded and shown, but
// a call of it would never end.
bool LacksCode(const Gexon* unit);

// Returns 0 if the unit agrees with its library. 6: the library is missing; 7: the library doesn't know the unit; 16:
// the unit doesn't fit the member that it overrides; 21: the unit needs a class; others: errors of the library itself.
// With `apply`, the unit is marked bad or good accordingly. Pass errList and reply both, or neither.
int32_t SetOrClearBadKQLibrary(Gexon* unit, bool apply, OrNull<void*> errList, OrNull<void*> reply);

// Postpones the library check of a unit: SetOrClearBadKQLibrary returns 0 until the end of the scope, and is then
// called once. The unit may be null.
class KQBadLibraryCheckDeferral {
public:
    explicit KQBadLibraryCheckDeferral(OrNull<Gexon*> unit) : m_unit(unit), m_saved(unit ? std::exchange(unit->m_deferLibraryCheck, 1) : 0) {}
    ~KQBadLibraryCheckDeferral() { End(false); }
    KQBadLibraryCheckDeferral(const KQBadLibraryCheckDeferral&) = delete;
    KQBadLibraryCheckDeferral& operator=(const KQBadLibraryCheckDeferral&) = delete;

    void End(bool quiet);  // ends the postponement early; quiet: without the check

private:
    Gexon* m_unit;
    uint8_t m_saved;
};
