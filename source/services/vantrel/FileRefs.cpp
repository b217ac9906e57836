/*
 * Opens and closes the module's files and gives programs refnums for them. A cookie jar maps each
 * refnum to the module's file number, and a cleanup procedure closes what a program leaves open
 * when it ends. Calls into the module run under gVntMutex through CallVantrel, while closes for
 * ended programs run as slow calls that are counted until they finish. Opening a file and shutting
 * down wait for that count to reach zero. The mutex and the jar must exist before the first call
 * and outlive the last close.
 */
#include "services/vantrel/FileRefs.h"
#include "components/SlowCalls.h"
#include "core/JQExcept.h"
#include "core/ProcArguments.h"
#include "core/lists/CookieJar.h"
#include "core/threads/ThEvent.h"
#include "diagnostics/DebugTools.h"
#include "exec/cleanup/CleanupTable.h"
#include "exec/systems/EContext.h"
#include "external/LibraryFiles.h"
#include "files/manager/SystemDirs.h"
#include "files/paths/PathFunctions.h"
#include "objects/IsARefnum.h"
#include "services/vantrel/AdvancedFiles.h"
#include "services/vantrel/CallFrame.h"
#include "services/vantrel/Names.h"
#include "types/kinds/refnums/RefnumKinds.h"
#include <atomic>
#include <utility>

static constinit CookieJar<int32_t> gVntCookieJar;

int32_t IsVantrelFileRefNum(OrNull<JQContext*> context, int32_t refnum, int32_t)
{
    return gVntCookieJar.IsValid() && gVntCookieJar.IsACookie(uint32_t(refnum));
}

// -- For all calls

int32_t VantrelRefnumToFileId(uint32_t refnum)
{
    // Refnums that the jar doesn't know, and calls while there is no jar, end in kVntBadRefnumErr
    // before the module sees a file number.
    int32_t file = -1;
    if (!gVntCookieJar.IsValid() || gVntCookieJar.GetCookieInfo(refnum, &file))
        throw vntException(kVntBadRefnumErr);
    return file;
}

// Closes the file even if there are errors, since no program can close it any more. Returns the error if the file wasn't closed in order.
static MgErr CloseForGood(uint32_t refnum)
{
    // The normal close refuses advanced files with kVntAdvancedErr, which is how this function
    // learns which of the two closes it needs.
    MgErr err = VNTFileClose(refnum);
    if (err == kVntAdvancedErr)
        err = VNTAdvFileClose(refnum, nullptr, 0);
    if (!err || !gVntCookieJar.IsACookie(refnum))  // it was closed; perhaps the module couldn't be unloaded
        return kNoErr;
    (void)CallVantrel([=] {
        const int32_t file = VantrelRefnumToFileId(refnum);
        // Goes before the module's close, which may throw: the refnum must be gone in any case.
        DisposeVantrelRefnum(refnum);
        if (VantrelLibraryIsLoaded())
            gVantrel.VntFileClose(file);
    });
    return err;
}

static PathRef PathOfVantrelFile(VntFile file)
{
    VntText text;
    gVantrel.VntGetFilePathA(text.Slot(), file);
    return PathFromLibraries(text.Get());
}

// Closes a file that a program has left open. Errors go to the console, since no program gets them.
static void CloseLeftOpen(uint32_t refnum)
{
    // Stays in the message if the path can't be found out. The path must be asked for before the
    // close, after which the refnum leads nowhere.
    std::string name = "A measurement file";
    (void)CallVantrel([&] {
        const int32_t file = VantrelRefnumToFileId(refnum);
        if (VantrelLibraryIsLoaded())
            name = PathOfVantrelFile(file).ToString(PathRef::kStringDisplay);
    });
    if (const MgErr err = CloseForGood(refnum))
        (void)CodeOf([&] {
            TellUser(name + " was left open by its program and can't be closed, error " + std::to_string(err) + ". The last values may be missing", kDWarn);
        });
}

// The number of closes that were requested and haven't finished yet.
static constinit std::atomic<int32_t> gAreBeingClosed = 0;

bool AreVantrelFilesBeingClosed() { return gAreBeingClosed; }
// Don't call this while holding gVntMutex: the closes need it, and the count would never fall.
void AwaitVantrelCloses()
{
    while (AreVantrelFilesBeingClosed())
        ThSleep(1);
}

// Called when the program has ended. Runs as a slow call: the module makes one call at a time, and those of other programs may last, for
// instance when they write to a slow disk.
static void VNTCleanUpCallback(void* refnum)
{
    // Counted here rather than in the slow call, so that a waiting thread also sees closes that
    // haven't started.
    ++gAreBeingClosed;
    MakeSlowCall([refnum] {
        CloseLeftOpen(AsNumber(refnum));
        --gAreBeingClosed;
    });
}

