// Class libraries, sorted by how many other classes their data contains, the fewest first. Classes whose data contains
// themselves, or one that is missing, have no such number: they come last, each behind its parent. ForEach skips
// libraries that were deleted meanwhile.
#pragma once
#include "classes/library/UDClassLibrary.h"

class ClassesInOrder {
public:
    explicit ClassesInOrder(const std::vector<UDClassLibrary*>& libraries);

    template <class Work> void ForEach(Work visitLibrary) const
    {
        for (const LinkObjWatcher& library : m_libraries)
            if (library.Get())
                visitLibrary(static_cast<UDClassLibrary*>(library.Get()));
    }

private:
    std::vector<LinkObjWatcher> m_libraries;
};
