// Class libraries, those first whose data contain the fewest other classes. One that ends meanwhile is passed over.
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
