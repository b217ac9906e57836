#include "services/files/FileOpening.h"
#include "components/IGexon.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "exec/cleanup/CleanupTable.h"
#include "files/manager/SystemDirs.h"
#include "files/paths/PathFunctions.h"
#include "objects/IsARefnum.h"
#include "services/files/Datalogs.h"
#include "services/files/FileDialogs.h"

const JQContext* ContextOf(OrNull<const DSHeader*> dataSpace)
{
    return dataSpace && dataSpace->unit ? Component<IGexon>::Get().GetContext(dataSpace->unit) : nullptr;
}

static void CloseWithProgram(void* refnum) { (void)CloseFileRefNum(uint32_t(reinterpret_cast<uintptr_t>(refnum))); }
static void SetCleanup(uint32_t refnum, CleanupMode mode)
{
    RTSetCleanupProc(CloseWithProgram, reinterpret_cast<void*>(uintptr_t(refnum)), mode);
}

MgErr CheckPath(ConstPath path) { return FIsAbsPath(path) && !FIsEmptyPath(path) ? kNoErr : kNotAbsolutePathErr; }

MgErr CreateFileWithRefNum(ConstPath path, FileOpenMode access, FileDenyMode deny, const TDR& recordTypeOrNone, bool always, uint32_t* refnum)
{
    *refnum = 0;
    if (deny < kFMDenyAll || deny > kFMDenyNone)
        return kArgErr;
    File file = nullptr;
    const FileOpenMode mode = recordTypeOrNone ? kFMReadWrite : access;  // a datalog's header is read and written
    const auto create = always ? FCreateAlways : FCreate;
    if (const MgErr err = create(&file, path, FGetDefPerm(0666), mode, deny, nullptr))
        return err;
    RecordFormat records{recordTypeOrNone};
    MgErr err = recordTypeOrNone ? CodeOf([&] { return StartDatalog(file, &records); }) : kNoErr;
    if (!err)
        err = NewFileRefNum(path, file, refnum, access, records);
    if (err)
        FMClose(file);
    return err;
}

// An open file, the refnum of a file that was created, or neither.
struct OpenedFile {
    File file = nullptr;
    uint32_t refnum = 0;
};

static bool OpensExisting(ConstPath path, FileOperation operation)
{
    return operation == kOpenFile || (operation == kOpenOrCreateFile && FExists(path) != kNothingThere);
}

static MgErr OpenFileByOperation(ConstPath path, FileOperation operation, FileOpenMode access, FileDenyMode deny, const TDR& recordType, OpenedFile* out)
{
    const FileExistence existence = FExists(path);
    if (existence == kFolderThere)
        return kWrongFileKindErr;
    switch (operation) {
    case kOpenOrCreateFile:
        if (existence == kNothingThere)
            return CreateFileWithRefNum(path, access, deny, recordType, false, &out->refnum);
        [[fallthrough]];
    case kOpenFile:
        return FMOpen(&out->file, path, access, deny);
    case kCreateFile:
        return CreateFileWithRefNum(path, access, deny, recordType, false, &out->refnum);
    case kReplaceFile:
        if (existence == kNothingThere)
            return kNotFoundErr;
        [[fallthrough]];
    case kReplaceOrCreateFile:
    case kReplaceOrCreateAfterAsking:
        return CreateFileWithRefNum(path, access, deny, recordType, true, &out->refnum);
    default:
        return kNoErr;
    }
}

static MgErr GiveRefnum(OrNull<ConstPath> path, FileOpenMode access, const RecordFormat& records, OpenedFile* opened)
{
    if (!opened->file)
        return kNoErr;
    const MgErr err = NewFileRefNum(path, opened->file, &opened->refnum, access, records);
    if (err)
        FMClose(opened->file);
    return err;
}

MgErr FPOpenFilePrim(ConstPath path, FileOperation operation, FileOpenMode access, OrNull<uint32_t*> refnum, Bool32 unbuffered)
{
    if (refnum)
        *refnum = 0;
    if (const MgErr err = CheckPath(path))
        return err;
    access = FileOpenMode(uint16_t(access) + (unbuffered ? kFMUnbuffered : 0));
    if (!IsOpenMode(access))
        return kArgErr;
    OpenedFile opened;
    MgErr err = OpenFileByOperation(path, FileOperation(uint16_t(operation)), access, kFMDenyNone, TDR(), &opened);
    if (!err)
        err = GiveRefnum(path, access, {}, &opened);
    if (err || !opened.refnum)
        return err;
    if (!refnum)
        return CloseFileRefNum(opened.refnum);
    *refnum = opened.refnum;
    SetCleanup(*refnum, kCleanupOnIdle);
    return kNoErr;
}

// -- With datalogs

static MgErr ConvertDatalog(uint32_t* refnum, FileDenyMode deny, OrNull<const DSHeader*> dataSpace)
{
    const MgErr err = CodeOf([&] { return UpgradeDatalogFile(*refnum, deny, ContextOf(dataSpace)); });
    if (err)
        CloseFileRefNum(std::exchange(*refnum, 0));
    else
        SetCleanup(*refnum, kCleanupOnIdle);
    return err;
}

