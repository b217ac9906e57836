#include "objects/sessions/RefnumData.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "objects/ObjManagers.h"
#include "objects/sessions/GMSession.h"
#include "objects/sessions/LibraryCalls.h"
#include "objects/sessions/SessionCleanup.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"
#include "types/kinds/refnums/RefnumServices.h"
#include "types/kinds/refnums/TDRefnum.h"

// Writing

namespace {

using FlattenProc = MgErr (*)(uint32_t session, int32_t* length, LStrHandle* data);
using Flatten2Proc = MgErr (*)(uint32_t session, int32_t* length, LStrHandle* data, int32_t mode, DSHeader* dataSpace, const void* datum);

// The library's procedure that turns a session into bytes.
struct Flattener {
    FlattenProc flatten = nullptr;
    Flatten2Proc flatten2 = nullptr;
    DSHeader* dataSpace;
    const void* datum;
    int32_t mode;
    uint32_t session = 0;

    void Find(const OMRCGenTypeProps& props)
    {
        (void)props.Hook(kProcFlatten2).Resolve(&flatten2);  // a missing library has no procedures
        if (!flatten2)
            (void)props.Hook(kProcFlatten).Resolve(&flatten);
    }
    bool IsFound() const { return flatten || flatten2; }
    MgErr Call(int32_t* length, OrNull<LStrHandle*> data) const
    {
        return CallLibrary([&] { return flatten2 ? flatten2(session, length, data, mode, dataSpace, datum) : flatten(session, length, data); });
    }
    int32_t Measure() const
    {
        constexpr int32_t kMaxLength = 0x7F000000;  // leaves room to add up the sizes of several data
        int32_t length = 0;
        if (Call(&length, nullptr) == kNoErr && length >= 0 && length < kMaxLength)
            return length;
        DBG_REPORT(kDWarn, "An error occurred while saving data in an external library, data will not be saved");
        return 0;
    }
};

}  // namespace

// Returns the library's path as text, with a folder that begins below the root.
static std::string LibraryText(const OMRCGenTypeProps& props)
{
    if (const std::string& inData = props.Values().texts[1]; !inData.empty())
        return inData;
    std::string text;
    if (props.GetLibraryPath().IsValid())
        (void)PathToUnixNameString(&props.GetLibraryPath(), &text);
    if (text.starts_with('.'))
        text.erase(0, 1);
    return (text.empty() || text.ends_with('/') ? text : text + '/') + props.GetLibraryName();
}

// Writes a session. Exactly `length` bytes are written, whatever the library does, because readers use the announced length to find what
// follows.
static int32_t WriteSession(const Flattener& flattener, int32_t length, JQDataWriter* writer)
{
    AutoDSHandle<LStrHandle> data(reinterpret_cast<LStrHandle>(DSNewHClr(length + 4)));
    MgErr err = data ? kNoErr : kMemErr;
    if (data)
        (*data)->cnt = length;
    int32_t given = length;
    if (!err && length)
        err = flattener.Call(&given, data.Slot());
    if (!err && LHStrLen(data) == length && DSGetHandleSize(data) >= uint32_t(length) + 4)
        return writer->WriteLStr(*data), length + 4;
    DBG_REPORT(kDWarn, "An error occured in an external library while saving data.");
    writer->WriteI32(length);
    writer->WriteZeros(length);
    writer->SetError(err ? err : kFailureErr);
    return length + 4;
}

const KeptRefnumData* KeptDataOf(OrNull<const RefObject*> refnum)
{
    const bool isObject = RefObjLookupRefnum(refnum, kLockIsHeld);
    return isObject && !(refnum->HasOpenSessions() && refnum->sessions[0].session) ? refnum->keptData.get() : nullptr;
}

// Writes where the class can be found again. Returns the number of bytes.
static int32_t WriteOrigin(const std::string& library, const std::string& provider, int32_t callingConvention, OrNull<JQDataWriter*> writer)
{
    if (writer) {
        writer->WriteLStrFromNarrow(library);
        writer->WriteLStrFromNarrow(provider);
        writer->WriteI32(callingConvention);
    }
    return int32_t(library.size() + 4 + provider.size() + 4 + 4);
}

// Writes data that no library has read. Returns their size, or 0 if there are none.
static int32_t WriteKeptData(OrNull<const RefObject*> refnum, OrNull<JQDataWriter*> writer)
{
    const ThMutexHolder hold(gRefObjMutex);
    const KeptRefnumData* const kept = KeptDataOf(refnum);
    if (!kept)
        return 0;
    const int32_t size = WriteOrigin(kept->library, kept->provider, kept->callingConvention, writer);
    if (writer)
        writer->WriteLStr(*kept->data.Get());
    return size + LHStrLen(kept->data) + 4;
}

// Returns the size that was announced last, or measures the session if none was.
static int32_t SizeToWrite(const RefObject* refnum, const Flattener& flattener)
{
    {
        const ThMutexHolder hold(gRefObjMutex);
        if (RefObjLookupRefnum(refnum, kLockIsHeld) && refnum->flattenedSize)
            return std::exchange(const_cast<RefObject*>(refnum)->flattenedSize, 0) - 4;
    }
    return flattener.Measure();
}

static int32_t MeasureSession(const RefObject* refnum, const Flattener& flattener)
{
    const int32_t size = flattener.Measure() + 4;
    const ThMutexHolder hold(gRefObjMutex);
    if (RefObjLookupRefnum(refnum, kLockIsHeld))
        const_cast<RefObject*>(refnum)->flattenedSize = size;
    return size;
}

