// End points of network streams, by their addresses. A module links and serves them; each call answers at once, with the
// occurrence to wait for before the next try. *isError becomes 1 for an error; warnings begin at 314000. Without the module each
// answers kNoStreamLibraryErr.
#pragma once
#include "core/MgErr.h"
#include "types/core/descriptors/TDR.h"
#include "variables/addresses/URL.h"
#include "variables/objects/IObject.h"

class ATime128;

namespace fq::variable {

constexpr int32_t kStreamEmptyWarning = 314000, kStreamFullWarning = 314001;  // the module's; callers get 0 and *timedOut

// As the module has them: its names are UTF-16. What a program makes and never opens goes with that program.
// bufferCount: how many elements the buffer holds, from 1.
MgErr P2PCreateNetworkEndPoint(const URL& url, const TDR& type, uint32_t bufferCount, uint32_t access, Bool32* isError);  // IObject::kReadAccess or kWriteAccess
MgErr P2PStreamExists(const URL& url, Bool32* isError);   // 0: it does
void P2PLeaveToObject(const URL& url);                    // one with a refnum, which closes it
MgErr P2PRemoveStream(uint32_t refnum, Bool32* isError);

void P2PForgetEndPoints();  // the module has gone, and all end points with it

// The module calls these, on threads of its own.
void FireLink(uint32_t refnum);
void FireWrite(uint32_t refnum);
void FireRead(uint32_t refnum);

// What an object has of its end point. Its end doesn't close the end point.
class P2PStream {
public:
    P2PStream();  // loads the module
    P2PStream(const P2PStream&) = delete;
    P2PStream& operator=(const P2PStream&) = delete;

    MgErr attach(const URL& url, Bool32* isError);  // to the end point that was created there
    MgErr getDataType(const URL& url, OrNull<TDR*> type, Bool32* isError) const;
    MgErr getAllowedAccess(const URL& url, uint8_t* access, Bool32* isError) const;
    MgErr close(Bool32* isError);                    // fine when there is none
    MgErr closeByName(const URL& url, Bool32* isError) const;

    MgErr read(void* data, ATime128* unused, uint8_t* timedOut, uint32_t* occurrence, Bool32* isError) const;
    MgErr multiRead(void* valueArray, uint32_t countOrAll, void* unused, uint8_t* timedOut, uint32_t* occurrence, Bool32* isError) const;
    MgErr write(const void* data, uint8_t* timedOut, uint32_t* occurrence, Bool32* isError) const;
    MgErr multiWrite(const void* valueArray, uint8_t* timedOut, uint32_t* occurrence, Bool32* isError) const;

    MgErr link(const URL& first, const URL& second, Bool32* isError) const;
    MgErr waitUntilLinked(uint8_t* linked, uint32_t* occurrence, Bool32* isError) const;  // 0: nothing to wait for
    MgErr linkTimedOut(Bool32* isError) const;
    MgErr activate(Bool32* isError) const;
    // streamFlushMode: 0: until the peer has taken all; 1: until the end point's own buffer is empty.
    MgErr setFlush(int8_t streamFlushMode, uint32_t* occurrence, Bool32* isError) const;
    MgErr getBufferInfo(OrNull<uint32_t*> size, OrNull<uint32_t*> toRead, OrNull<uint32_t*> toSend, OrNull<uint32_t*> toWrite, Bool32* isError) const;
    MgErr getRemoteBufferInfo(uint32_t* first, uint32_t* second, Bool32* isError) const;
    MgErr getConnectionInfo(uint8_t* connected, uint32_t* disconnections, Bool32* isError) const;

private:
    template <class Call> MgErr Ask(Bool32* isError, Call askModule) const;
    template <class Call> MgErr Move(int32_t harmlessCode, uint32_t itsOccurrence, uint8_t* timedOut, uint32_t* occurrence, Bool32* isError,
                                     Call askModule) const;

    uint32_t m_refnum = 0;        // the module's; 0: no end point
    MgErr m_loadStatus = kNoErr;  // each call answers it
    // Copies: the end point's entry owns them.
    uint32_t m_readOccurrence = 0, m_writeOccurrence = 0, m_linkOccurrence = 0;
};

}  // namespace fq::variable
