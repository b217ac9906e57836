/*
 * Converts a unit to the bytes of its file and back to a loaded unit. FlattenKQForReload copies
 * the image into the caller's string; LoadKQFromFlatData makes an identity from the path and lets
 * LoadOrFind search for it before it loads the bytes.
 */
#include "panels/units/UnitReload.h"
#include "components/IAppServerExec.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "loading/InstanceLoading.h"
#include "panels/units/KQImage.h"
#include "text/strings/LString.h"
#include "units/Gexon.h"

MgErr FlattenKQForReload(Gexon* unit, QuadChar platform, LStrHandle* out)
{
    if (!unit || !out || !platform)
        return kArgErr;
    // A broken unit is merely reported; its image is still fetched.
    if (!unit->m_execution.GetKQExecState())
        DBG_REPORT(kDPrintf, unit << " is broken");
    AutoDSHandle<UHandle> image;
    const MgErr err = GetKQImage(unit, platform, false, image.Slot());
    return err ? err : SetLStrHandleText(out, *image.Get(), int32_t(DSGetHandleSize(image)));
}

static Gexon* LoadOrFind(MgErr* err, const LinkIdentity& identity, OrNull<LStrHandle> data, OrNull<LoadState*> state)
{
    // The data isn't looked at in this case, and *err keeps the caller's kNoErr.
    if (Gexon* const loaded = FindKQByIdentity(identity))
        return loaded;
    AutoDSHandle<UHandle> bytes;
    *err = DSCopyBlockToHandle(bytes.Slot(), LHStrBuf(data), uint32_t(LHStrLen(data)));
    return *err ? nullptr : ExtractAndLoadKQFromHandle(err, identity, bytes, state);
}

MgErr LoadKQFromFlatData(JQContext* context, LStrHandle data, OrNull<LoadState*> state, ConstPath path, OrNull<uint32_t*> ref,
                         OrNull<Gexon**> unit)
{
    if (!Component<IAppServerExec>::IsProvided())
        return kNotSupportedErr;
    if (LHStrLen(data) <= 0 || !path || path->Name().empty())
        return kArgErr;
    // The outputs are cleared only after the checks above, so those early errors leave them
    // unchanged.
    if (ref)
        *ref = 0;
    if (unit)
        *unit = nullptr;
    return CodeOf([&]() -> MgErr {
        MgErr err = kNoErr;
        // A path of depth 1 is just a name, so the identity then gets no path.
        const LinkIdentity identity(QualifiedName(path->Name()), context, path->Depth() > 1 ? path : nullptr);
        Gexon* const loaded = LoadOrFind(&err, identity, data, state);
        if (!loaded)
            return err ? err : kNotFoundErr;
        // Set before the reference is made: if that fails, the caller gets the unit along with the
        // error.
        if (unit)
            *unit = loaded;
        return ref ? Component<IAppServerExec>::Get().KQRefGetByPtr(loaded, ref, 0, nullptr, nullptr) : kNoErr;
    });
}
