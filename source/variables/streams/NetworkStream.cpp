/*
 * Passes the operations on a network stream to its end point. Most methods are one call of
 * m_endPoint inside status.ask, where the lambda returns a code and sets isError, so that status
 * gets the outcome. open does more: it compares the stream's type and direction with the requested
 * ones before it attaches. close differs too, because it also has to deal with a stream that isn't
 * open.
 */
#include "variables/streams/NetworkStream.h"
#include "types/core/TypeTransforms.h"
#include "types/kinds/numbers/TDVoid.h"

namespace fq::variable::dynamic {

// -- Opening

void NetworkStream::open(uint32_t access, const TDR& type, bool readTimestamps, OrNull<uint32_t*> occurrence, OrNull<int32_t*> timeoutMs,
                         JQStatus& status)
{
    if (status.failed())
        return;
    // Nothing below sets the occurrence or the timeout again, so the caller gets nothing to wait
    // for.
    if (occurrence)
        *occurrence = 0;
    if (timeoutMs)
        *timeoutMs = 0;
    const URL& address = *url(status);
    const TDR wanted = RemoveFXPRangeAndDelta(type);
    status.ask([&](int32_t* isError) {
        TDR own;
        const MgErr err = m_endPoint.getDataType(address, &own, isError);
        // CmpTD returns nonzero if the types differ. They are compared only if the end point could
        // tell its type; a difference then sets the error flag and replaces the code.
        const bool differs = !err && own.CmpTD(wanted, kCmpAnyTypedef);
        return differs ? *isError = 1, kStreamTypeDiffersErr : err;
    });
    status.ask([&](int32_t* isError) {
        uint8_t allowed = 0;
        const MgErr err = m_endPoint.getAllowedAccess(address, &allowed, isError);
        // The direction must match exactly: opening a stream for reading that allows only writing
        // gives kOnlyWriterErr.
        const bool differs = !err && allowed != access;
        return differs ? *isError = 1, allowed == kWriteAccess ? kOnlyWriterErr : kOnlyReaderErr : err;
    });
    status.ask([&](int32_t* isError) { return m_endPoint.attach(address, isError); });
    // This is reached even if a step above failed, so status goes along.
    markOpened(access, wanted, readTimestamps, status);
}

void NetworkStream::close(JQStatus& status)
{
    const bool wasOpen = isOpen(status);
    int32_t isError = 0;
    const URL* const address = url(status);
    // An open stream closes its end point, one that isn't open but has an address is closed by
    // name, and without an address nothing happens. The result waits in err until
    // ObjectBase::close is done, so the object is closed whatever the end point answers.
    const MgErr err = wasOpen ? m_endPoint.close(&isError) : address ? m_endPoint.closeByName(*address, &isError) : kNoErr;
    if (wasOpen)
        ObjectBase::close(status);
    status.merge(err, isError);
}

uint32_t NetworkStream::getAllowedAccess(JQStatus& status) const
{
    // Stays 0 if the end point gives no answer.
    uint8_t access = 0;
    status.ask([&](int32_t* isError) { return m_endPoint.getAllowedAccess(*url(status), &access, isError); });
    return access;
}

TDR NetworkStream::getActualTDR(JQStatus& status) const
{
    // The void type stands for a type that the end point couldn't tell.
    TDR type = GetVoidTD();
    status.ask([&](int32_t* isError) { return m_endPoint.getDataType(*url(status), &type, isError); });
    return type;
}

// -- Elements

void NetworkStream::blockingRead(void* data, OrNull<ATime128*> time, uint8_t* timedOut, uint32_t* occurrence, JQStatus& status)
{
    // There is no waiting or retrying at this level; *timedOut and *occurrence are left to the end
    // point.
    status.ask([&](int32_t* isError) { return m_endPoint.read(data, time, timedOut, occurrence, isError); });
}
void NetworkStream::blockingWrite(const void* data, uint8_t* timedOut, uint32_t* occurrence, JQStatus& status)
{
    status.ask([&](int32_t* isError) { return m_endPoint.write(data, timedOut, occurrence, isError); });
}
void NetworkStream::multiRead(void* valueArray, uint32_t countOrAll, void* unused, uint8_t* timedOut, uint32_t* occurrence, JQStatus& status)
{
    status.ask([&](int32_t* isError) { return m_endPoint.multiRead(valueArray, countOrAll, unused, timedOut, occurrence, isError); });
}
void NetworkStream::multiWrite(const void* valueArray, uint8_t* timedOut, uint32_t* occurrence, JQStatus& status)
{
    status.ask([&](int32_t* isError) { return m_endPoint.multiWrite(valueArray, timedOut, occurrence, isError); });
}

// -- The link

bool NetworkStream::isStreamLinked(uint32_t* occurrence, JQStatus& status) const
{
    // Both results are cleared first, so that a failed query reads as not linked, with no
    // occurrence.
    uint8_t isLinked = 0;
    *occurrence = 0;
    status.ask([&](int32_t* isError) { return m_endPoint.waitUntilLinked(&isLinked, occurrence, isError); });
    return isLinked;
}
void NetworkStream::linkTimedOut(JQStatus& status)
{
    status.ask([&](int32_t* isError) { return m_endPoint.linkTimedOut(isError); });
}
void NetworkStream::activateStream(JQStatus& status)
{
    status.ask([&](int32_t* isError) { return m_endPoint.activate(isError); });
}
void NetworkStream::linkStream(const URL& first, const URL& second, JQStatus& status)
{
    // Uses only the two given addresses, not the object's own.
    status.ask([&](int32_t* isError) { return m_endPoint.link(first, second, isError); });
}
void NetworkStream::setFlushStream(int8_t streamFlushMode, uint32_t* occurrence, JQStatus& status)
{
    status.ask([&](int32_t* isError) { return m_endPoint.setFlush(streamFlushMode, occurrence, isError); });
}

// -- State

void NetworkStream::getBufferInfo(OrNull<uint32_t*> size, OrNull<uint32_t*> toRead, OrNull<uint32_t*> toSend, OrNull<uint32_t*> toWrite,
                                  JQStatus& status) const
{
    // The end point gets the pointers as they are, null ones included.
    status.ask([&](int32_t* isError) { return m_endPoint.getBufferInfo(size, toRead, toSend, toWrite, isError); });
}
void NetworkStream::getRemoteBufferInfo(uint32_t* first, uint32_t* second, JQStatus& status) const
{
    status.ask([&](int32_t* isError) { return m_endPoint.getRemoteBufferInfo(first, second, isError); });
}
void NetworkStream::getConnectionInfo(uint8_t* isConnected, uint32_t* disconnections, JQStatus& status) const
{
    // Unlike isStreamLinked, this sets no defaults, so don't rely on the outputs after an error.
    status.ask([&](int32_t* isError) { return m_endPoint.getConnectionInfo(isConnected, disconnections, isError); });
}

}  // namespace fq::variable::dynamic
