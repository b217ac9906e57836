#pragma once
#include "loading/containers/Container.h"
#include "loading/containers/Zip.h"

struct BoundApp;

class ZipContainer : public Container {
public:
    explicit ZipContainer(const PathRef& file);
    explicit ZipContainer(const BoundApp& app);  // the application's file, which isn't closed

    MgErr GetInfo(const PathRef& inside, CFInfoRec* info) override;
    MgErr Read(const PathRef& inside, UHandle* newContents) override;

protected:
    using Container::Container;  // for derived classes that open the zip themselves
    Zip m_zip;
};
