// Link objects whose files a development host can send: units and libraries.
#pragma once
#include "linker/graph/RealLinkObj.h"

class DownLoadableLinkObj : public SavableLinkObj {
public:
    static constexpr QuadChar kType = MakeQuadChar("DOWN");
    static constexpr uint64_t kDownloaded = 1 << 27;  // sent by a host; remains loaded until the host releases it

    bool InheritsFrom(KindCode type) const override { return type == kType || SavableLinkObj::InheritsFrom(type); }
    bool ShouldMarkForDownload() override { return true; }
    bool CanBeRemovedAlone() override { return LinkObj::CanBeRemovedAlone() && !HasFlags(kDownloaded); }
    uint32_t MarkAppRefers_(LinkObjFlags mark, LinkObjFlags visited) override
    {
        SetFlags(mark);
        return SavableLinkObj::MarkAppRefers_(mark, visited) + 1;
    }

    virtual int32_t GetEjqChannel() const { return m_ejqChannel; }  // channel of the connection that sent the object
    virtual void SetEjqChannel(int32_t channelOrNone) { m_ejqChannel = channelOrNone; }
    // The path that a host knows the object by: for an object that the host sent, the path that came with it; for
    // others, their path on this machine.
    void SetDownloadedPath(const PathRef& path) { m_downloadedPath = path; }
    ConstPath PathForHost() const { return m_downloadedPath.IsValid() ? &m_downloadedPath : GetPath(); }

protected:
    DownLoadableLinkObj(const LinkIdentity& identity, bool listed) : SavableLinkObj(identity, listed) {}

private:
    int32_t m_ejqChannel = 0;
    PathRef m_downloadedPath;
};

// Keeps track of an object that is needed later. Get returns null once the object was deleted, even if another one lies
// at its address.
class DownLoadableWatcher : public LinkObjWatcher {
public:
    DownLoadableWatcher(OrNull<DownLoadableLinkObj*> object = nullptr) : LinkObjWatcher(object) {}
    DownLoadableLinkObj* Get() const { return static_cast<DownLoadableLinkObj*>(LinkObjWatcher::Get()); }
};
