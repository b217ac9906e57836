/*
 * Creates, shares and deletes FIFOs and moves values through them, with refnums as the handles
 * that programs hold. A refnum is a cookie for a FIFODescriptor, which has its own library
 * instance and shares a Fifo with the other refnums of the same name. References are counted: the
 * refnum owns one, and a FifoUse adds one for the time of a call, so deleting a refnum under a
 * running transfer only marks it, and the last Release frees it. RTFIFOSysInit must come first.
 * Code that needs both global locks takes gCreateDestroyLock before gFifoDescriptorLock; the
 * reverse order could deadlock.
 */
#include "services/fifos/RTFifos.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/ProcArguments.h"
#include "core/lists/CookieJar.h"
#include "core/memory/MemoryManager.h"
#include "core/threads/Lock.h"
#include "exec/cleanup/CleanupTable.h"
#include "exec/dataspace/DSHeader.h"
#include "services/fifos/FifoLibrary.h"
#include "services/fifos/WaveformTranslator.h"
#include "text/strings/StringUtils.h"
#include "types/core/DSTM.h"
#include <algorithm>
#include <atomic>
#include <map>
#include <memory>
#include <optional>
#include <utility>

namespace {

// Owns the library's FIFO. Descriptors share it through shared_ptr, so the library's FIFO is
// destroyed when the last of them, or a pointer held by a call in progress, goes away.
class Fifo {
public:
    Fifo(FifoLibrary::Fifo fifo, const FifoShape& itsShape, const std::string& itsName) : shape(itsShape), name(itsName), m_fifo(fifo) {}
    ~Fifo() { gFifoLibrary.destroy(m_fifo); }
    Fifo(const Fifo&) = delete;
    FifoLibrary::Fifo Get() const { return m_fifo; }

    const FifoShape shape;
    const std::string name;

private:
    const FifoLibrary::Fifo m_fifo;
};

// What a refnum stands for. Transfers of waveforms wait for the library with a translator's lock held, so each refnum has translators of
// its own: otherwise a program would wait as long as others do at the same FIFO.
struct FIFODescriptor {
    ~FIFODescriptor()
    {
        // This runs before the members are destroyed, so the instance is gone before `fifo` can
        // destroy the FIFO it was made from. It is null if NewRefnum failed before making one.
        if (instance)
            gFifoLibrary.destroyInstance(instance);
    }