// Writes the state of a refnum, and returns its size. If `writer` is null, only measures it.
static int32_t WriteState(OrNull<const RefObject*> refnum, Flattener* flattener, OrNull<const OMRCGenTypeProps*> props, OrNull<JQDataWriter*> writer)
{
    if (props && GMCookieToSesn(refnum, &flattener->session, nullptr) == kNoErr && flattener->session)
        flattener->Find(*props);
    if (flattener->IsFound())
        return writer ? WriteSession(*flattener, SizeToWrite(refnum, *flattener), writer) : MeasureSession(refnum, *flattener);
    if (writer)
        writer->WriteI32(0);
    return 4;
}

static int32_t Flatten(const TDROMId& id, OrNull<const RefObject*> refnum, Flattener* flattener, OrNull<JQDataWriter*> writer)
{
    if (const int32_t size = WriteKeptData(refnum, writer))
        return size;
    const OMRCGenTypeProps* const props = GMGetClassProps(id);
    const int32_t size = props ? WriteOrigin(LibraryText(*props), props->Hook(kProcClassInfo).GetName(), props->GetCallingConvention(), writer)
                               : WriteOrigin("", "", 1, writer);
    return size + WriteState(refnum, flattener, props, writer);
}

int32_t GMFlatRefnumDataSizeFlatten(const TDR& refnumType, OrNull<const RefObject*> refnum, bool write, OrNull<DSHeader*> dataSpace,
                                    OrNull<const void*> datum, OrNull<JQDataWriter*> writer, int32_t writerMode)
{
    int32_t size = 0;
    Flattener flattener{.dataSpace = dataSpace, .datum = datum, .mode = writerMode};
    const MgErr err = CodeOf([&] { size = Flatten(TDRRefnum(refnumType).GetDAZu(), refnum, &flattener, write ? writer : nullptr); });
    if (err && writer)
        writer->SetError(err);
    return size;
}

// Reading

using UnflattenProc = MgErr (*)(uint32_t* session, LStrHandle* data);

// Lets the library read the data. It gets a copy, because it may change the data and then refuse them.
static MgErr Unflatten(const OMRCGenTypeProps& props, OrNull<LStrHandle> data, uint32_t* session)
{
    UnflattenProc unflatten = nullptr;
    if (const MgErr err = props.Hook(kProcUnflatten).Resolve(&unflatten); err || !unflatten)
        return err ? err : kNotSupportedErr;
    if (props.GetInheritanceMode() == kMatchParents)
        DBG_REPORT(kDWarnInternal, "GMFlatRefnumDataUnflatten does not support StrictInheritance");
    AutoDSHandle<LStrHandle> copy;
    if (const MgErr err = DSCopyHandle(copy.Slot(), data))
        return err;
    const MgErr err = CallLibrary([&] { return unflatten(session, copy.Slot()); });
    if (err == kLibraryFailedErr)
        DBG_REPORT(kDWarn, "An exception was thrown while registering data in external library");
    return err;
}

static MgErr Register(uint32_t session, RefObject** refnum, const TDR& type)
{
    return GMRegisterSesnTDR(nullptr, session, 0, refnum, type, kNoCleanup, gMyComputerJQContext);
}

MgErr KeepRefnumData(std::unique_ptr<KeptRefnumData> data, RefObject** refnumInOut, const TDR& refnumType)
{
    const ThMutexHolder hold(gRefObjMutex);
    if (RefObjLookupRefnum(*refnumInOut, kLockIsHeld) && ((*refnumInOut)->isBusy || ((*refnumInOut)->HasOpenSessions() && (*refnumInOut)->sessions[0].session)))
        return kNoErr;
    if (const MgErr err = Register(0, refnumInOut, refnumType))
        return err;
    (*refnumInOut)->keptData = std::move(data);
    DBG_REPORT(kDPrintf, "Don't have a flatten function");
    return kNoErr;
}

static const OMRCGenTypeProps* FindClassOfData(const TDROMId& id, int32_t convention, const std::string& library, const std::string& provider)
{
    const OMRCGenTypeProps* const props = GMGetClassProps(id);
    if ((props && ObjManagers::GetClass(id)) || library.empty() || provider.empty())
        return props;
    (void)GMRegisterClassFromFlatInfo(id, convention, library, provider);  // if this fails, the data are kept unread
    return GMGetClassProps(id);
}

MgErr GMFlatRefnumDataUnflatten(const TDR& refnumType, OrNull<RefObject**> refnumInOut, JQDataReader* reader)
{
    return CodeOf([&]() -> MgErr {
        auto data = std::make_unique<KeptRefnumData>();
        reader->ReadLStrAsNarrow(&data->library);
        reader->ReadLStrAsNarrow(&data->provider);
        data->callingConvention = reader->ReadI32();
        data->data.Reset(reader->ReadLStr());
        if (const MgErr err = reader->GetError(); err || !refnumInOut)
            return err;
        const OMRCGenTypeProps* const props = FindClassOfData(TDRRefnum(refnumType).GetDAZu(), data->callingConvention, data->library, data->provider);
        if (!data->data)
            return kNoErr;  // the data hold no session
        uint32_t session = 0;
        if (!props || Unflatten(*props, data->data, &session))
            return KeepRefnumData(std::move(data), refnumInOut, refnumType);
        const ThMutexHolder hold(gRefObjMutex);
        return Register(session, refnumInOut, refnumType);
    });
}
