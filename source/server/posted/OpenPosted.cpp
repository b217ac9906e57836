#include "context/JQContext.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/posted/ExecPostedProc.h"
#include "exec/systems/QElement.h"
#include "files/manager/SystemDirs.h"
#include "files/paths/PathFunctions.h"
#include "net/Errands.h"
#include "net/ServiceLocator.h"
#include "server/posted/Answers.h"
#include "server/posted/PostedRefs.h"
#include "server/refs/Opening.h"
#include "server/ThisApp.h"
#include "text/strings/StringUtils.h"
#include "types/core/DSTM.h"
#include "units/Gexon.h"
#include <memory>

static Gexon* CallerOf(const PostedRefPB& pb) { return pb.clump->dataSpace->unit; }

static void StoreErrorText(PostedRefPB* pb, ConstPStr text)
{
    if (text[0])
        (void)PToLHStr(text, &pb->errorText);  // without memory for the text, the program only gets the code
}

static MgErr AbsolutePath(const GetKQRefPB& pb, PathRef* path)
{
    *path = PathRef(pb.path);
    if (!FIsAPathOfType(pb.path, kRelPathCode))
        return kNoErr;
    const ConstPath base = pb.base ? pb.base->m_identity.GetPath() : nullptr;
    PathRef folder(PathRef::kAbsolute);
    Path out = &folder;
    if (const MgErr err = base ? FDirName(base, out) : FAppPath(&out))
        return err;
    return FAddPath(&folder, pb.path, path);
}

namespace {

// One request to open a reference. The main thread serves it while the clump waits. The unit may take long to get ready, and meanwhile the
// program may end, which frees its block. So the result is kept here.
struct Opening {
    const GetKQRefPB* const pb;
    const TDR type;
    uint32_t ref = 0;
    uint8_t errorText[256] = {};
    GetKQAsyncRef* async = nullptr;

    KQRefRequest Request()
    {
        return {.type = type, .options = pb->options, .password = pb->password, .caller = CallerOf(*pb), .errorText = errorText, .client = ClientOf(*pb)};
    }
    MgErr ByPath(const PathRef& path) { return KQRefGetByPath(pb->appRef, &path, Request(), &ref, &async); }
    MgErr ByName(const QualifiedName& name) { return KQRefGetByName(pb->appRef, name, Request(), &ref, &async); }
    MgErr Open()
    {
        PathRef path;
        QualifiedName name;
        switch (pb->naming) {
        case kNamedByPath:
            if (const MgErr err = AbsolutePath(*pb, &path))
                return err;
            return ByPath(path);
        case kNamedByName:
            if (const MgErr err = name.FromLStr(pb->name ? *pb->name : nullptr))
                return err;
            return ByName(name);
        case kNamedByUnit:
            if (!pb->unit)
                return kArgErr;
            return pb->unit->m_identity.GetPath() ? ByPath(PathRef(pb->unit->m_identity.GetPath())) : ByName(QualifiedName(pb->unit->m_identity.GetName()));
        }
        return kArgErr;
    }
};

}  // namespace

static void StoreErrorText(PostedRefPB* pb, const std::string& text)
{
    if (!text.empty())
        (void)LStrFromPtr(&pb->errorText, int32_t(text.size()), text.data());
}

static ConstPath KnownPath(const GetKQRefPB& pb)
{
    return pb.naming == kNamedByPath ? pb.path : pb.naming == kNamedByUnit && pb.unit ? pb.unit->m_identity.GetPath() : nullptr;
}

static std::string KnownName(const GetKQRefPB& pb)
{
    std::string name;
    if (pb.naming == kNamedByUnit && pb.unit)
        (void)pb.unit->m_identity.GetName().ToString(name);  // without memory the log has no name
    return pb.naming == kNamedByName ? StdStringFromLStr(pb.name) : name;
}

static void TakeAnswer(GetKQRefPB* pb, const GetKQAsyncRef& ref)
{
    pb->ref = ref.vRef;
    pb->error = ref.err;
    if (!ref.err || !ref.eStr.empty())
        return StoreErrorText(pb, ref.err ? ref.eStr : "");
    uint8_t text[256] = {};
    if (const ConstPath path = KnownPath(*pb))
        AddRefText(text, kKQNotUsableText, path);
    else
        AddRefText(text, kNoKQOfThatNameText, KnownName(*pb));
    StoreErrorText(pb, text);
}

