// An end point of a network stream, as an object that programs open by its address. One end point
// of a stream reads, the other writes. No function here blocks.
#pragma once
#include "variables/objects/AddressedObject.h"
#include "variables/streams/P2PStream.h"

namespace fq::variable::dynamic {

inline constexpr char16_t NetworkStreamSchemeW[] = u"fq.dex";

class NetworkStreamObject : public AddressedObject {
public:
    NetworkStreamObject() : AddressedObject("NetworkStreamObject", "Stream Engine") {}
    fq::variable::dynamic::IObject::GenericType omGenericType(JQStatus& status) const override { return kDataExchangeType; }
    SmartPtr<IObject> parent(JQStatus& status) const override { return nullptr; }
};

class NetworkStream final : public VariableBase, public NetworkStreamObject {
public:
    using NetworkStreamObject::init;
    virtual bool init(OrNull<const URL*> url, JQStatus& status) { return NetworkStreamObject::init(url, networkStreamClassName, status); }
    virtual bool canHaveChildren(JQStatus& status) const { return false; }
    const NetworkStream* asNetworkStream(JQStatus& status) const override { return this; }
    NetworkStream* asNetworkStream(JQStatus& status) override { return this; }

    // Connects to the end point that was created at the address. The open is never pending.
    void open(AccessRights access, const TDR& type, bool readTimestamps, OrNull<uint32_t*> occurrence, OrNull<int32_t*> timeoutMs,
              JQStatus& status) override;
    void reopen(AccessRights access, bool readTimestamps, uint32_t* occurrence, int32_t* timeoutMs, JQStatus& status) override
    {
        status.raise(kNotSupportedByObjectErr);
    }
    void close(JQStatus& status) override;  // removes the end point, even if this object wasn't open
    uint32_t getAllowedAccess(JQStatus& status) const override;
    TDR getActualTDR(JQStatus& status) const override;

    void blockingRead(void* data, OrNull<ATime128*> time, uint8_t* timedOut, uint32_t* occurrence, JQStatus& status) override;
    void blockingWrite(const void* data, uint8_t* timedOut, uint32_t* occurrence, JQStatus& status) override;
    void multiRead(void* valueArray, uint32_t countOrAll, void* unused, uint8_t* timedOut, uint32_t* occurrence, JQStatus& status);
    void multiWrite(const void* valueArray, uint8_t* timedOut, uint32_t* occurrence, JQStatus& status);

    bool isStreamLinked(uint32_t* occurrence, JQStatus& status) const;  // *occurrence: set when it is linked, or 0
    void linkTimedOut(JQStatus& status);
    void activateStream(JQStatus& status);
    void linkStream(const URL& first, const URL& second, JQStatus& status);
    void setFlushStream(int8_t streamFlushMode, uint32_t* occurrence, JQStatus& status);
    // All outputs may be null.
    void getBufferInfo(OrNull<uint32_t*> size, OrNull<uint32_t*> toRead, OrNull<uint32_t*> toSend, OrNull<uint32_t*> toWrite, JQStatus& status) const;
    void getRemoteBufferInfo(uint32_t* first, uint32_t* second, JQStatus& status) const;
    void getConnectionInfo(uint8_t* isConnected, uint32_t* disconnections, JQStatus& status) const;

private:
    P2PStream m_endPoint;
};

}  // namespace fq::variable::dynamic
