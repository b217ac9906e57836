/*
 * Carries values between the program and the publish-subscribe module for one connection. Calls to
 * the module pass through AskModule, which does nothing without a connection number, and those
 * that report error and code separately also pass through CallWithStatus. Reads and writes hold
 * one lock shared by all connections while a value moves through the connection's own variant. A
 * value that was read stays in m_taken until the program has it. The result of connectForNode is
 * kept and joined to later reads and writes by WithDeferred.
 */
#include "variables/network/Connection.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "core/signals/Occurrence.h"
#include "core/times/Clock.h"
#include "types/core/variants/JqVariantInterface.h"
#include "variables/network/PubSubLibrary.h"

namespace fq::variable {

using Connection = NetworkPublishedRuntimeImplementation;

constinit ThMutex Connection::m_variantGuard = nullptr;

MgErr Connection::createVariantGuard()
{
    const MgErr err = ThMutexCreate(&m_variantGuard, "NetworkPublishedRuntimeImplementation JqVariant guard");
    if (err)
        DBG_REPORT(kDWarn, "Failed to create mutex for NetworkPublishedRuntimeImplementation");
    return err;
}

void Connection::destroyVariantGuard()
{
    ThMutexDestroy(m_variantGuard);
    m_variantGuard = nullptr;
}

// -- Calls

// Calls the module. Returns kNoPubSubLibraryErr if there is no connection.
template <class Ask> int32_t Connection::AskModule(Ask askModule)
{
    // Loaded just once, so that the test and the call use the same number even if close puts 0
    // there in between.
    const uint32_t connection = m_connection;
    // A number other than 0 is only stored after open has loaded the module, so there is no need
    // to load it here.
    const PubSubEntries* const module = connection ? GetPubSubLibraryIfLoaded() : nullptr;
    return module ? CallModule([&] { return int32_t(askModule(*module, connection)); }, int32_t(kFailureErr)) : int32_t(kNoPubSubLibraryErr);
}

// Calls a routine that reports separately whether its code is an error. If it throws, that counts as an error.
template <class Status, class Call> static int32_t CallWithStatus(Status* errorStatus, Call call)
{
    *errorStatus = 1;
    // The routine writes its status here first. If it throws after writing 0, *errorStatus still
    // holds the 1 from above.
    Status answered = 0;
    return CallModule(
        [&] {
            const int32_t code = call(&answered);
            *errorStatus = answered;
            return code;
        },
        int32_t(kFailureErr));
}

// -- Connecting

Connection::NetworkPublishedRuntimeImplementation(dynamic::AccessRights accessMode, bool nodeFlag)
    : m_directions(accessMode), m_nodeFlag(nodeFlag), m_readVariant(new JqVariant), m_writeVariant(new JqVariant)
{
}

Connection::~NetworkPublishedRuntimeImplementation()
{
    (void)close();  // there is no caller left to get an error
    // An occurrence is 0 if open was never called or if m_directions lacks the direction.
    for (const uint32_t occurrence : {m_readOccurrence.load(), m_writeOccurrence.load()})
        if (occurrence)
            (void)DeallocOccur(occurrence);
    m_readVariant->Release();
    m_writeVariant->Release();
}

// Makes a new occurrence for the direction. The former one may be set already, and would end each wait for the new connection at once.
void Connection::RenewOccurrence(AccessMode direction, std::atomic<uint32_t>* occurrenceInOut)
{
    // The new occurrence is in place before the former one is set, so a woken thread that calls
    // getOccurrence again doesn't get the one that woke it. With m_directions 1 and direction
    // kWrites, 1 & 2 is 0, and 0 is stored.
    const uint32_t former = occurrenceInOut->exchange(m_directions & direction ? AllocOccur() : 0);
    if (!former)
        return;
    (void)Occur(former);
    (void)DeallocOccur(former);
}

int32_t Connection::open(const std::string& kavloAddress, dynamic::AccessRights accessMode, uint32_t option1, int32_t parameterA,
                         int32_t parameterB, uint32_t* deferredStatus)
{
    (void)close();
    // This has to follow close, so that the old connection is gone, and precede connect, which
    // hands both occurrences to the module. The constructor's access mode decides which are made,
    // not the accessMode given here.
    RenewOccurrence(kReads, &m_readOccurrence);
    RenewOccurrence(kWrites, &m_writeOccurrence);
    const PubSubEntries* const module = GetPubSubLibrary();
    *deferredStatus = 1;
    if (!module)
        return kNoPubSubLibraryErr;
    // True just for the pair that stands for a variable without configuration, 1 and -1. With
    // parameterB 1 and parameterA 0 it is false.
    const bool isPlain = parameterB == 1 && parameterA == -1;
    {
        // Another thread may be reading with these two fields. The block ends before connect, so a
        // slow connect doesn't hold up the reads and writes of other connections.
        const ThMutexHolder hold(m_variantGuard);
        // A value kept from the former connection would otherwise be returned as the first one of
        // the new.
        m_taken.reset();
        m_isBuffered = parameterB > 1;
    }
    uint32_t connection = 0;
    const int32_t code = CallWithStatus(deferredStatus, [&](uint32_t* errorStatus) {
        return module->connect(kavloAddress.c_str(), option1 > 0, accessMode, parameterA, parameterB, isPlain, m_readOccurrence, m_writeOccurrence, m_nodeFlag,
                               &connection, errorStatus);
    });
    // Stored whatever the code is, so that close can disconnect a number that came with an error
    // or warning. It is 0 if the module gave none.
    m_connection = connection;
    return code;
}

int32_t Connection::connectForNode(const std::string& kavloAddress, uint32_t direction, uint32_t option1, int32_t parameterA,
                                   int32_t parameterB)
{
    // A status other than 0 makes later accesses fail with this code. With status 0, a code other
    // than 0 is a warning that accompanies them.
    m_deferredCode = open(kavloAddress, direction ? kWrites : kReads, option1, parameterA, parameterB, &m_deferredStatus);
    return kNoErr;
}

void Connection::warnIfSound(int32_t code)
{
    // Whatever connecting left behind takes precedence. Call this after connectForNode, which
    // overwrites both fields.
    if (!m_deferredStatus && !m_deferredCode)
        m_deferredCode = code;
}

int32_t Connection::close()
{
    // The exchange gives the number to one caller only, so two threads that close at once can't
    // disconnect it twice. Later calls find 0 and return kNoErr.
    const uint32_t connection = m_connection.exchange(0);
    const PubSubEntries* const module = connection ? GetPubSubLibraryIfLoaded() : nullptr;
    return module ? CallModule([=] { return module->disconnect(connection); }, int32_t(kFailureErr)) : int32_t(kNoErr);
}

// -- Values

int32_t Connection::WithDeferred(int32_t code, Bool32* errorStatusInOut) const
{
    // The access's own error or warning wins. With code 0 and status 0, a kept warning 5 is
    // returned as 5 with status 0; a kept error also sets the status.
    if (code || *errorStatusInOut)
        return code;
    *errorStatusInOut = int32_t(m_deferredStatus);
    return m_deferredCode;
}

static bool IsConvertible(const JqVariant& value, const TDR& type)
{
    if (type.IsJqVariant())
        return true;
    JqVariant* nested = nullptr;
    // If the variant holds another variant, the type of the inner one is compared, otherwise its
    // own.
    const TDR source = JqVariantGetDataPtrAsJqVariant(&value, &nested) ? value.GetType() : *JqVariantGetType(nested);
    const uint32_t differences = source.CmpTD(type, 0);
    // Types that differ in nothing but kDiffUnits pass, and so do equal ones, where differences is
    // 0. Beyond that, one of the four bits is enough, even if others are set too.
    return !(differences & ~kDiffUnits) || differences & (kDiffSlight | kDiffSmaller | kDiffSizes | kDiffConvert);
}

int32_t Connection::TakeValue(const TDR& type, Bool32* errorStatus, uint8_t* waitFlag)
{
    // The variant has the wanted type, without data, before the module gets it. On failure
    // *errorStatus keeps the 1 that ReadValue put there, as it does without a connection.
    if (const MgErr err = m_readVariant->SetContents(nullptr, type))
        return err;
    uint64_t unused = 0;
    Taken taken{};
    taken.code = AskModule([&](const PubSubEntries& module, uint32_t connection) {
        return CallWithStatus(errorStatus, [&](int32_t* status) { return module.read(connection, m_readVariant, &unused, &taken.written, status, waitFlag); });
    });
    // After an error m_taken stays empty, so the next read asks the module again. A warning is
    // kept with its value.
    if (!*errorStatus)
        m_taken = taken;
    return taken.code;
}

int32_t Connection::ReadValue(const TDR& type, OrNull<void*> data, OrNull<ATime128*> time, Bool32* errorStatus, OrNull<uint8_t*> waitFlag)
{
    uint8_t hasNoNews = !m_taken && waitFlag && *waitFlag;  // tells the module whether the caller waits for a value
    *errorStatus = !m_taken;  // counts as an error until the module says otherwise
    // A kept value is used up before the module is asked again, and its code is returned once
    // more. hasNoNews is then 0, so the caller sees it as a new value.
    const int32_t code = m_taken ? m_taken->code : TakeValue(type, errorStatus, &hasNoNews);
    if (waitFlag)
        *waitFlag = hasNoNews;
    if (*errorStatus)
        return code;
    // m_taken is set here, either from before or by TakeValue. The copy is needed because the
    // reset below would destroy the time.
    const Taken taken = *m_taken;
    const MgErr err = CodeOf([&] { return IsConvertible(*m_readVariant, type) ? m_readVariant->GetContents(data, type) : kMismatchedTypeErr; });
    // The value is kept only if memory ran out, the connection is buffered and the value was new.
    // It has then left the module's buffer, and dropping it would lose it; the caller can read
    // again. Without buffering the module can supply the newest value again.
    if (err != kMemErr || !m_isBuffered || hasNoNews)
        m_taken.reset();
    // Lack of memory is reported as such, because another attempt may succeed. Other failures
    // become kVariableTypeErr.
    if (err)
        return *errorStatus = 1, err == kMemErr ? int32_t(err) : int32_t(kVariableTypeErr);
    if (time)
        *time = taken.written;
    return code;
}

int32_t Connection::WriteValue(const TDR& type, OrNull<const void*> data, Bool32* errorStatus)
{
    *errorStatus = 1;
    const MgErr err = m_writeVariant->SetContents(data, type);
    if (err)
        return err;
    return AskModule([&](const PubSubEntries& module, uint32_t connection) {
        return CallWithStatus(errorStatus, [&](int32_t* status) { return module.write(connection, m_writeVariant, status); });
    });
}

int32_t Connection::read(const TDR& type, OrNull<void*> data, OrNull<ATime128*> time, Bool32* errorStatus, OrNull<uint8_t*> waitFlag)
{
    *errorStatus = 0;
    if (m_deferredStatus)
        return WithDeferred(kNoErr, errorStatus);
    // Held for the whole read, because m_taken describes what m_readVariant contains and the two
    // must change together.
    const ThMutexHolder hold(m_variantGuard);
    return WithDeferred(ReadValue(type, data, time, errorStatus, waitFlag), errorStatus);
}

int32_t Connection::write(const TDR& type, OrNull<const void*> data, Bool32* errorStatus)
{
    *errorStatus = 0;
    if (m_deferredStatus)
        return WithDeferred(kNoErr, errorStatus);
    const ThMutexHolder hold(m_variantGuard);
    return WithDeferred(WriteValue(type, data, errorStatus), errorStatus);
}

// -- For objects

void Connection::open(const std::string& kavloAddress, dynamic::AccessRights accessMode, bool readTimestamps, uint32_t bufferCount,
                      JQStatus& status)
{
    if (status.failed())
        return;
    uint32_t isError = 0;
    // With bufferCount 1, open gets -1 and 1, the same pair as for a variable without
    // configuration, and doesn't buffer. With 5 it does.
    const int32_t code = open(kavloAddress, accessMode, readTimestamps, -1, int32_t(bufferCount), &isError);
    status.merge(code, isError);
}

void Connection::read(const TDR& type, OrNull<void*> data, OrNull<ATime128*> time, OrNull<uint8_t*> waitFlag, JQStatus& status)
{
    status.ask([&](int32_t* isError) { return read(type, data, time, isError, waitFlag); });
}

void Connection::write(const TDR& type, OrNull<const void*> data, JQStatus& status)
{
    status.ask([&](int32_t* isError) { return write(type, data, isError); });
}

// -- Other operations

int32_t Connection::reopen(dynamic::AccessRights accessMode)
{
    // Only the module learns of the new mode. The occurrences stay those that open made, so a
    // direction missing from m_directions still has none.
    return AskModule([&](const PubSubEntries& module, uint32_t connection) { return module.changeReadWriteMode(connection, accessMode); });
}

int32_t Connection::enableTimestamps()
{
    return AskModule([&](const PubSubEntries& module, uint32_t connection) { return module.changeTimestampMode(connection, 1); });
}

int32_t Connection::getNumElementsInReadBuffer(uint32_t* waiting)
{
    const int32_t code = AskModule([&](const PubSubEntries& module, uint32_t connection) { return module.getBufferStats(connection, kReads, waiting, nullptr, nullptr, nullptr); });
    // A kept value has left the module but hasn't reached the program, so it still counts as
    // waiting: 3 in the module and one kept make 4. If the module returned a code, nothing is
    // added.
    const ThMutexHolder hold(m_variantGuard);
    *waiting += !code && m_taken;
    return code;
}

int32_t Connection::finishSyncOpen(uint8_t* successful)
{
    return AskModule([&](const PubSubEntries& module, uint32_t connection) { return module.isConnectionSuccessful(connection, successful); });
}

int32_t Connection::isConnected(uint8_t* connected)
{
    return AskModule([&](const PubSubEntries& module, uint32_t connection) { return module.currentlyConnected(connection, connected); });
}

int32_t Connection::getQuality(OrNull<std::vector<ErrorIOClust>*> errors)
{
    if (!errors)
        return kNoErr;
    // The module fills this list. The holder frees it on each way out, even if push_back throws.
    const AutoDSHandle<PubSubErrors**> list(OrThrow(NewHandleOf<PubSubErrors>()));
    const int32_t code = AskModule([&](const PubSubEntries& module, uint32_t connection) { return module.getCurrentErrorStatus(connection, list); });
    for (int32_t i = 0; i < (*list.Get())->count; i++) {
        const PubSubErrors::Entry& entry = (*list.Get())->entries[i];
        errors->push_back({entry.isError != 0, entry.code, nullptr});
    }
    return code;
}

int32_t Connection::getRawQuality(uint64_t* quality, int32_t* code)
{
    return AskModule([&](const PubSubEntries& module, uint32_t connection) { return module.getQuality(connection, quality, code); });
}

}  // namespace fq::variable
