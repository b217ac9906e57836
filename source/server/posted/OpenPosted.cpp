#include "context/JQContext.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/posted/ExecPostedProc.h"
#include "exec/systems/QElement.h"
#include "files/manager/SystemDirs.h"
#include "files/paths/PathFunctions.h"
#include "server/KQRef.h"
#include "server/posted/PostedRefs.h"
#include "server/ThisApp.h"
#include "types/core/DSTM.h"
#include "units/Gexon.h"

static Gexon* CallerOf(const PostedRefPB& pb) { return pb.clump->dataSpace->unit; }

static void StoreErrorText(PostedRefPB* pb, ConstPStr text)
{
    if (text[0])
        (void)PToLHStr(text, &pb->errorText);  // the code alone must do without memory
}

static MgErr AbsolutePath(const GetKQRefPB& pb, PathRef* path)
{
    *path = PathRef(pb.path);
    if (!FIsAPathOfType(pb.path, PathRef::kRelative))
        return kNoErr;
    const ConstPath base = pb.base ? pb.base->m_identity.GetPath() : nullptr;
    PathRef folder(PathRef::kAbsolute);
    Path out = &folder;
    if (const MgErr err = base ? FDirName(base, out) : FAppPath(&out))
        return err;
    return FAddPath(&folder, pb.path, path);
}

namespace {

// One request. The main thread serves it, and the clump waits.
struct Opening {
    GetKQRefPB* const pb;
    const TDR type;
    uint8_t errorText[256] = {};
    GetKQAsyncRef* async = nullptr;

    MgErr ByPath(ConstPath path)
    {
        return KQRefGetByPath(pb->appRef, path, type, pb->options, pb->password, CallerOf(*pb), &pb->ref, errorText, &async);
    }
    MgErr ByName(const QualifiedName& name)
    {
        return KQRefGetByName(pb->appRef, name, type, pb->options, pb->password, CallerOf(*pb), &pb->ref, errorText, &async);
    }
    MgErr Open()
    {
        PathRef path;
        QualifiedName name;
        switch (pb->naming) {
        case kNamedByPath:
            if (const MgErr err = AbsolutePath(*pb, &path))
                return err;
            return ByPath(&path);
        case kNamedByName:
            if (const MgErr err = name.FromLStr(pb->name ? *pb->name : nullptr))
                return err;
            return ByName(name);
        case kNamedByUnit:
            if (!pb->unit)
                return kArgErr;
            return pb->unit->m_identity.GetPath() ? ByPath(pb->unit->m_identity.GetPath()) : ByName(pb->unit->m_identity.GetName());
        }
        return kArgErr;
    }
};

}  // namespace

int32_t GetKQRefEventProc(void* block)
{
    constexpr uint32_t kFromPrograms = 0x4007F;
    auto* const pb = static_cast<GetKQRefPB*>(block);
    pb->ref = 0;
    pb->options = (pb->options & kFromPrograms) | kKQRefTrusted | kKQRefClonesHere;
    if (pb->appRef == kLocalAppRef)
        pb->appRef = CallerOf(*pb)->GetContext()->GetImportedHandle();
    Opening opening{pb, pb->typeMap ? pb->typeMap->GetTME(pb->type).GetTD() : TDR()};
    pb->error = CodeOf([&] { return opening.Open(); });
    if (pb->error)
        StoreErrorText(pb, opening.errorText);
    return 0;
}

int32_t GetJQAppRefEventProc(void* block)
{
    constexpr MgErr kContextRefusesErr = 1532;
    auto* const pb = static_cast<GetAppRefPB*>(block);
    pb->ref = 0;
    if (pb->machine) {
        pb->error = kNotSupportedErr;
        return 0;
    }
    ThisApp* const app = CallerOf(*pb)->GetContext()->GetThisApp();
    pb->ref = app ? app->CreateJQAppReference() : 0;
    pb->error = pb->ref ? kNoErr : kContextRefusesErr;
    return 0;
}