    const std::shared_ptr<Fifo> fifo;
    const FifoShape shape;  // of the program's own data. It may differ from the FIFO's in what CheckShape doesn't compare
    FifoLibrary::Instance instance = nullptr;
    std::unique_ptr<WaveformTranslator> reading, writing;  // null if the FIFO doesn't hold waveforms
    Lock<"FIFO translators"> readLock, writeLock;          // for the buffers of the translators
    struct Taken {
        int32_t bytes;
        ATime128 time;
    };
    // Waveforms that were taken out of the FIFO when there was no memory for them. They lie in the buffer for reading.
    std::optional<Taken> unread;
    // Set once the refnum has given up its reference. Those that remain belong to transfers under way.
    std::atomic<bool> isDeleted = false;
};

constinit RefCountedCookieJar<FIFODescriptor*> gFifoJar;
constinit Lock<"FIFO library"> gCreateDestroyLock;
// Held while a refnum, and with the last one its FIFO, is deleted. Creating takes it behind gCreateDestroyLock: the library may refuse a name
// whose FIFO still exists.
constinit Lock<"FIFO descriptors"> gFifoDescriptorLock;
// Under gCreateDestroyLock. The next search removes the names of deleted FIFOs.
std::map<std::string, std::weak_ptr<Fifo>> gFifoNames;

void Release(uint32_t refnum, FIFODescriptor* descriptor)
{
    // A result of 1 means that this was the last reference, so no other thread can still reach the
    // descriptor. With any other result somebody still uses it, and deleting is left to them.
    if (gFifoJar.ReleaseCookie(refnum) != 1)
        return;
    const std::lock_guard lock(gFifoDescriptorLock);
    delete descriptor;
}

// Releases the refnum's own reference. Returns false if that was done before.
bool ReleaseForRefnum(uint32_t refnum, FIFODescriptor* descriptor)
{
    // The exchange lets just one of several concurrent deleters go on. Without it the refnum's
    // single reference could be released twice, which would take away the reference of a running
    // transfer.
    if (descriptor->isDeleted.exchange(true))
        return false;
    Release(refnum, descriptor);
    return true;
}

// Keeps the FIFO for the time of one transfer, even if its refnum is deleted meanwhile.
class FifoUse {
public:
    explicit FifoUse(uint32_t refnum) : m_refnum(refnum)
    {
        // A successful AcquireCookieInfo adds a reference, which the destructor or the release
        // below gives back. The jar may not exist yet if RTFIFOSysInit hasn't run.
        if (!gFifoJar.IsValid() || !gFifoJar.AcquireCookieInfo(refnum, &m_descriptor))
            m_descriptor = nullptr;
        // Tested after the reference is taken, so the descriptor can't be freed during the test. A
        // deletion that comes later doesn't matter to this use: its reference keeps the descriptor
        // and instance valid until the destructor.
        m_wasDeleted = m_descriptor && m_descriptor->isDeleted;
        if (m_wasDeleted)
            Release(refnum, std::exchange(m_descriptor, nullptr));
    }
    ~FifoUse()
    {
        if (m_descriptor)
            Release(m_refnum, m_descriptor);
    }
    FifoUse(const FifoUse&) = delete;
    explicit operator bool() const { return m_descriptor; }
    bool WasDeleted() const { return m_wasDeleted; }  // true while other transfers still use the deleted FIFO
    FIFODescriptor* operator->() const { return m_descriptor; }
    FifoLibrary::Instance Instance() const { return m_descriptor->instance; }
    // Returns false if another thread has deleted the refnum.
    bool DeleteRefnum(std::shared_ptr<Fifo>* fifo) const
    {
        *fifo = m_descriptor->fifo;
        // This can't free the descriptor, as this FifoUse still has a reference; the instance is
        // therefore valid for the hint below.
        if (!ReleaseForRefnum(m_refnum, m_descriptor))
            return false;
        // Comes after isDeleted is set, so that new transfers are refused before the waiting ones
        // are woken. These then return and release their references, the last of which destroys
        // the instance.
        gFifoLibrary.destroyHintInstance(m_descriptor->instance);
        return true;
    }

private:
    const uint32_t m_refnum;
    FIFODescriptor* m_descriptor = nullptr;
    bool m_wasDeleted = false;
};

}  // namespace

MgErr WithFifoInstance(uint32_t refnum, const std::function<MgErr(CNBFIFOInstance*)>& use)
{
    const FifoUse fifo(refnum);
    return fifo ? use(fifo.Instance()) : kBadFifoRefErr;
}

// A deleted refnum counts as none, even while transfers still hold its descriptor.
int32_t IsFIFORefNum(OrNull<JQContext*> context, int32_t refnum, int32_t) { return bool(FifoUse(uint32_t(refnum))); }

MgErr RTFIFOSysInit()
{
    const std::lock_guard lock(gCreateDestroyLock);
    // The jar is kept if it exists, so a repeated call after a failed load just tries the library
    // again.
    if (!gFifoJar.IsValid() && gFifoJar.Create()) {
        DBG_REPORT(kDWarn, "Can't create FIFO Refnum Cookie Jar");
        return kMemErr;
    }
    return LoadFifoLibrary();
}

// -- Creating

static int32_t SlotBytes(const FifoShape& shape) { return shape.eltsPerSlot * shape.eltSize; }

// Tells whether a refnum of the wanted shape can share an existing FIFO. A different data kind is
// reported as another shape to callers that may create, and as another kind to those that only
// open.
static MgErr CheckShape(const Fifo& fifo, const FifoShape& wanted, bool mayCreate)
{
    if (fifo.shape.dataKind != wanted.dataKind)
        return mayCreate ? kOtherFifoShapeErr : kOtherFifoKindErr;
    // The slot's total size counts, not its division: 100 elements of 8 bytes match 200 of 4, both
    // 800 bytes. The product is formed in 64 bits so that a huge request can't wrap round to a
    // match. As the FIFO's own size is positive, a match also proves that the wanted eltSize is
    // positive, on which later divisions rely.
    if (wanted.eltsPerSlot < 1 || int64_t(wanted.eltsPerSlot) * wanted.eltSize != SlotBytes(fifo.shape))
        return kOtherFifoShapeErr;
    return std::ranges::equal(fifo.shape.options, wanted.options) ? kNoErr : kOtherFifoOptionsErr;
}

