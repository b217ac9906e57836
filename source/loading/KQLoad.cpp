#include "loading/KQLoad.h"
#include "components/Alert.h"
#include "components/IRTProtocol.h"
#include "core/DebugStream.h"
#include "files/paths/PathFunctions.h"
#include "files/resources/ResourceManager.h"
#include "loading/containers/PackedLibraryPaths.h"
#include "loading/KQFiles.h"
#include "loading/LoadInstrument.h"
#include "loading/LoadProgress.h"
#include "units/Gexon.h"
#include "units/graph/DownLoadableLinkObj.h"
#include "units/graph/KQLinkObj.h"
#include "units/NewUnits.h"
#include "units/testset/TestSetCleanup.h"
#include <utility>

// -- One unit

static void ReleaseKQLoadSource(LoadInstrumentSource** source, OrNull<Gexon*> unit, const LoadState* load, bool force)
{
    if (!*source || !(force || !load->flags.Has(LoadStateFlags::kDoNotCloseKQRF)))
        return;
    // A unit that was already in memory may still be loading from a source of its own.
    Gexon* const reader = unit && unit->m_loadSource == *source ? unit : nullptr;
    (void)std::exchange(*source, nullptr)->Close(reader);  // it was only read
}

static Gexon* FindLoadedKQ(const LinkIdentity& identity)
{
    Gexon* const original = FindOriginalKQByIdentity(identity);
    return original ? original : FindKQByIdentity(identity);
}

// Finds the unit's source. The identity takes the name that the unit has in its file.
static MgErr FindSource(LinkIdentity* identity, LoadInstrumentSource** source, LoadState* load)
{
    load->locaterResult = LocateKQSource(identity, source, load);
    switch (load->locaterResult) {
    case LoadState::kFoundBySearching:
    case LoadState::kFoundWhereExpected: return kNoErr;
    case LoadState::kSearchCancelled: load->cancelled = 1; [[fallthrough]];
    case LoadState::kLoadCancelled: return kCancelledErr;
    default: return kNotFoundErr;
    }
}

static MgErr LoadFrom(const LinkIdentity& identity, LoadState* load, Gexon** unit, LoadInstrumentSource** source)
{
    if (load->failedFiles.Contains(identity.GetPath()))
        return kCorruptErr;
    const int32_t located = load->locaterResult;
    if (Gexon* const loaded = FindLoadedKQ(identity)) {
        const bool samePath = FPathEqual(identity.GetRawPath(), loaded->m_identity.GetRawPath());
        load->locaterResult = samePath ? LoadState::kFoundWhereExpected : LoadState::kFoundBySearching;
        load->NoteOtherFile(identity, loaded->m_identity);
        *unit = loaded;
        return loaded->m_linkObj ? (void)loaded->m_linkObj->Resolve(load), kNoErr : kNoErr;  // references that can't be bound yet wait
    }
    MgErr err = kNoErr;
    *unit = LoadInstrument(&err, identity, source, load);
    if (err == kMemErr)
        load->cancelled = 1;  // later units would lack memory too. The file may be sound, and the next load may have more memory
    else if (err)
        load->failedFiles.AddPath(identity.GetPath());
    load->locaterResult = LoadState::LocaterResult(located);
    return err;
}

MgErr CoreInstLoad(LinkIdentity identity, LoadState* load, Gexon** unit, OrNull<LoadInstrumentSource**> callersSource)
{
    load->locaterResult = LoadState::kLocaterCleared;
    *unit = nullptr;
    LoadInstrumentSource* ownSource = nullptr;
    LoadInstrumentSource** const source = callersSource ? callersSource : &ownSource;
    const bool openedHere = !*source;
    if (!openedHere && !load->flags.Has(LoadStateFlags::kDoNotCloseKQRF))
        DBG_REPORT(kDWarn, "why are we using this combination");
    // The source is closed even if there is no memory for a step.
    const MgErr err = CodeOf([&]() -> MgErr {
        if (FIsAPathOfType(identity.GetRawPath(), kRelPathCode) || (openedHere && !FIsAbsPath(identity.GetPath())))
            return kNotFoundErr;
        if (openedHere) {
            if (const MgErr missing = FindSource(&identity, source, load))
                return missing;
        } else {
            load->locaterResult = LoadState::kFoundWhereExpected;
            (void)(*source)->GetKQQualifiedName(&identity);
            if (const MgErr unnamed = JQLibpFixIdentityName(&identity))  // a packed library may have been renamed since it was saved
                return unnamed;
        }
        return LoadFrom(identity, load, unit, source);
    });
    ReleaseKQLoadSource(source, *unit, load, openedHere);
    return err;
}

