// Whether a unit agrees with the library that holds it. The rest of a unit's health are methods of Gexon. Main thread.
#pragma once
#include "units/Gexon.h"

// 0: it does. 6: the library is not there; 7: it doesn't know the unit; 16: the unit doesn't fit the member that it
// overrides; 21: it needs a class; others: the library's own. With apply, the unit becomes bad or good by it.
int32_t SetOrClearBadKQLibrary(Gexon* unit, bool apply, OrNull<void*> errList, OrNull<void*> reply);  // errList, reply: both or neither

// Until the end of the scope the question above answers 0; then it is asked once. The unit may be null.
class KQBadLibraryCheckDeferral {
public:
    explicit KQBadLibraryCheckDeferral(OrNull<Gexon*> unit) : m_unit(unit), m_saved(unit ? std::exchange(unit->m_deferLibraryCheck, 1) : 0) {}
    ~KQBadLibraryCheckDeferral() { End(false); }
    KQBadLibraryCheckDeferral(const KQBadLibraryCheckDeferral&) = delete;
    KQBadLibraryCheckDeferral& operator=(const KQBadLibraryCheckDeferral&) = delete;

    void End(bool quiet);  // once

private:
    Gexon* m_unit;
    uint8_t m_saved;
};