MgErr RTFPOpen(ConstPath path, FileOperation operation, FileOpenMode access, FileDenyMode deny, OrNull<const DSTM*> map,
               int32_t recordTypeIndex, uint32_t* refnumInOut, Bool32 convert, OrNull<const DSHeader*> dataSpace)
{
    operation = FileOperation(uint16_t(operation));
    access = FileOpenMode(uint16_t(access));
    deny = FileDenyMode(uint16_t(deny));
    if (!refnumInOut)
        return kArgErr;
    if (convert)
        return ConvertDatalog(refnumInOut, deny, dataSpace);
    *refnumInOut = 0;
    if (const MgErr err = CheckPath(path))
        return err;
    const TDR type = TypeAt(map, recordTypeIndex);
    if (!IsOpenMode(access) || deny > kFMDenyNone)
        return kArgErr;
    if (type && PlainMode(access) == kFMTruncate && OpensExisting(path, operation))
        return kArgErr;  // truncating would destroy the datalog
    if (type && PlainMode(access) >= kFMWriteOnly)
        access = FileOpenMode(kFMReadWrite + (access & kFMUnbuffered));  // the datalog's header has to be read
    OpenedFile opened;
    MgErr err = OpenFileByOperation(path, operation, access, deny, type, &opened);
    if (err)
        return err;
    RecordFormat records{type};
    bool isOld = false;
    if (type && opened.file) {
        err = CodeOf([&] { return CheckDatalogFile(opened.file, ContextOf(dataSpace), &records, &isOld); });
        if (err) {
            FMClose(opened.file);
            return err;
        }
    }
    err = GiveRefnum(path, access, records, &opened);
    *refnumInOut = opened.refnum;
    if (err || !*refnumInOut)
        return err;
    const bool writes = PlainMode(access) != kFMReadOnly;
    if (const UsedFile file(*refnumInOut); type && file) {
        const DatalogHolder turn(file);
        turn.Forget();  // the file may have been written as a byte stream
        if (writes && opened.file && !isOld)
            err = CodeOf([&] { return MendDatalog(file); });
    }
    if (err) {
        (void)CloseFileRefNum(std::exchange(*refnumInOut, 0));
        return err;
    }
    if (isOld && writes)
        return kConvertFirst;
    SetCleanup(*refnumInOut, kCleanupOnIdle);
    return kNoErr;
}

// -- With refnums

MgErr FPClose(uint32_t refnum) { return CloseFileRefNum(refnum); }

MgErr RTFPClose(uint32_t refnum)
{
    SetCleanup(refnum, kCleanupRemove);
    return FPClose(refnum);
}

static MgErr Reopen(const UsedFile& old, int64_t position, FileDenyMode deny, File* file)
{
    // A file that was opened to be emptied must not be emptied again.
    const FileOpenMode access = PlainMode(old->access) == kFMTruncate ? kFMWriteOnly : old->access;
    if (const MgErr err = FMOpen(file, &old->path, access, deny))
        return err;
    const MgErr err = FMSeek64(*file, position, kFMFromStart);
    if (err)
        FMClose(*file);
    return err;
}

MgErr FPDenyAccess(uint32_t refnum, FileDenyMode deny)
{
    deny = FileDenyMode(uint16_t(deny));
    if (deny > kFMDenyNone)
        return kArgErr;
    const UsedFile old(refnum);
    if (!old)
        return old.Error();
    CFInfoRec info;
    int64_t position = 0;
    MgErr err = FGetInfo64(&old->path, &info);
    if (!err)
        err = FFlush(old->file);
    if (!err)
        err = FMTell64(old->file, &position);
    if (err)
        return err;
    File file = nullptr;
    err = Reopen(old, position, deny, &file);
    if (!err) {
        err = ExchangeFile(refnum, file, old->records, old->currentRecord);
        if (err)
            FMClose(file);
    }
    if (err)
        RTFPClose(refnum);
    return err;
}

MgErr FPFlush(uint32_t refnum)
{
    const UsedFile file(refnum);
    return file ? FFlush(file->file) : file.Error();
}

MgErr FPRefnumToPath(uint32_t refnum, Path* path)
{
    if (!path)
        return kArgErr;
    if (!*path && !(*path = FNotAPath(nullptr)))
        return kMemErr;
    const MgErr err = FRefNumToPath(refnum, *path);
    return err == kArgErr ? kNoErr : err;
}

int32_t FPIsARefnumDSP(OrNull<const DSHeader*> dataSpace, uint32_t refnum, int32_t refnumKind, int32_t classIdOrNone)
{
    return CallIsARefnumFunction(refnumKind, const_cast<JQContext*>(ContextOf(dataSpace)), int32_t(refnum), classIdOrNone) != 0;
}

MgErr SetFileIOErrorText(OrNull<LStrHandle*> text, uint32_t refnumOrNone, OrNull<ConstPath> path, MgErr err)
{
    if (!err || !text)
        return err;
    const UsedFile file(refnumOrNone);
    ConstPath source = file ? &file->path : path;
    if (!source || FPathToDSString(source, text)) {
        DSDisposeHandle(*text);
        *text = nullptr;
    }
    return err;
}

MgErr UnbufferedIOSizeErr(uint32_t refnum, uint32_t size, bool isTransfer)
{
    const UsedFile file(refnum);
    uint32_t sector = 0;
    if (!file || file->access < kFMUnbuffered || FMGetVolInfo64(&file->path, nullptr, nullptr, &sector) || !sector)
        return kArgErr;
    return size % sector ? kSectorSizeErr : isTransfer ? kSectorAlignmentErr : kArgErr;
}

MgErr InitFileIO()
{
    const MgErr err = InitFileRefnums();
    return err ? err : RegisterFileDialogs();
}

void UninitFileIO() { UninitFileRefnums(); }