// -- Finding or loading

// Gives new names to a unit that was made from a template, and to the units that came with it.
static void NameNewTemplates(const Gexon* unit)
{
    if (gTemplate != kInstantiatingTemplate || !(unit->m_persistFlags2 & kKQTemplate))
        return;
    gTemplate = kNoTemplate;
    RenameTemplates(unit->GetContext());
}

void AlertAboutOpening(OpeningText entry)
{
    constexpr int32_t kOpeningTexts = 14545;
    uint8_t text[256] = {};
    (void)RGetIndString(gRsrcFiles[0], text, kOpeningTexts, entry);  // the text is empty after an error
    AlertUser(text);
}

static MgErr LoadForCaller(const LinkIdentity& identity, LoadState* load, Gexon** unit, OrNull<Bool32*> alreadyThere,
                           OrNull<LoadInstrumentSource**> source)
{
    const MgErr err = CoreInstLoad(identity, load, unit, source);
    if (alreadyThere && load->locaterResult == LoadState::kFoundBySearching)
        *alreadyThere = 1;
    if (*unit && load->cancelled) {
        if (source && (*unit)->m_loadSource == *source)
            (*unit)->ClearLoadSource();  // the source still belongs to the caller
        (*unit)->MarkAndPurge(0, 1);
        *unit = nullptr;
        PurgeTestSet_DEPRECATED(nullptr);
        return err ? err : kCancelledErr;
    }
    if (*unit && !err) {
        NameNewTemplates(*unit);
        (*unit)->m_execution.AdjustPriority();
    }
    return err;
}

static MgErr FindOrLoad(const LinkIdentity& identity, Gexon** unit, LoadStateFlags flags, OrNull<Bool32*> alreadyThere,
                        OrNull<LoadInstrumentSource**> source)
{
    constexpr uint64_t kOpenedByEditor = 0x2000000;
    CompleteWhatLackedMemory();
    ScopedLoadState scope(identity, flags, true, 0, gLoadState);
    scope.SetFlags(flags);
    *unit = identity.HasEmptyPath() ? FindLoadedKQ(identity) : FindOriginalKQByIdentity(identity);
    if (alreadyThere)
        *alreadyThere = *unit != nullptr;
    if (IsTemplate(*unit) && flags.Has(LoadStateFlags::kOpenFP) && gTemplate != kOpeningTemplate)
        AlertAboutOpening(kTemplateInMemory);  // the template itself is open, so no new unit can be made from it
    const MgErr err = *unit ? kNoErr : LoadForCaller(identity, scope.Get(), unit, alreadyThere, source);
    if (*unit && scope.Get()->flags.Has(LoadStateFlags::kSuppressDocMods))
        (*unit)->m_flags6 &= ~KQFlags6(kOpenedByEditor);
    return err;
}

int32_t GetInstHandle(const LinkIdentity& identity, Gexon** unit, LoadStateFlags flags, OrNull<Bool32*> alreadyThere, OrNull<MgErr*> errOut,
                      OrNull<LoadInstrumentSource**> sourceInOut)
{
    *unit = nullptr;
    // The caller closes the source.
    const MgErr err = CodeOf([&] { return FindOrLoad(identity, unit, flags, alreadyThere, sourceInOut); });
    if (errOut)
        *errOut = err;
    return *unit != nullptr;
}

// -- For references

static bool IsKQRefType(QuadChar type)
{
    return type == kAnyKQLinkObjType || type == kControlKQLinkObjType || type == kKQLinkObjType || type == kPolyKQLinkObjType;
}

static LinkObj* Download(MgErr* err, const LinkIdentity& identity)
{
    LinkObj* const object = Component<IRTProtocol>::Get().DownLoadableLinkObj_Download(err, identity);
    if (object && object->InheritsFrom(kAnyKQLinkObjType))
        return object;
    if (object)
        DBG_REPORT(kDWarn, "Did not download the correct type of LinkObj");
    *err = kNotFoundErr;
    return nullptr;
}

LinkObj* KQLinkObj__Load(MgErr* err, const LinkIdentity& identity, KindCode refeeType, LoadState* load)
{
    *err = kNoErr;
    if (!IsKQRefType(refeeType) || IsBeingLoaded(identity))
        return nullptr;
    if (Component<IRTProtocol>::Get().DownLoadableLinkObj_ShouldDownload(identity))
        return Download(err, identity);
    Gexon* unit = nullptr;
    *err = CoreInstLoad(identity, load, &unit);
    return unit ? unit->m_linkObj : nullptr;
}
