#pragma once
#include "loading/containers/Container.h"

struct BoundApp;

class ArchiveContainer final : public Container {
public:
    explicit ArchiveContainer(const PathRef& file);
    ArchiveContainer(Container& outer, const PathRef& file);  // which lies in the outer one
    explicit ArchiveContainer(const BoundApp& app);           // whose file stays open
    ~ArchiveContainer() override;

    MgErr GetInfo(const PathRef& inside, CFInfoRec* info) override;
    MgErr Read(const PathRef& inside, UnsetHandle contents) override;
    MgErr Open(const PathRef& inside, int32_t* refnum) override;  // large ones lie on the disk meanwhile

private:
    template <class Ask> MgErr AskByName(const PathRef& inside, Ask ask) const;  // ask(ConstPStr name)

    int32_t m_refnum = 0;
    const bool m_isApplication;
};
