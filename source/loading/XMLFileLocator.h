// Finds a library's file, an XML document, and reads it.
#pragma once
#include "files/manager/AutoFile.h"
#include "loading/FileLocator.h"

class XMLFileLocator final : public FileLocator {
public:
    using FileLocator::FileLocator;

    // Call once, after the file was located. The caller owns the handle. Returns kNotFoundErr if the file wasn't
    // located.
    [[nodiscard]] MgErr ReadContents(UHandle* newContents);

private:
    MgErr CheckFile(bool isExpectedPlace) override;

    AutoFile m_file;
    AutoDSHandle<UHandle> m_buffer;  // content of a file that lies in a container
};
