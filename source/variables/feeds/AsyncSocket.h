// Sockets for the module of data feeds. A socket calls its callback on a thread of its own, where
// the module may write, and wait for its locks. Neither the thread that watches all connections nor
// the main loop ever waits for the module.
#pragma once
#include "core/lists/CookieJar.h"
#include "core/signals/Occurrence.h"
#include "core/threads/Lock.h"
#include "text/strings/InterfaceString.h"
#include "variables/feeds/FeedModule.h"
#include "variables/feeds/ModuleCalls.h"
#include <atomic>
#include <string>

// Results are the module's result codes, as MgErrToFeedlinkHResult makes them.
class IFQAsyncSocketCallback : public IUnknown {
public:
    virtual int32_t OnConnected(int32_t result) = 0;
    virtual int32_t Reserved4() = 0;
    virtual int32_t OnDataAvailable(int32_t result) = 0;  // call Read inside of this function, or the data are lost
    virtual int32_t OnWriteFinished(int32_t result) = 0;  // called inside of Write
    virtual int32_t OnClosed(int32_t result) = 0;

protected:
    ~IFQAsyncSocketCallback() = default;
};

// The module depends on the order of these functions.
class IFQAsyncSocket : public IUnknown {
public:
    // Connects to an address such as rig:8080.
    virtual int32_t Connect(IFQAsyncSocketCallback* callback, const IFQStr* address, const IFQStr* unused, int32_t timeoutMs) = 0;
    virtual int32_t GetActualSrcAddr(IFQStr* address) = 0;
    virtual int32_t GetSrcAddr(IFQStr* address) = 0;
    virtual int32_t GetDstAddr(IFQStr* address) = 0;
    virtual int32_t Listen(IFQAsyncSocketCallback* callback, const IFQStr* address) = 0;
    virtual int32_t Disconnect() = 0;
    virtual int32_t Read(void* buffer, int32_t size, int32_t* count) = 0;  // reads the data that have arrived
    virtual int32_t Write(const void* data, int32_t size, int32_t timeoutMs) = 0;
    virtual int32_t GetStatus() = 0;
    virtual ~IFQAsyncSocket() = default;
    virtual int32_t SetStatus(int32_t status) = 0;  // any number; GetStatus returns it
};

// No machine has this address. A socket for it always reports that data are about to arrive.
constexpr char kDemonstrationAddress[] = "demonstration.invalid:1";

class CFqJqAsyncSocketImp final : public IFQAsyncSocket {
public:
    static CFqJqAsyncSocketImp* New();  // null if there is no memory

    int32_t QueryInterface(const _GUID& id, void** object) override { return kFailedResult; }
    uint32_t AddRef() override { return ++m_references; }
    uint32_t Release() override;  // the last reference closes the socket
    int32_t Connect(IFQAsyncSocketCallback* callback, const IFQStr* address, const IFQStr* unused, int32_t timeoutMs) override;
    int32_t GetActualSrcAddr(IFQStr* address) override { return kNotImplementedResult; }
    int32_t GetSrcAddr(IFQStr* address) override { return kNotImplementedResult; }
    int32_t GetDstAddr(IFQStr* address) override;
    int32_t Listen(IFQAsyncSocketCallback* callback, const IFQStr* address) override { return kNotImplementedResult; }
    int32_t Disconnect() override;
    int32_t Read(void* buffer, int32_t size, int32_t* count) override;
    int32_t Write(const void* data, int32_t size, int32_t timeoutMs) override;
    int32_t GetStatus() override { return m_status; }
    int32_t SetStatus(int32_t status) override { return m_status = status, 0; }  // any number

    enum News : uint32_t { kConnectedNews, kDataNews, kBrokenNews, kDemonstrationNews };  // kBrokenNews: waiting for data is useless
    // Call these two on the main loop.
    void Hear(uint32_t connOrNone, News news, MgErr err);
    void WaitForDemonstration();
    void HasRead(uint32_t conn, int32_t count);  // any thread may call

private:
    CFqJqAsyncSocketImp() : m_calls(ModuleCalls::New(gFeedTurns)) {}
    ~CFqJqAsyncSocketImp() override = default;
    void HearInTurn(uint32_t connOrNone, News news, MgErr err);
    friend class SocketUse;

    template <class Call> int32_t Tell(uint32_t connOrNone, Call tellCallback);  // returns 0 if there is no callback
    int32_t ConnectTo(const std::string& address, int32_t timeoutMs);  // address: such as rig:8080
    int32_t ShowDemonstration();
    void EndDemonstration();
    void StartWaitForData(uint32_t connOrNone);

    std::atomic<uint32_t> m_references = 1;
    std::atomic<int32_t> m_status = -1;
    uint32_t m_cookie = 0;
    const std::shared_ptr<ModuleCalls> m_calls;

    // Held only for moments, and never while the callback runs or the connection is closed.
    Lock<"AsyncSocket"> m_lock;
    IFQAsyncSocketCallback* m_callback = nullptr;
    std::string m_destination;
    uint32_t m_connection = 0;
    bool m_waitsForData = false;
    int32_t m_held = 0, m_taken = 0;  // bytes in the buffer, and how many of them were read
    uint8_t m_buffer[2048];
    OccurWait m_demonstration{};
};

[[nodiscard]] MgErr InitAsyncSockets();
void UninitAsyncSockets();  // call when no socket is left
