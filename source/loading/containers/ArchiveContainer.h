#pragma once
#include "loading/containers/ArchiveDirectory.h"
#include "loading/containers/Container.h"

struct BoundApp;

class ArchiveContainer final : public Container {
public:
    explicit ArchiveContainer(const PathRef& file);
    ArchiveContainer(Container& outer, const PathRef& file);  // an archive that lies in another container
    explicit ArchiveContainer(const BoundApp& app);           // the application's file, which isn't closed
    ~ArchiveContainer() override;

    MgErr GetInfo(const PathRef& inside, CFInfoRec* info) override;
    MgErr Read(const PathRef& inside, UHandle* newContents) override;
    MgErr Open(const PathRef& inside, int32_t* refnum) override;  // large files are unpacked to the disk while they are open

private:
    template <class Ask> MgErr AskByName(const PathRef& inside, Ask ask) const;  // ask(ConstPStr name)

    int32_t m_refnum = 0;
    ArchiveIndex m_index;
    const bool m_isApplication;
};
