#include "classes/library/PendingClasses.h"
#include "classes/dispatch/ClassReservation.h"
#include "classes/library/ClassOrder.h"
#include "classes/objects/OMUDClass.h"
#include "core/JQExcept.h"
#include <utility>

static std::set<UDClassLibrary*>& PendingSet()
{
    static std::set<UDClassLibrary*> libraries;
    return libraries;
}

DeferredActionAgent& UDClassAtomicLoader::Agent()
{
    static DeferredActionAgent agent;
    return agent;
}

void UDClassAtomicLoader::Finish()
{
    if (!std::exchange(m_finished, true))
        Agent().Finish();
}

void UDClassAtomicLoader::AddPending(UDClassLibrary* library) { PendingSet().insert(library); }
void UDClassAtomicLoader::ForgetPending(UDClassLibrary* library) { PendingSet().erase(library); }
const std::set<UDClassLibrary*>& UDClassAtomicLoader::Pending() { return PendingSet(); }

// A class whose parent is reserved belongs to the reservation, and so do its children.
static bool JoinsReservation(UDClassLibrary* library)
{
    OMUDClass* const parent = library->GetClass() ? library->GetClass()->GetParentClass() : nullptr;
    if (!parent)
        return false;
    const bool isReserved = parent->ReservationCount() > 0;
    if (isReserved || (parent->GetLibrary() && parent->GetLibrary()->HasClassFlags(kClassParentReserved)))
        library->SetClassFlags(kClassParentReserved);
    return isReserved;
}

MgErr UDClassAtomicLoader::ProcessPendingLibraries()
{
    if (RegisterLoadInProgress::AnyLoadInProgress())
        return kNoErr;
    MgErr first = kNoErr;
    const auto note = [&first](MgErr err) { first = first ? first : err; };
    const MgErr thrown = CodeOf([&] {
        const std::set<UDClassLibrary*> pending = std::exchange(PendingSet(), {});
        const ClassesInOrder all({pending.begin(), pending.end()});
        std::vector<UDClassLibrary*> joining;
        all.ForEach([&](UDClassLibrary* library) {
            if (JoinsReservation(library))
                joining.push_back(library);
        });
        const ClassesInOrder reserved(joining);
        reserved.ForEach([&](UDClassLibrary* library) { note(library->APIs().CheckBadAPIParents()); });
        reserved.ForEach([](UDClassLibrary* library) {
            if (!library->IsBad() && library->GetClass())
                RebuildDispatchTablesUnderReservation(library->GetClass());
        });
        all.ForEach([&](UDClassLibrary* library) {
            library->ClearClassFlags(kClassNotPatched | kClassParentReserved | kClassForcedBad);
            note(library->TestIfSelfChangedGoodBadState());
            if (!library->Creation().IsCreationPending())
                library->ClearClassFlags(kClassNotAvailable);
        });
    });
    return thrown ? thrown : first;
}
