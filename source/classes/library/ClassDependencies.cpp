// Which classes the data of a class contains, its parent's and what its own control uses: those are made first.
#include "classes/api/UDClassAPILinkObj.h"
#include "classes/api/KQToUDClassAPILinkRef.h"
#include "classes/api/MemberLinkRefs.h"
#include "classes/library/UDClassLibrary.h"
#include "classes/objects/OMUDClass.h"
#include "core/DebugStream.h"
#include "linker/graph/LinkTable.h"

uint32_t UDClassLibrary::NumDependentClasses() const
{
    if (m_dependencyState == kComputed)
        return m_dependentClasses.size();
    if (m_dependencyState < kComputed)
        DBG_REPORT(kDWarnInternal, "Must run UpdateAllDataDefinitionDependencies() before calling this function.");
    return kNoDependentCount;
}

std::vector<UDClassLibrary*> UDClassLibrary::All()
{
    std::vector<UDClassLibrary*> libraries;
    for (LinkObjIterator objects(kType); objects.More(); objects.Next())
        libraries.push_back(static_cast<UDClassLibrary*>(objects.Current()));
    return libraries;
}

void UDClassLibrary::UpdateAllDataDefinitionDependencies()
{
    const std::vector<UDClassLibrary*> libraries = All();
    for (UDClassLibrary* const library : libraries)
        if (!library->m_class || library->m_class->ReservationCount() <= 0) {  // a class in use keeps what it has
            library->m_dependencyState = kNotComputed;
            library->m_dependentClasses.clear();
        }
    for (UDClassLibrary* const library : libraries)
        library->ComputeDataDefinitionDependencies();
}

void UDClassLibrary::ComputeDataDefinitionDependencies()
{
    if (m_dependencyState != kNotComputed)
        return;
    m_dependencyState = kComputing;
    if (GetInheritsRef()) {
        UDClassLibrary* const parent = GetParentClassLibrary();
        if (parent && !AddDataDefinitionDependency(parent))
            return;
        if (!parent) {
            m_dependencyState = kDependencyMissing;
            return;
        }
    }
    const LinkRef* const toControl = GetPrivDataCtlRef();
    if (!toControl || !toControl->GetRefee())
        m_dependencyState = kDependencyMissing;
    else if (AddPrivateDataClassDependencies(toControl->GetRefee()))
        m_dependencyState = kComputed;
}

// False: an API is missing, or one of the classes is of no use itself.
bool UDClassLibrary::AddPrivateDataClassDependencies(LinkObj* control)
{
    bool areGood = true;
    for (LinkRefIterator refs(control->GetRefs(), KQToUDClassAPILinkRef::kType); refs.More(); refs.Next()) {
        if (!IsDataUsage(UsageOfAPI(refs.Current()->Identity())))
            continue;
        const auto* const api = static_cast<const UDClassAPILinkObj*>(refs.Current()->GetRefee());
        if (!api) {
            m_dependencyState = kDependencyMissing;
            return false;
        }
        areGood = AddDataDefinitionDependency(api->GetClassLibrary()) && areGood;
    }
    return areGood;
}

bool UDClassLibrary::AddDataDefinitionDependency(UDClassLibrary* dependency)
{
    m_dependentClasses.insert(dependency);
    dependency->ComputeDataDefinitionDependencies();
    bool isGood = dependency->m_dependencyState == kComputed;
    if (!isGood)
        m_dependencyState = dependency->m_dependencyState == kComputing ? kCircular : dependency->m_dependencyState;
    const std::set<UDClassLibrary*> below = dependency->m_dependentClasses;
    if (isGood && below.contains(this)) {
        m_dependencyState = kCircular;
        isGood = false;
    }
    m_dependentClasses.insert(below.begin(), below.end());
    return isGood;
}