static std::shared_ptr<Fifo> FindNamed(const std::string& name)
{
    // Both locks are held here, so no FIFO is halfway through its deletion: an expired entry means
    // that the library has already destroyed it and its name is free again.
    std::erase_if(gFifoNames, [](const auto& entry) { return entry.second.expired(); });
    // An empty name finds nothing, so unnamed FIFOs are never shared by name.
    const auto found = name.empty() ? gFifoNames.end() : gFifoNames.find(name);
    return found == gFifoNames.end() ? nullptr : found->second.lock();
}

static std::shared_ptr<Fifo> NewFifo(const FifoShape& shape, const std::string& name, bool timestamped, MgErr* err)
{
    constexpr int32_t kTimeBytes = 16;
    // Room for the time is added to the slot given to the library, but not to the shape: 10
    // elements of 8 bytes make a slot of 96 bytes with a time, while SlotBytes stays 80. The
    // 64-bit sum is checked against INT32_MAX, which lets SlotBytes multiply in 32 bits.
    const int64_t slot = int64_t(shape.eltsPerSlot) * shape.eltSize + (timestamped ? kTimeBytes : 0);
    *err = shape.depth > 0 && shape.eltSize > 0 && shape.eltsPerSlot > 0 && slot <= INT32_MAX ? kNoErr : kArgErr;
    if (*err)
        return nullptr;
    const auto [depth, bytes, a, b] = std::tuple(uint32_t(shape.depth), uint32_t(slot), shape.options[0], shape.options[1]);
    // A library without createWithName still works; names are then known just to gFifoNames.
    const FifoLibrary::Fifo made = gFifoLibrary.createWithName ? gFifoLibrary.createWithName(depth, bytes, a, b, name.c_str())
                                                               : gFifoLibrary.create(depth, bytes, a, b);
    if (!made) {
        *err = gDefaultCreateFailErr;
        return nullptr;
    }
    return std::make_shared<Fifo>(made, shape, name);
}

// Cleanup procedure for refnums that the program didn't delete itself. AcquireCookieInfo takes a
// reference so that the descriptor survives the test of isDeleted; then the refnum's own reference
// goes, unless it was given up before, and finally the one taken here.
static void DeleteForgotten(void* refnum)
{
    FIFODescriptor* descriptor = nullptr;
    const auto cookie = uint32_t(reinterpret_cast<uintptr_t>(refnum));
    if (!gFifoJar.AcquireCookieInfo(cookie, &descriptor))
        return;
    (void)ReleaseForRefnum(cookie, descriptor);
    Release(cookie, descriptor);
}

// Gives a FIFO one more refnum. Until the jar has taken the descriptor, the unique_ptr owns it, so
// each early return also destroys the translators and the instance made so far.
static MgErr NewRefnum(const std::shared_ptr<Fifo>& fifo, const TDR& type, const FifoShape& shape, bool cleansUp, uint32_t* refnum)
{
    auto descriptor = std::make_unique<FIFODescriptor>(fifo, shape);
    if (shape.sampleSize > 0)
        for (auto* const translator : {&descriptor->reading, &descriptor->writing}) {
            *translator = WaveformTranslator::New(type, SlotBytes(shape), shape.eltsPerSlot, shape.sampleSize, shape.arrayOffset);
            if (!*translator)
                return kMemErr;
        }
    descriptor->instance = gFifoLibrary.createInstance(fifo->Get());
    if (!descriptor->instance)
        return gDefaultCreateFailErr;
    *refnum = gFifoJar.NewCookie(descriptor.get());
    if (!*refnum)
        return kMemErr;
    (void)descriptor.release();
    // Registered last, when the refnum is valid. DeleteOne later requires this entry if it is
    // asked to remove the cleanup.
    if (cleansUp)
        (void)RTSetCleanupProc(DeleteForgotten, AsArgument(*refnum), kCleanupOnIdle);
    return kNoErr;
}

