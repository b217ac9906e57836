// Which classes the data of a class contains, its parent's and what its own control uses: those are made first.
#pragma once
#include <cstdint>
#include <set>
#include <vector>

class LinkObj;
class UDClassLibrary;

class ClassDependencies {
public:
    static constexpr uint32_t kNoDependentCount = 0xFFFFFFFF;  // something is missing, or the data contains itself

    explicit ClassDependencies(UDClassLibrary* library) : m_library(library) {}
    ClassDependencies(const ClassDependencies&) = delete;
    ClassDependencies& operator=(const ClassDependencies&) = delete;

    static void UpdateAllDataDefinitionDependencies();
    uint32_t NumDependentClasses() const;  // only after the update
    // The classes whose data hold values of this one, and that this one's data hold in turn; itself, too. Mostly none.
    std::vector<UDClassLibrary*> Circle() const;

private:
    enum State : int32_t { kNotComputed = 0, kComputing = 1, kComputed = 2, kMissing = 3, kCircular = 4 };

    void Compute();
    bool Add(UDClassLibrary* dependency);
    bool AddThoseOfControl(LinkObj* control);

    UDClassLibrary* const m_library;
    State m_state = kNotComputed;
    std::set<UDClassLibrary*> m_classes;
};
