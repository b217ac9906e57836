#include "core/DebugStream.h"
#include "exec/posted/ExecPostedProc.h"
#include "objects/JQObjClasses.h"
#include "server/JQTargetRef.h"
#include "server/objects/JQObjRef.h"
#include "server/posted/PostedRefs.h"
#include "server/ProjRef.h"
#include "server/RefnumArray.h"
#include "server/refs/KQRef.h"
#include "types/core/DSTM.h"
#include "types/kinds/refnums/TDJQObjRefnum.h"
#include <utility>

static MgErr ReleaseKQRefs(const ReleaseRefPB& pb)
{
    if (pb.isArray)
        return RemoveAutoRefArrayReleaseFlag(pb.refs), KQRefArrayRelease(pb.refs);
    return RemoveAutoRefReleaseFlag(pb.ref), KQRefRelease(pb.ref);
}

static MgErr ReleaseRefs(const ReleaseRefPB& pb)
{
    if (JQObjClassInherits(pb.classId, kClassUnit))
        return ReleaseKQRefs(pb);
    if (JQObjClassInherits(pb.classId, kClassApplication))
        return pb.isArray ? JQAppRefArrayRelease(pb.refs) : JQAppRefRelease(pb.ref);
    if (IsProjClassId(pb.classId))
        return pb.isArray ? ProjRefArrayRelease(pb.refs) : ProjRefRelease(pb.ref);
    if (IsJQTargetRefClass(pb.classId))
        return pb.isArray ? RefnumArrayRelease(pb.refs, JQTargetRefRelease, nullptr) : JQTargetRefRelease(pb.ref);
    return pb.isArray ? JQObjRefArrayRelease(pb.refs) : JQObjRefRelease(pb.ref);
}

// Releasing the reference may end the unit that posted the request, so the result is only stored if the request still exists.
int32_t ReleaseKQRefEventProc(void* block)
{
    auto* const pb = static_cast<ReleaseRefPB*>(block);
    const ExecPostedProcRec* const record = pb->record;
    const MgErr err = CodeOf([&] { return ReleaseRefs(*pb); });
    if (!record || ExecPostedProcRec::StillValid(record))
        pb->error = err;
    return 0;
}

// -- What this engine doesn't offer

int32_t GetJQObjRefEventProc(void* block)
{
    auto* const pb = static_cast<GetObjRefPB*>(block);
    pb->ref = 0;
    pb->error = kNotSupportedErr;
    return 0;
}

int32_t TypeCastObjRefEventProc(void* block)
{
    auto* const pb = static_cast<TypeCastRefPB*>(block);
    const TDR from = pb->typeMap ? pb->typeMap->GetTME(pb->from).GetTD() : TDR();
    const int32_t classId = TDRJQObjRefnum(from).GetClassID();
    pb->result = 0;
    if (classId == kClassApplication) {
        DBG_REPORT(kDWarn, "TypeCastObjRefEventProc : App Ref typecasting not done yet");
        pb->error = kFailureErr;
    } else {
        pb->error = IsProjClassId(classId) ? kArgErr : kNotSupportedErr;
    }
    return 0;
}

static int32_t NewKQEventProc(void* block)
{
    static_cast<PostedRefPB*>(block)->error = kNotInThisSystemErr;
    return 0;
}

// -- Numbers of the posted requests

static int32_t WithoutMemory(void* block)
{
    static_cast<PostedRefPB*>(block)->error = kMemErr;
    return 0;
}

// Releases a single reference to a unit or an application at once when there is no memory to post the request, because few programs try
// again. Compiled code may release these two kinds on its own threads.
static int32_t ReleaseWithoutMemory(void* block)
{
    auto* const pb = static_cast<ReleaseRefPB*>(block);
    const bool mayRelease = JQObjClassInherits(pb->classId, kClassUnit) || JQObjClassInherits(pb->classId, kClassApplication);
    pb->error = pb->isArray || !mayRelease ? kMemErr : CodeOf([=] { return ReleaseRefs(*pb); });
    return 0;
}

MgErr RegisterPostedRefProcs()
{
    static constexpr std::pair<int32_t, ExecPostedProc> kProcs[] = {
        {3, GetKQRefEventProc},    {4, JQObjAttrEventProc},   {5, ReleaseKQRefEventProc}, {6, JQObjMethEventProc},
        {7, GetJQAppRefEventProc}, {9, GetJQObjRefEventProc}, {10, NewKQEventProc},       {11, NewKQEventProc},
        {12, TypeCastObjRefEventProc},
    };
    for (const auto& [number, proc] : kProcs)
        if (const MgErr err = RegisterExecPostedProc(number, proc, proc == ReleaseKQRefEventProc ? ReleaseWithoutMemory : WithoutMemory))
            return err;
    return kNoErr;
}
