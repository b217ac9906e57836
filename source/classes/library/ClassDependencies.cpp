/*
 * Works out which classes have to exist before a given one, by a depth-first walk over parents and
 * over what the private data controls use. UpdateAllDataDefinitionDependencies first resets the
 * libraries whose class isn't in use, then computes them all. Compute and Add call each other to
 * collect direct and indirect dependencies. The state is both result and marker: a library met
 * again while it is still computing closes a circle. NumDependentClasses and Circle only read what
 * the last update left.
 */
#include "classes/library/ClassDependencies.h"
#include "classes/api/UDClassAPILinkObj.h"
#include "classes/api/KQToUDClassAPILinkRef.h"
#include "classes/api/MemberLinkRefs.h"
#include "classes/library/UDClassLibrary.h"
#include "classes/objects/OMUDClass.h"
#include "core/DebugStream.h"
#include "linker/graph/LinkTable.h"

uint32_t ClassDependencies::NumDependentClasses() const
{
    if (m_state == kComputed)
        return m_classes.size();
    if (m_state < kComputed)
        DBG_REPORT(kDWarn, "Must run UpdateAllDataDefinitionDependencies() before calling this function.");
    return kNoDependentCount;
}

void ClassDependencies::UpdateAllDataDefinitionDependencies()
{
    const std::vector<UDClassLibrary*> libraries = UDClassLibrary::All();
    for (UDClassLibrary* const library : libraries)
        if (!library->GetClass() || library->GetClass()->ReservationCount() <= 0) {  // a class in use keeps its dependencies
            library->Dependencies().m_state = kNotComputed;
            library->Dependencies().m_classes.clear();
        }
    for (UDClassLibrary* const library : libraries)
        library->Dependencies().Compute();
}

void ClassDependencies::Compute()
{
    if (m_state != kNotComputed)
        return;
    m_state = kComputing;
    if (m_library->GetInheritsRef()) {
        UDClassLibrary* const parent = m_library->GetParentClassLibrary();
        if (parent && !Add(parent))
            return;
        if (!parent) {
            m_state = kMissing;
            return;
        }
    }
    const LinkRef* const toControl = m_library->GetPrivDataCtlRef();
    if (!toControl || !toControl->GetRefee())
        m_state = kMissing;
    else if (AddThoseOfControl(toControl->GetRefee()))
        m_state = kComputed;
}

// Returns false if an API is missing, or if one of the classes can't be used itself.
bool ClassDependencies::AddThoseOfControl(LinkObj* control)
{
    bool areGood = true;
    for (LinkRefIterator refs(control->GetRefs(), KQToUDClassAPILinkRef::kType); refs.More(); refs.Next()) {
        if (!IsDataUsage(UsageOfAPI(refs.Current()->Identity())))
            continue;
        const auto* const api = static_cast<const UDClassAPILinkObj*>(refs.Current()->GetRefee());
        if (!api) {
            m_state = kMissing;
            return false;
        }
        // Add stands first so that it runs even after a failure: Circle needs the remaining
        // classes in the set too.
        areGood = Add(api->GetClassLibrary()) && areGood;
    }
    return areGood;
}

bool ClassDependencies::Add(UDClassLibrary* dependency)
{
    m_classes.insert(dependency);
    ClassDependencies& its = dependency->Dependencies();
    its.Compute();
    bool isGood = its.m_state == kComputed;
    if (!isGood)
        m_state = its.m_state == kComputing ? kCircular : its.m_state;
    // A copy, because the dependency may be this library itself, and a set can't insert a range of
    // its own elements. If A and B contain each other, B ends up circular with {A, B}, then A gets
    // the same state and set, so Circle returns both.
    const std::set<UDClassLibrary*> below = its.m_classes;
    // A finished set can still contain this library, since a class in use keeps its set from an
    // earlier update.
    if (isGood && below.contains(m_library)) {
        m_state = kCircular;
        isGood = false;
    }
    m_classes.insert(below.begin(), below.end());
    return isGood;
}

std::vector<UDClassLibrary*> ClassDependencies::Circle() const
{
    std::vector<UDClassLibrary*> circle;
    if (m_state == kCircular)
        for (UDClassLibrary* const library : UDClassLibrary::All())  // searches all libraries, as some in m_classes may be deleted
            if (m_classes.contains(library) && library->Dependencies().m_classes.contains(m_library))
                circle.push_back(library);
    return circle;
}
