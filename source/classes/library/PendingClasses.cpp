#include "classes/library/PendingClasses.h"
#include "classes/dispatch/ClassReservation.h"
#include "classes/library/ClassOrder.h"
#include "classes/objects/OMUDClass.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryWatch.h"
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
        const ClassesInOrder all({PendingSet().begin(), PendingSet().end()});
        std::vector<UDClassLibrary*> joining;
        all.ForEach([&](UDClassLibrary* library) {
            if (JoinsReservation(library))
                joining.push_back(library);
        });
        const ClassesInOrder reserved(joining);
        std::set<UDClassLibrary*> taken = std::exchange(PendingSet(), {});  // not before: without memory for the lists all go on waiting
        const MemoryWatch memory;
        reserved.ForEach([&](UDClassLibrary* library) { note(CodeOf([=] { return library->APIs().CheckBadAPIParents(); })); });
        reserved.ForEach([&](UDClassLibrary* library) {
            if (!library->IsBad() && library->GetClass())
                note(CodeOf([=] { RebuildDispatchTablesUnderReservation(library->GetClass()); }));
        });
        all.ForEach([&](UDClassLibrary* library) {
            library->ClearClassFlags(kClassNotPatched | kClassParentReserved | kClassForcedBad);
            const LinkObjWatcher watcher(library);
            note(CodeOf([=] { return library->TestIfSelfChangedGoodBadState(); }));
            if (!watcher.Get())
                return;
            if (!library->Creation().IsCreationPending())
                library->ClearClassFlags(kClassNotAvailable);
            if (memory.WasShort())
                PendingSet().insert(taken.extract(library));  // which takes no memory
        });
    });
    return thrown ? thrown : first;
}
