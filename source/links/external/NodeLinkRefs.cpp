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
    (void)Write(dataSpace, nullptr, offset, nullptr);  // what was never written needs no clearing
    return kNoErr;
}

// Code without information about itself fits no subroutine, and other units only if they were compiled to check it.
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
    (void)LoadCINLinkObjForRef(&err, Identity(), load);  // it binds this reference
    return err;
}

MgErr DSToScriptLinkRef::PatchOffset(DataSpace* dataSpace, LinkObj* refee, int32_t offset)
{
    m_refee = refee;
    (void)Write(dataSpace, refee, offset, refee);  // reported
    return kNoErr;
}

MgErr DSToScriptLinkRef::LoadRefeeInternal(LoadState* load) { return Component<IScriptServers>::Get().LoadScriptDLLObj(Identity(), load); }
