/*
 * Turns a newly built unit into a working clone, and later detaches it from its original.
 * CloneKQInit runs its steps in order; the first that fails throws, and CodeOf turns that into the
 * returned error. Steps already done stay done, so a failed clone still has to go through
 * CloneKQUninit.
 */
#include "units/KQClones.h"
#include "core/JQExcept.h"
#include "exec/dataspace/DataSpace.h"
#include "headless/interfaces/IKQLinkerCallbacks.h"
#include "units/KQImports.h"
#include "units/TestSet.h"

MgErr Gexon::CloneKQInit(Gexon* original, int32_t number)
{
    m_library = original->m_library;
    return ::CloneKQInit(original, this, number);
}

void Gexon::CloneKQUninit() { ::CloneKQUninit(this); }

// The list outlives its last clone, so it can exist and be empty.
bool Gexon::HasClones() const { return !IsClone() && m_clones && m_clones->Count(); }

static void TakeFlags(Gexon* original, Gexon* clone)
{
    constexpr uint32_t kBusyState = 0x13000;
    // This only warns; the cloning goes on.
    if (original->m_instrState & kBusyState)
        DBG_REPORT(kDWarn, "Cloning:  " << original);
    clone->m_persistFlags1 = original->m_persistFlags1 & ~kKQReentrant;
    clone->m_persistFlags2 = original->m_persistFlags2 & ~KQPersistFlags2(0x1041);
    // One bit comes from the original and the others start clear.
    clone->m_flags3 = (original->m_flags3 & KQFlags3(0x10000)) | kKQClone;
    clone->m_flags5 = original->m_flags5 & ~KQFlags5(0x40000000);
    clone->m_instrState = (original->m_instrState & ~0x480000u) | kKQStaysLoaded;
}

static void CopyTexts(Gexon* original, Gexon* clone)
{
    OrThrow(DSCopyHandle(clone->m_title.Slot(), original->m_title));
    OrThrow(DSCopyHandle(clone->m_auxiliary.Slot(), original->m_auxiliary));
}

static void CloneData(Gexon* original, Gexon* clone)
{
    MgErr err = kNoErr;
    // An original without a data space gives a clone without one, which is no error.
    if (!original->m_execution.dataBlock)
        return;
    clone->m_execution.dataBlock = DataSpaceClone(&err, clone, original->m_execution.dataBlock);
    OrThrow(err);
}

MgErr CloneKQInit(Gexon* original, Gexon* clone, int32_t number)
{
    return CodeOf([&] {
        // Comes first because it sets kKQClone, without which CloneKQUninit would return at once
        // and leave the clone in the original's list.
        TakeFlags(original, clone);
        clone->m_cloneOriginal = original;
        clone->m_cloneCaller = nullptr;
        clone->m_cloneNumber = number;
        clone->SetExecState(kKQIdle, false);
        CopyTexts(original, clone);
        if (!original->m_clones)
            original->m_clones = std::make_unique<GenericList<Gexon*>>();
        OrThrow(original->m_clones->Insert(clone, kListEnd));
        clone->m_fpObservers = Component<IRemotePanel>::Get().NewLocalFPObserver();
        CloneData(original, clone);
        OrThrow(Component<IKQLinkerCallbacks>::Get().CreateKQLinkObj(clone, clone->m_identity, MakeQuadChar("JQIN")));
        // Comes last, so that searches through the test set can't meet a half-made clone.
        AddKQToTestSet(clone);
    });
}

void CloneKQUninit(Gexon* clone)
{
    if (!clone->IsClone())
        return;
    Gexon* const original = clone->m_cloneOriginal;
    if (GenericList<KQNameMap*>* places = original->m_nameMap.get()) {
        // Stops at the first match, so it relies on at most one entry caching this clone.
        for (int32_t i = places->Count() - 1; i >= 0; i--) {
            if (places->At(i)->cachedClone != clone)
                continue;
            delete places->At(i);
            places->Delete(i);
            break;
        }
    }
    // The original still uses these three, so the clone lets go of them without freeing anything.
    clone->m_execution.codeBlock = nullptr;
    clone->m_tagData = nullptr;
    clone->m_dstm = nullptr;
    if (original->m_clones)
        original->m_clones->Remove(clone);
}