MgErr RTFIFOCreateFromTD(const TDR& type, const FifoShape& given, OrNull<LStrHandle> nameHandle, FifoOpening how, uint8_t* created, uint32_t* refnum)
{
    *created = 0;
    *refnum = 0;
    if (!gFifoJar.IsValid())
        return kNoFifoLibraryErr;
    // The samples become part of the element: an eltSize of 24 with 100 samples of 8 bytes gives
    // 824. From here on, shape.eltSize is the size of a whole waveform.
    const int64_t eltSize = given.eltSize + (given.sampleSize > 0 ? int64_t(given.samples) * given.sampleSize : 0);
    FifoShape shape = given;
    shape.eltSize = int32_t(eltSize);
    // Differs if the sum doesn't fit into 32 bits.
    if (shape.eltSize != eltSize)
        return kArgErr;
    return CodeOf([&]() -> MgErr {
        const std::string name = StdStringFromLStr(nameHandle);
        const std::lock_guard lock(gCreateDestroyLock);
        // Held from the search to the end, so that the FIFO found or created can't be in the
        // middle of a deletion by a transfer that ends on another thread.
        const std::lock_guard noneIsDeleted(gFifoDescriptorLock);
        // An existing FIFO is opened even if the caller may create one; *created stays 0 to tell
        // the difference.
        if (const auto fifo = FindNamed(name)) {
            const MgErr err = CheckShape(*fifo, shape, how.mayCreate);
            return err ? err : NewRefnum(fifo, type, shape, how.cleansUp, refnum);
        }
        if (!how.mayCreate)
            return nameHandle ? kNoSuchFifoErr : kNoFifoNameErr;
        MgErr err = kNoErr;
        const auto fifo = NewFifo(shape, name, how.timestamped, &err);
        err = err ? err : NewRefnum(fifo, type, shape, how.cleansUp, refnum);
        // If the refnum failed, the local pointer is the FIFO's sole owner and destroys it here,
        // before the locks are released and before its name is entered.
        if (err)
            return err;
        *created = 1;
        // The map has a weak pointer, so the name alone doesn't keep the FIFO alive.
        if (!name.empty())
            gFifoNames.insert_or_assign(name, fifo);
        return kNoErr;
    });
}

MgErr RTFIFOCreate(DSHeader* header, int32_t typeIndex, int32_t slotCount, int32_t countPerSlot, int32_t sampleCount, OrNull<LStrHandle*> name,
                   uint32_t dataKind, int32_t eltSize, int32_t sampleSizeOrNone, int32_t arrayOffsetOrNone, uint8_t mayCreate, uint8_t* created,
                   uint32_t* refnum, OrNull<const uint16_t*> options)
{
    // The members' order differs from that of the parameters: depth comes before the element's
    // size, and arrayOffset before the samples. Missing options count as two zeros.
    const FifoShape shape{dataKind,    slotCount,   countPerSlot, eltSize,
                          arrayOffsetOrNone, sampleCount, sampleSizeOrNone,  {options ? options[0] : uint16_t(0), options ? options[1] : uint16_t(0)}};
    return RTFIFOCreateFromTD(header->typeMap->GetTME(typeIndex).GetTD(), shape, name ? *name : nullptr, {.mayCreate = mayCreate != 0, .cleansUp = true}, created, refnum);
}

// -- Deleting

static MgErr DeleteOne(uint32_t refnum, bool removesCleanup, std::shared_ptr<Fifo>* fifo)
{
    // Fails if no cleanup is registered for the refnum, for example because it was created without
    // cleansUp. The refnum is then left as it is.
    if (removesCleanup && !RTSetCleanupProc(DeleteForgotten, AsArgument(refnum), kCleanupRemove))
        return kBadFifoRefErr;
    const FifoUse use(refnum);
    // Separates two cases: an unknown refnum gives kBadFifoRefErr, while one whose deletion has
    // begun but whose transfers still run gives kFifoDeletedErr.
    if (!use && !use.WasDeleted())
        return kBadFifoRefErr;
    return use && use.DeleteRefnum(fifo) ? kNoErr : kFifoDeletedErr;
}

