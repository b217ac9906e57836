#include "links/external/NodeLinkRefs.h"
#include "components/IEditor.h"
#include "core/DebugStream.h"
#include "exec/dataspace/DataSpace.h"
#include "linker/LinkerImports.h"
#include "units/graph/DSLinkObj.h"
#include "units/graph/KQToKQBaseLinkRef.h"

bool DSToNodeLinkRef::Write(DataSpace* dataSpace, OrNull<LinkObj*> refee, int32_t offset, OrNull<void*> word)
{
    const bool may = MayWrite(dataSpace, offset, sizeof word, refee);
    if (may)
        *DSDatum<void*>(dataSpace->Header(), offset) = word;
    return may;
}

MgErr DSToNodeLinkRef::UnPatchOffset(DataSpace* dataSpace, int32_t offset)
{
    (void)Write(dataSpace, nullptr, offset, nullptr);  // a place that was never written needs no clearing
    return kNoErr;
}

// Binds the node's code. Code without information about itself doesn't fit subroutines, and fits other units only if they were compiled to
// check it.
MgErr DSToCINLinkRef::PatchOffset(DataSpace* dataSpace, LinkObj* refee, int32_t offset)
{
    m_refee = refee;
    EXT_CODE_HEADER* const code = static_cast<CINLinkObj*>(refee)->Code();
    Gexon* const unit = dataSpace->Header()->unit;
    if (!Write(dataSpace, refee, offset, code) || !code || !code->initialised)
        return kNoErr;
    if (unit->m_persistFlags1 & kKQSubroutine) {
        MarkKQOutdated(unit);
    } else if (!m_check) {
        m_firstPatch = false;
        MarkKQOutdated(unit);
        Component<IEditor>::Get().SetKQCompileNeeded(unit, 0);
    }
    return kNoErr;
}

MgErr DSToCINLinkRef::LoadRefeeInternal(LoadState* load)
{
    MgErr err = kNoErr;
    (void)LoadCINLinkObjForRef(&err, Identity(), load);  // loading binds this reference
    return err;
}

MgErr DSToScriptLinkRef::PatchOffset(DataSpace* dataSpace, LinkObj* refee, int32_t offset)
{
    m_refee = refee;
    (void)Write(dataSpace, refee, offset, refee);  // errors are reported by the call
    return kNoErr;
}

MgErr DSToScriptLinkRef::LoadRefeeInternal(LoadState* load) { return Component<IScriptServers>::Get().LoadScriptDLLObj(Identity(), load); }