int32_t GetKQRefEventProc(void* block)
{
    constexpr auto kFromPrograms = KQRefOptions(0x4007F);
    auto* const pb = static_cast<GetKQRefPB*>(block);
    pb->ref = 0;
    pb->reply = nullptr;
    pb->options = (pb->options & kFromPrograms) | kKQRefTrusted | kKQRefClonesHere;
    if (pb->appRef == kLocalAppRef)
        pb->appRef = CallerOf(*pb)->GetContext()->GetImportedHandle();
    ExecPostedProcRec* const record = pb->record;
    Opening opening{pb, pb->typeMap ? pb->typeMap->GetTME(pb->type).GetTD() : TDR()};
    const MgErr err = CodeOf([&] { return opening.Open(); });
    const bool isAwaited = IsAwaited(record);
    if (isAwaited) {
        pb->ref = opening.ref;
        pb->error = err;
    }
    if (err == kInProgressErr && opening.async)
        return WaitForAnswer(pb, record, opening.async);
    if (!isAwaited)
        (void)KQRefPtrRelease(&opening.ref);
    else if (err)
        StoreErrorText(pb, opening.errorText);
    return 0;
}

// -- Applications

static void TakeAnswer(GetAppRefPB* pb, const GetAppAsyncRef& ref)
{
    pb->ref = ref.aRef;
    pb->error = ref.err;
    if (ref.err)
        StoreErrorText(pb, ref.eStr);
}

static int32_t OpenAtPort(GetAppRefPB* pb, uint32_t address, uint16_t port)
{
    uint8_t machine[256];
    uint8_t errorText[256] = {};
    GetAppAsyncRef* async = nullptr;
    LToPStr(*pb->machine, machine);
    pb->error = gJQAppRefGetByTCP ? CodeOf([&] {
        return gJQAppRefGetByTCP(CallerOf(*pb)->GetContext(), machine, port, pb->timer.TimeLeft(), &pb->ref, errorText, &async, address);
    }) : kNotSupportedErr;
    if (pb->error == kInProgressErr && async)
        return WaitForAnswer(pb, pb->record, async);
    if (pb->error)
        StoreErrorText(pb, errorText);
    return 0;
}

// Continues after a name server or locator has answered. The program that asked may have ended by then.
template <class Step> static void GoOn(ExecPostedProcRec* record, MgErr err, Step step)
{
    if (ExecPostedProcRec::StillValid(record)) {
        auto* const pb = reinterpret_cast<GetAppRefPB*>(record->pb);
        int32_t waits = 0;
        pb->error = err;
        if (const MgErr failure = err ? kNoErr : CodeOf([&] { waits = step(pb); }))
            pb->error = failure;
        if (waits)
            return;
        ExecPostedProcRec::Signal(record);
    }
    ExecPostedProcRec::Dispose(record);
}

namespace {
struct PortLookup {
    ExecPostedProcRec* record;
    uint32_t address;
    uint16_t port = 0;
};
}  // namespace

static void PortFound(MgErr err, void* data)
{
    const std::unique_ptr<PortLookup> lookup(static_cast<PortLookup*>(data));
    GoOn(lookup->record, err, [&](GetAppRefPB* pb) { return OpenAtPort(pb, lookup->address, lookup->port); });
}

static int32_t LookForPort(GetAppRefPB* pb, uint32_t address)
{
    constexpr int32_t kOnMainThread = 1;
    const std::string service = StdStringFromLStr(pb->serviceName);
    auto* const lookup = new PortLookup{pb->record, address};
    SvcLocUtil_GetServicePort(address, service, &lookup->port, uint32_t(pb->timer.TimeLeft()), {PortFound, lookup, kOnMainThread});
    return 1;
}

static int32_t OpenAt(GetAppRefPB* pb, uint32_t address)
{
    return pb->hasServiceName ? LookForPort(pb, address) : OpenAtPort(pb, address, pb->port);
}

static int32_t FindMachine(GetAppRefPB* pb)
{
    uint8_t machine[256];
    uint32_t address = 0;
    LToPStr(*pb->machine, machine);
    const auto found = [record = pb->record](MgErr err, uint32_t answer) {
        GoOn(record, err, [=](GetAppRefPB* asked) { return OpenAt(asked, answer); });
    };
    pb->error = pb->hasServiceName && !LHStrLen(pb->serviceName) ? kArgErr : AskForAddress(machine, &address, pb->timer.TimeLeft(), found);
    return pb->error == kInProgressErr ? 1 : pb->error ? 0 : OpenAt(pb, address);
}

static MgErr OpenOwnApplication(GetAppRefPB* pb)
{
    ThisApp* const app = CallerOf(*pb)->GetContext()->GetThisApp();
    pb->ref = app ? app->CreateJQAppReference() : 0;
    return pb->ref ? kNoErr : kNoFurtherLoadsErr;
}

int32_t GetJQAppRefEventProc(void* block)
{
    auto* const pb = static_cast<GetAppRefPB*>(block);
    pb->ref = 0;
    pb->reply = nullptr;
    pb->timer.Start(pb->timeOut);
    int32_t waits = 0;
    const MgErr err = CodeOf([&] {
        if (!pb->machine)
            pb->error = OpenOwnApplication(pb);
        else
            waits = FindMachine(pb);
    });
    if (err)
        pb->error = err;
    return waits;
}
