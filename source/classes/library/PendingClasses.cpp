/*
 * Collects libraries whose classes have to wait, and handles them together once no load is in
 * progress. A pass empties the set, extends reservations from parents to children, rebuilds
 * dispatch tables, and then retests each library. Libraries that met a memory shortage keep their
 * incomplete flag, and CompleteClasses later sends them through the same pass and tells the
 * callers of their APIs.
 */
#include "classes/library/PendingClasses.h"
#include "classes/api/UDClassAPILinkObj.h"
#include "classes/dispatch/ClassReservation.h"
#include "classes/dispatch/DispatchTables.h"
#include "classes/library/ClassOrder.h"
#include "classes/objects/OMUDClass.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryWatch.h"
#include <set>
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
    // The exchange lets only the first call reach the agent, so the destructor does nothing after
    // an explicit Finish.
    if (!std::exchange(m_finished, true))
        Agent().Finish();
}

void UDClassAtomicLoader::AddPending(UDClassLibrary* library)
{
    // The flag stays until a pass of ProcessPendingLibraries gets through without a shortage of
    // memory.
    library->SetClassFlags(kClassIncomplete);
    PendingSet().insert(library);
}

void UDClassAtomicLoader::ForgetPending(UDClassLibrary* library) { PendingSet().erase(library); }

// Returns true if the class's parent is reserved: the class then joins the reservation. Its children are marked, too.
static bool JoinsReservation(UDClassLibrary* library)
{
    OMUDClass* const parent = library->GetClass() ? library->GetClass()->GetParentClass() : nullptr;
    if (!parent)
        return false;
    const bool isReserved = parent->ReservationCount() > 0;
    // The mark carries the reservation down more than one level. If P is reserved, its child C is
    // marked and returns true. C's child G finds no reservation on C, but sees the mark, so G is
    // marked and returns false. This needs C to be visited before G.
    if (isReserved || (parent->GetLibrary() && parent->GetLibrary()->HasClassFlags(kClassParentReserved)))
        library->SetClassFlags(kClassParentReserved);
    return isReserved;
}

MgErr UDClassAtomicLoader::ProcessPendingLibraries()
{
    if (RegisterLoadInProgress::AnyLoadInProgress() || PendingSet().empty())
        return kNoErr;
    const MemoryWatch memory;
    MgErr first = kNoErr;
    const auto attempt = [&first](auto step) {  // if one step lacks memory, the others are still tried
        const MgErr err = CodeOf(step);
        first = first ? first : err;
    };
    attempt([&] {
        // The set is emptied before the work starts. A library that is added meanwhile waits for
        // the next pass and doesn't disturb this loop.
        const std::set<UDClassLibrary*> pending = std::exchange(PendingSet(), {});
        const ClassesInOrder all({pending.begin(), pending.end()});
        std::vector<UDClassLibrary*> joining;
        all.ForEach([&](UDClassLibrary* library) {
            if (JoinsReservation(library))
                joining.push_back(library);
        });
        const ClassesInOrder reserved(joining);
        // The API parents of all joining classes are checked before the first table is rebuilt.
        reserved.ForEach([&](UDClassLibrary* library) { attempt([=] { return library->APIs().CheckBadAPIParents(); }); });
        reserved.ForEach([&](UDClassLibrary* library) {
            if (!library->IsBad() && library->GetClass())
                attempt([=] { RebuildDispatchTablesUnderReservation(library->GetClass()); });
        });
        all.ForEach([&](UDClassLibrary* library) {
            // The parent mark may go only now, because JoinsReservation reads it from the parents
            // in the first loop.
            library->ClearClassFlags(kClassNotPatched | kClassParentReserved | kClassForcedBad);
            const LinkObjWatcher watcher(library);
            attempt([=] { return library->TestIfSelfChangedGoodBadState(); });
            // The test can delete the library. This return leaves only the step for this library,
            // and the loop goes on.
            if (!watcher.Get())
                return;
            if (!library->Creation().IsCreationPending())
                library->ClearClassFlags(kClassNotAvailable);
            // After a shortage, the libraries handled from then on keep the flag, even if their
            // own steps succeeded.
            if (!memory.WasShort() && !HasLackedMemory())
                library->ClearClassFlags(kClassIncomplete);
        });
    });
    return first;
}

// -- After a load without memory

static void TellCallers(const std::vector<LinkObjWatcher>& apis)
{
    for (const LinkObjWatcher& each : apis) {
        auto* const api = static_cast<UDClassAPILinkObj*>(each.Get());
        if (!api)
            continue;
        const std::vector<UDClassAPILinkObj*> children = api->ChildAPIs();
        // Telling the refers can delete APIs, so the children are put under watch before that.
        const std::vector<LinkObjWatcher> below(children.begin(), children.end());
        if (!api->GetKQ())
            ResolveImplementingUnit(api);
        (void)api->TellRefersIChanged();
        TellCallers(below);
    }
}

void UDClassAtomicLoader::CompleteClasses()
{
    const MemoryWatch memory;
    std::vector<LinkObjWatcher> incomplete;
    (void)CodeOf([&] {
        for (UDClassLibrary* const library : UDClassLibrary::All())
            if (library->HasClassFlags(kClassIncomplete)) {
                // Patching can unload libraries, so they are watched and not kept as plain
                // pointers.
                incomplete.emplace_back(library);
                AddPending(library);
            }
        (void)ClassCreation::UDClassPatchAll(nullptr);  // at its end the pending libraries are processed
        for (const LinkObjWatcher& library : incomplete)
            if (library.Get()) {
                const auto& apis = static_cast<UDClassLibrary*>(library.Get())->APIs().All();
                TellCallers({apis.begin(), apis.end()});
            }
    });
    // The pass may have cleared the flag before memory ran short while callers were told. Setting
    // it again makes the next call retry these libraries.
    if (memory.WasShort())
        for (const LinkObjWatcher& library : incomplete)
            if (library.Get())
                static_cast<UDClassLibrary*>(library.Get())->SetClassFlags(kClassIncomplete);
}