// Takes over the file: if no refnum can be made, the file is closed before the exception leaves,
// and the caller has nothing to clean up.
uint32_t NewVantrelRefnum(VntFile fileGivenAway)
{
    const uint32_t refnum = gVntCookieJar.IsValid() ? gVntCookieJar.NewCookie(fileGivenAway) : 0;
    if (!refnum) {
        (void)ResultOfVantrel([=] { gVantrel.VntFileClose(fileGivenAway); });
        throw vntException(kIOErr);
    }
    // Cleanup is tied to the running program, so it is registered only if there is one.
    if (GetCurrentQElement())
        (void)RTSetCleanupProc(VNTCleanUpCallback, AsArgument(refnum), kCleanupOnIdle);
    return refnum;
}

// Removes the cleanup as well, which would otherwise run at the program's end for a refnum that no
// longer exists.
void DisposeVantrelRefnum(uint32_t refnum)
{
    (void)RTSetCleanupProc(VNTCleanUpCallback, AsArgument(refnum), kCleanupRemove);
    gVntCookieJar.DisposeCookie(refnum);
}

std::string TextOfVantrelPath(ConstPath absolutePath)
{
    std::string text;
    if (!FIsAbsPath(absolutePath))
        throw vntException(kArgErr);
    OrThrow(PathForLibraries(absolutePath, &text));
    return text;
}

// The object with empty group and channel names stands for the file itself. It is created only if
// missing, so an operation that opened a file with contents does no harm.
void CreateVantrelFileObject(VntFile file)
{
    const std::string path = MakeVantrelObjPath("", "");
    int32_t object = -1;
    gVantrel.VntFileGetObjIdFromPathA(path.c_str(), file, &object);
    if (object == -1)
        gVantrel.VntObjCreateExA(path.c_str(), kVntFileObject, file, &object);
}

void RefuseAdvancedVantrelFile(VntFile file)
{
    // Starts as 1, so that a file counts as advanced unless the module says otherwise.
    int32_t isAdvanced = 1;
    gVantrel.VntIsFileAdv(&isAdvanced, file);
    if (isAdvanced)
        throw vntException(kVntAdvancedErr);
}

// Commits what the call has written. A call that fails leaves nothing pending, so either all of its data are written or none.
void CommitVantrelFileBuffer(VntFile file)
{
    // The order matters: pending data must be flushed before the buffer is cleared, and if the
    // flush throws, neither the clearing nor the resetting of the error happens here.
    if (gVantrel.VntFileBufIsTransactionPending(file))
        gVantrel.VntFileBufFlush(kVntCommit, file);
    gVantrel.VntFileBufClear(file);
    gVantrel.VntFileBufErrorSet(kNoErr, file);
}

// -- Opening and closing

static int32_t VntFileVersionCode(int32_t format)
{
    constexpr int32_t kOldest = 4712, kNewest = 4713;
    // Format 0 gives 4712 and format 1 gives 4713; other numbers are refused before the module is
    // asked to open anything.
    if (format != 0 && format != 1)
        throw vntException(kVntFormatErr);
    return format ? kNewest : kOldest;
}

MgErr VNTFileOpen(ConstPath path, OrNull<uint32_t*> refnum, int32_t operation, int32_t options, int32_t, Bool32 isNewFormat)
{
    // A program that has just ended may still have the same file open. The wait comes before
    // CallVantrel takes the mutex that those closes need.
    AwaitVantrelCloses();
    // Lives outside the work below, so that a file can still be closed if a step after making the
    // refnum fails.
    uint32_t made = 0;
    const MgErr err = CallVantrel([&] {
        LoadVantrelLibrary();
        const std::string text = TextOfVantrelPath(path);
        // Only the low 16 bits of the argument count.
        const int32_t version = VntFileVersionCode(int16_t(isNewFormat));
        constexpr int32_t kFlag = 0x80;
        int32_t file = 0;
        // Options 0 and 1 set the flag, others don't. Here too only the low 16 bits count: 0x10001
        // is treated as 1.
        gVantrel.VntFileOpenExA(text.c_str(), operation, uint16_t(options) <= 1 ? kFlag : 0, version, &file);
        made = NewVantrelRefnum(file);
        if (operation != kVntOpenExisting)
            CreateVantrelFileObject(file);
    });
    // Runs after CallVantrel has released the mutex, and the program never sees this refnum.
    if (err && made)
        (void)CloseForGood(made);  // the program gets the first error
    else if (!err && refnum)
        *refnum = made;
    return err;
}

