// End points of network streams, found by their addresses. An outside module connects and serves
// them. Each call returns at once, and gives the occurrence to wait for before the next try.
// *isError becomes 1 after an error; warnings begin at 314000. Without the module each call returns
// kNoStreamLibraryErr.
#pragma once
#include "core/MgErr.h"
#include "types/core/descriptors/TDR.h"
#include "variables/addresses/URL.h"
#include "variables/objects/IObject.h"

class ATime128;

namespace fq::variable {

constexpr int32_t kStreamEmptyWarning = 314000, kStreamFullWarning = 314001;  // from the module; callers get 0 and *timedOut instead

// Creates an end point with a buffer for bufferCount elements, at least 1. access is
// IObject::kReadAccess or kWriteAccess. If the program never opens the end point, it is deleted
// when the program ends.
MgErr P2PCreateNetworkEndPoint(const URL& url, const TDR& type, uint32_t bufferCount, uint32_t access, Bool32* isError);
MgErr P2PStreamExists(const URL& url, Bool32* isError);   // returns 0 if it exists
void P2PLeaveToObject(const URL& url);                    // the end point now belongs to an object with a refnum, which closes it
MgErr P2PRemoveStream(uint32_t refnum, Bool32* isError);

void P2PForgetEndPoints();  // call when the module was unloaded, and its end points with it

// The module calls these functions on threads of its own.
void FireLink(uint32_t refnum);
void FireWrite(uint32_t refnum);
void FireRead(uint32_t refnum);

// The connection of an object to its end point. The destructor doesn't close the end point.
class P2PStream {
public:
    P2PStream();  // loads the module
    P2PStream(const P2PStream&) = delete;
    P2PStream& operator=(const P2PStream&) = delete;

    MgErr attach(const URL& url, Bool32* isError);  // connects to the end point that was created for the address
    MgErr getDataType(const URL& url, OrNull<TDR*> type, Bool32* isError) const;
    MgErr getAllowedAccess(const URL& url, uint8_t* access, Bool32* isError) const;
    MgErr close(Bool32* isError);                    // does nothing if there is no end point
    MgErr closeByName(const URL& url, Bool32* isError) const;

    MgErr read(void* data, ATime128* unused, uint8_t* timedOut, uint32_t* occurrence, Bool32* isError) const;
    MgErr multiRead(void* valueArray, uint32_t countOrAll, void* unused, uint8_t* timedOut, uint32_t* occurrence, Bool32* isError) const;
    MgErr write(const void* data, uint8_t* timedOut, uint32_t* occurrence, Bool32* isError) const;
    MgErr multiWrite(const void* valueArray, uint8_t* timedOut, uint32_t* occurrence, Bool32* isError) const;

    MgErr link(const URL& first, const URL& second, Bool32* isError) const;
    // *occurrence is 0 if there is nothing to wait for.
    MgErr waitUntilLinked(uint8_t* linked, uint32_t* occurrence, Bool32* isError) const;
    MgErr linkTimedOut(Bool32* isError) const;
    MgErr activate(Bool32* isError) const;
    // Mode 0 waits until the peer has received everything, mode 1 until the end point's own buffer
    // is empty.
    MgErr setFlush(int8_t streamFlushMode, uint32_t* occurrence, Bool32* isError) const;
    MgErr getBufferInfo(OrNull<uint32_t*> size, OrNull<uint32_t*> toRead, OrNull<uint32_t*> toSend, OrNull<uint32_t*> toWrite, Bool32* isError) const;
    MgErr getRemoteBufferInfo(uint32_t* first, uint32_t* second, Bool32* isError) const;
    MgErr getConnectionInfo(uint8_t* connected, uint32_t* disconnections, Bool32* isError) const;

private:
    template <class Call> MgErr Ask(Bool32* isError, Call askModule) const;
    template <class Call> MgErr Move(int32_t harmlessCode, uint32_t itsOccurrence, uint8_t* timedOut, uint32_t* occurrence, Bool32* isError,
                                     Call askModule) const;

    uint32_t m_refnum = 0;        // the module's number; 0 if there is no end point
    MgErr m_loadStatus = kNoErr;  // if the module couldn't be loaded, each call returns this error
    // Copies; the entry of the end point owns the occurrences.
    uint32_t m_readOccurrence = 0, m_writeOccurrence = 0, m_linkOccurrence = 0;
};

}  // namespace fq::variable