MgErr RTFIFODelete(const uint32_t* refnum, Bool32 all, Bool32 removesCleanup)
{
    if (!gFifoJar.IsValid())
        return kBadFifoRefErr;
    const std::lock_guard lock(gCreateDestroyLock);
    std::shared_ptr<Fifo> fifo, same;  // declared after the lock, since the last pointer deletes the FIFO
    MgErr err = DeleteOne(*refnum, removesCleanup, &fifo);
    CookieList refnums;
    if (err || !all)
        return err;
    err = gFifoJar.GetCookieList(refnums);
    for (int32_t i = 0; i < refnums.Count(); i++) {
        const FifoUse other(refnums.At(i));
        // `fifo` keeps the FIFO alive, so its address can't be reused and equal pointers mean the
        // same FIFO. The refnum deleted first may still be in the list while transfers use it; as
        // it is marked deleted, it is skipped here.
        if (!other || other->fifo != fifo)
            continue;
        const MgErr deleted = DeleteOne(refnums.At(i), removesCleanup, &same);
        // One failure doesn't stop the others from being deleted; the first error is returned.
        err = err ? err : deleted;
    }
    return err;
}

MgErr RTFIFOReset(void* libraryData) { return gFifoLibrary.resetCallback(libraryData), kNoErr; }
MgErr RTFIFOUnreserve(void* libraryData) { return gFifoLibrary.unreserveCallback(libraryData), kNoErr; }

// -- Transfers

namespace {

// One call of the library with the caller's optional outputs. Writes pass the caller's status in
// as the initial state, reads start with 1.
struct Transfer {
    ATime128* time;
    uint8_t* status;
    int32_t timeout;
    uint32_t* a;
    void* b;
    // After a read without error, 0 means that data has arrived; RTFIFOReadArray and
    // RTFIFOReadWaveform use the result just in that case.
    int32_t state = 1;

    MgErr Write(const FifoUse& fifo, const void* data, int32_t bytes)
    {
        state = status ? *status : 1;
        const MgErr err = gFifoLibrary.writeWithTimestamp(fifo.Instance(), data, bytes, timeout, &state, a, b, time);
        Answer();
        return err;
    }
    MgErr Read(const FifoUse& fifo, void* data, int32_t* bytes)
    {
        const MgErr err = gFifoLibrary.readWithTimestamp(fifo.Instance(), data, bytes, timeout, &state, a, b, time);
        Answer();
        return err;
    }
    void Answer() const
    {
        // Reduced to 0 or 1, since a plain conversion to a byte would turn a state of 256 into 0.
        if (status)
            *status = state != 0;
    }
};

}  // namespace

MgErr RTFIFOWrite(const uint32_t* refnum, const void* data, OrNull<ATime128*> time, OrNull<uint8_t*> status, int32_t libraryTimeout,
                  OrNull<uint32_t*> libraryWord, OrNull<void*> libraryData)
{
    const FifoUse fifo(*refnum);
    return fifo ? Transfer{time, status, libraryTimeout, libraryWord, libraryData}.Write(fifo, data, fifo->shape.eltSize) : kBadFifoRefErr;
}

MgErr RTFIFORead(const uint32_t* refnum, void* data, OrNull<ATime128*> time, OrNull<uint8_t*> status, int32_t libraryTimeout,
                 OrNull<uint32_t*> libraryWord, OrNull<void*> libraryData)
{
    const FifoUse fifo(*refnum);
    int32_t bytes = fifo ? fifo->shape.eltSize : 0;
    return fifo ? Transfer{time, status, libraryTimeout, libraryWord, libraryData}.Read(fifo, data, &bytes) : kBadFifoRefErr;
}

MgErr RTFIFOWriteArray(const uint32_t* refnum, OrNull<UHandle> array, OrNull<ATime128*> time, OrNull<uint8_t*> status, int32_t libraryTimeout,
                       OrNull<uint32_t*> libraryWord, OrNull<void*> libraryData)
{
    const FifoUse fifo(*refnum);
    if (!fifo)
        return kBadFifoRefErr;
    const int32_t there = array ? *reinterpret_cast<const int32_t*>(*array) : 0;
    // A null handle or a negative count writes no elements. With 10 elements of 8 bytes to a slot,
    // an array of 12 is cut to 10 and passes 80 bytes.
    const int32_t count = std::clamp(there, 0, fifo->shape.eltsPerSlot);  // a slot holds no more elements
    return Transfer{time, status, libraryTimeout, libraryWord, libraryData}.Write(fifo, array ? *array + fifo->shape.arrayOffset : nullptr, count * fifo->shape.eltSize);
}

