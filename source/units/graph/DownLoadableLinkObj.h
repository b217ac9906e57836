// Whose file a development host may send: units and libraries.
#pragma once
#include "linker/graph/RealLinkObj.h"

class DownLoadableLinkObj : public SavableLinkObj {
public:
    static constexpr QuadChar kType = MakeQuadChar("DOWN");
    static constexpr uint64_t kDownloaded = 1 << 27;  // by a host; then it stays until the host lets it go

    bool InheritsFrom(KindCode type) const override { return type == kType || SavableLinkObj::InheritsFrom(type); }
    bool ShouldMarkForDownload() override { return true; }
    bool CanBeRemovedAlone() override { return LinkObj::CanBeRemovedAlone() && !HasFlags(kDownloaded); }
    uint32_t MarkAppRefers_(LinkObjFlags mark, LinkObjFlags visited) override
    {
        SetFlags(mark);
        return SavableLinkObj::MarkAppRefers_(mark, visited) + 1;
    }

    virtual int32_t GetEjqChannel() const { return m_ejqChannel; }  // of the connection that it came by
    virtual void SetEjqChannel(int32_t channelOrNone) { m_ejqChannel = channelOrNone; }
    // A host knows the object again by its own path, which came with it. Of others it hears where they lie here.
    void SetDownloadedPath(const PathRef& path) { m_downloadedPath = path; }
    ConstPath PathForHost() const { return m_downloadedPath.IsValid() ? &m_downloadedPath : GetPath(); }

protected:
    DownLoadableLinkObj(const LinkIdentity& identity, bool listed) : SavableLinkObj(identity, listed) {}

private:
    int32_t m_ejqChannel = 0;
    PathRef m_downloadedPath;
};

// For who names the object later: it may have gone by then, and another one may lie in its place.
class DownLoadableWatcher : public LinkObjWatcher {
public:
    DownLoadableWatcher(OrNull<DownLoadableLinkObj*> object = nullptr) : LinkObjWatcher(object) {}
    DownLoadableLinkObj* Get() const { return static_cast<DownLoadableLinkObj*>(LinkObjWatcher::Get()); }
};