MgErr VNTFileClose(uint32_t refnum)
{
    return CallVantrel([=] {
        const int32_t file = VantrelRefnumToFileId(refnum);
        if (!VantrelLibraryIsLoaded())
            return;
        // Each step may throw, and the refnum is disposed of last. After a failure it therefore
        // stays valid, and CloseForGood can tell from it that the file is still open.
        RefuseAdvancedVantrelFile(file);
        CommitVantrelFileBuffer(file);
        gVantrel.VntFileClose(file);
        DisposeVantrelRefnum(refnum);
    });
}

MgErr VNTFileFlush(uint32_t refnum)
{
    return CallVantrelFile(refnum, FileBuffer::kStays, [](int32_t file) { gVantrel.VntFileBufFlush(kVntToDisk, file); });
}

MgErr VNTFileDefragment(ConstPath path)
{
    return CallVantrel([=] {
        LoadVantrelLibrary();
        const std::string text = TextOfVantrelPath(path);
        Path temporary = OrThrow(FTmpFilePath("jqt%ld.vantrel", nullptr));
        // The error is caught here so that the temporary path is destroyed before the error is
        // returned.
        const MgErr err = ResultOfVantrel([&] { gVantrel.VntFileDefragmentA(text.c_str(), TextOfVantrelPath(temporary).c_str()); });
        FDestroyPath(&temporary);
        return err;
    });
}

// -- What refnums stand for

MgErr VNTRefNumToPath(uint32_t refnum, OrNull<Path*> pathInOut)
{
    if (!pathInOut)
        return kNoErr;
    const MgErr err = CallVantrel([=] {
        LoadVantrelLibrary();
        int32_t file = -1;
        OrThrow(gVntCookieJar.GetCookieInfo(refnum, &file));
        OrThrow(PathOfVantrelFile(file).CopyToPath(pathInOut));
    });
    // After an error the program gets an invalid path rather than the one that it passed in.
    if (err)
        *pathInOut = FNotAPath(*pathInOut);
    // kArgErr isn't reported: in that case the invalid path is the only sign of failure.
    return err == kArgErr ? kNoErr : err;
}

MgErr VNTFileRefnumToFileID(uint32_t refnum, OrNull<LStrHandle> group, OrNull<LStrHandle> channel, OrNull<uint64_t*> fileOut,
                            OrNull<uint64_t*> objectOut)
{
    // Both outputs are written even after an error. An unknown number then arrives as 4294967295,
    // because the casts to uint32_t keep the sign from spreading into the upper 32 bits.
    int32_t knownFile = -1, object = -1;
    const MgErr err = CallVantrelFile(refnum, FileBuffer::kStays, [&](int32_t file) {
        if (file == -1)
            throw vntException(kVntBadRefnumErr);
        knownFile = file;
        // Creates the object if the file doesn't have it, so asking for a number can add a group
        // or channel.
        gVantrel.VntObjCreateOrGetA(MakeVantrelObjPath(VantrelName(group), VantrelName(channel)).c_str(), file, &object);
        uint32_t flags = 0;
        gVantrel.VntFileBufIteratorGroupSetActiveStatus(0, file);
        gVantrel.VntFileBufRead(kVntReadObjects, &flags, file);
        gVantrel.VntFileBufIteratorGroupSetActiveStatus(1, file);
    });
    if (fileOut)
        *fileOut = uint32_t(knownFile);
    if (objectOut)
        *objectOut = uint32_t(object);
    return err;
}

// -- Start and stop

MgErr InitVantrelSupport()
{
    // Each step runs only if the ones before it succeeded, and the first error is returned.
    MgErr err = ThMutexCreate(&gVntMutex, "VANTREL API");
    err = err ? err : gVntCookieJar.Create();
    err = err ? err : RegisterIsARefnumFunction(kRefVantrelFile, IsVantrelFileRefNum);
    return err ? err : CodeOf(ReadVantrelUntitledName);
}

void UninitVantrelSupport()
{
    // The pending closes use both the mutex and the jar, so they must finish before either goes
    // away.
    AwaitVantrelCloses();
    CookieList left;  // files that weren't closed with their program, for lack of memory
    (void)gVntCookieJar.GetCookieList(left);
    // Closing removes refnums from the jar, so the loop goes through a list taken beforehand.
    for (int32_t i = 0; i < left.Count(); i++)
        CloseLeftOpen(left.At(i));
    gVntCookieJar.Dispose();
    // The global is cleared before the mutex is destroyed, so it never points to a destroyed one.
    ThMutexDestroy(std::exchange(gVntMutex, nullptr));
}
