// One client of the module for data feeds, and the functions that the module calls back. Without
// the module there is no client, and calls that need one return kNoClientResult.
#pragma once
#include "external/DeviceCalls.h"
#include "variables/feeds/FeedModule.h"
#include <atomic>

// Modules depend on the order of the virtual functions in this class and in DiagramFL.
class FeedlinkBaseClass : public IFeedlinkCallback {
public:
    FeedlinkBaseClass();
    FeedlinkBaseClass(const FeedlinkBaseClass&) = delete;
    FeedlinkBaseClass& operator=(const FeedlinkBaseClass&) = delete;

    int32_t QueryInterface(const _GUID& id, void** object) override;  // doesn't add a reference
    uint32_t AddRef() override { return ++m_references; }
    uint32_t Release() override;

    int32_t OnDataUpdated(int32_t context, OrNull<const IFlexData*> value) override;
    int32_t OnStatusUpdated(int32_t context, int32_t status, int32_t code, OrNull<const IFQStr*> message) override { return 0; }
    int32_t GetUserSession(const IFQStr* name, const IFQStr* user, IUnknown** session) override;

    virtual int32_t SetCallback(int32_t context, OrNull<IFeedlinkCallback*> callback) { return Ask(&IFeedlinkClient::SetCallback, context,
        callback); }
    virtual int32_t ConnectTo(const IFQStr* url, uint32_t access, int32_t reserved);
    virtual int32_t Disconnect();  // afterwards the module doesn't call back any more
    virtual int32_t GetFDTarget(IFlexData** target) { return Ask(&IFeedlinkClient::GetFDTarget, target); }
    virtual int32_t SetFDTarget(IFlexData* target) { return Ask(&IFeedlinkClient::SetFDTarget, target); }
    virtual int32_t SetFlexData(IFlexData* value) { return Ask(&IFeedlinkClient::SetFlexData, value); }
    virtual int32_t GetFlexData(IFlexData* value) { return Ask(&IFeedlinkClient::GetFlexData, value); }
    virtual int32_t GetLastMessage(OrNull<IFQStr*> text) { return GetLastStatus(nullptr, nullptr, nullptr, text); }
    virtual int32_t GetActualURL(IFQStr* url) { return Ask(&IFeedlinkClient::GetActualURL, url); }
    virtual int32_t GetDataUpdated(Bool32* updated) { return Ask(&IFeedlinkClient::GetDataUpdated, updated); }
    virtual int32_t GetStatusUpdated(Bool32* updated) { return Ask(&IFeedlinkClient::GetStatusUpdated, updated); }
    virtual int32_t GetLastStatus(OrNull<int32_t*> context, OrNull<int32_t*> status, OrNull<int32_t*> code, OrNull<IFQStr*> message)
    {
        return Ask(&IFeedlinkClient::GetLastStatus, context, status, code, message);
    }
    virtual int32_t Update(uint32_t access) { return Ask(&IFeedlinkClient::Update, access); }

    MgErr ConstructionError() const { return m_constructionError; }
    // The module continues to call back, and reports the end of the connection.
    int32_t AskToDisconnect() { return Ask(&IFeedlinkClient::Disconnect); }
    int32_t SetBuffering(int32_t maxBytes, int32_t maxPackets);

protected:
    ~FeedlinkBaseClass() override { ReleaseClient(); }  // still needed if the constructor of a feed has failed
    // Returns the number of references left. Only the caller that gets 0 ends the object. The count
    // then starts again at a high value, because some modules still add and release references
    // while they release a client, or later from other threads.
    uint32_t CountRelease()
    {
        constexpr uint32_t kOfOneWhoEnds = 1u << 30;
        uint32_t count = m_references;
        while (!m_references.compare_exchange_weak(count, count == 1 ? kOfOneWhoEnds : count - 1)) {
        }
        return count - 1;
    }
    void ReleaseClient();  // may wait for callbacks in progress, so hold no lock that they take

private:
    template <class... Params, class... Args> int32_t Ask(int32_t (IFeedlinkClient::*call)(Params...), Args... args)
    {
        const DeviceCall scope;
        return m_client ? CallModule([&] { return (m_client->*call)(args...); }, kFailedResult) : kNoClientResult;
    }

    IFeedlinkClient* m_client = nullptr;
    std::atomic<uint32_t> m_references = 1;
    MgErr m_constructionError = kNoErr;
    bool m_isNewModule = false;
};
