// The classes that a class's data contains: its parent's data, and what its own control uses. These classes must be
// made first.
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
    uint32_t NumDependentClasses() const;  // call UpdateAllDataDefinitionDependencies first
    // Returns the classes that contain each other's values in a cycle with this class, including this class. Usually
    // empty.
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