MgErr RTFIFOReadArray(const uint32_t* refnum, UHandle* array, OrNull<ATime128*> time, OrNull<uint8_t*> status, int32_t libraryTimeout,
                      OrNull<uint32_t*> libraryWord, OrNull<void*> libraryData)
{
    const FifoUse fifo(*refnum);
    if (!fifo)
        return kBadFifoRefErr;
    // Makes room for a full slot before the read, as it isn't known yet how much will arrive: 10
    // elements of 8 bytes at offset 8 need 88 bytes. The handle only grows, so repeated reads into
    // the same array allocate nothing more.
    const auto needed = uint32_t(SlotBytes(fifo->shape) + std::max<int32_t>(fifo->shape.arrayOffset, sizeof(int32_t)));
    if (!*array)
        *array = DSNewHClr(needed);
    else if (DSGetHandleSize(*array) < needed && DSSetHSzClr(*array, needed))
        return kMemErr;
    if (!*array)
        return kMemErr;
    int32_t bytes = SlotBytes(fifo->shape);
    Transfer transfer{time, status, libraryTimeout, libraryWord, libraryData};
    const MgErr err = transfer.Read(fifo, **array + (fifo->shape.arrayOffset & ~3), &bytes);
    // The count follows from the bytes received, so 24 bytes of 8-byte elements give 3. Clamping
    // keeps it within the handle. After an error or without data the old count stays, which is 0
    // in a new handle.
    if (!err && !transfer.state)
        *reinterpret_cast<int32_t*>(**array) = std::clamp(bytes, 0, SlotBytes(fifo->shape)) / fifo->shape.eltSize;
    return err;
}

MgErr RTFIFOWriteWaveform(const uint32_t* refnum, const void* waveform, OrNull<ATime128*> time, OrNull<uint8_t*> status, int32_t libraryTimeout,
                          OrNull<uint32_t*> libraryWord, OrNull<void*> libraryData)
{
    const FifoUse fifo(*refnum);
    if (!fifo || !fifo->writing)
        return kBadFifoRefErr;
    // Transfers at the same refnum share one buffer, so it must stay locked until the library has
    // taken the data. The lock is declared after `fifo` and so is released first; otherwise the
    // last Release could delete the lock while it is held.
    const std::lock_guard lock(fifo->writeLock);
    int32_t bytes = 0;
    const MgErr err = fifo->writing->WriteWaveforms(waveform, &bytes);
    return err ? err : Transfer{time, status, libraryTimeout, libraryWord, libraryData}.Write(fifo, fifo->writing->Buffer(), bytes);
}

// Moves waveforms from the library's FIFO to the buffer for reading, which then has the only copy.
static MgErr TakeWaveforms(const FifoUse& fifo, Transfer* transfer)
{
    // Waveforms left by an earlier read are handed out first, without asking the library. Reading
    // on would overwrite them in the buffer and lose them.
    if (fifo->unread) {
        transfer->state = 0;
        transfer->Answer();
        if (transfer->time)
            *transfer->time = fifo->unread->time;
        return kNoErr;
    }
    int32_t bytes = fifo->reading->BufferSize();
    const MgErr err = transfer->Read(fifo, fifo->reading->Buffer(), &bytes);
    // Without data the buffer holds nothing to hand out, so `unread` stays empty and the next read
    // asks the library again.
    if (!err && !transfer->state)
        fifo->unread = {bytes, transfer->time ? *transfer->time : ATime128()};
    return err;
}

MgErr RTFIFOReadWaveform(const uint32_t* refnum, void* waveform, OrNull<ATime128*> time, OrNull<uint8_t*> status, int32_t libraryTimeout,
                         OrNull<uint32_t*> libraryWord, OrNull<void*> libraryData)
{
    const FifoUse fifo(*refnum);
    if (!fifo || !fifo->reading)
        return kBadFifoRefErr;
    // Covers taking and translating, since both use the buffer and `unread`. As in
    // RTFIFOWriteWaveform, it must be released before `fifo`.
    const std::lock_guard lock(fifo->readLock);
    Transfer transfer{time, status, libraryTimeout, libraryWord, libraryData};
    MgErr err = TakeWaveforms(fifo, &transfer);
    if (err || transfer.state)
        return err;
    err = fifo->reading->ReadWaveforms(waveform, fifo->unread->bytes);
    // After a lack of memory the waveforms are kept, and the next read tries them again. With any
    // other error they are dropped, as keeping them would make later reads meet the same data
    // again.
    if (err != kMemErr)
        fifo->unread.reset();
    return err;
}
