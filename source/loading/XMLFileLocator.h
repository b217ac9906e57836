// Finds the file of a library, an XML document, and has it ready to be read.
#pragma once
#include "files/manager/AutoFile.h"
#include "loading/FileLocator.h"

class XMLFileLocator final : public FileLocator {
public:
    using FileLocator::FileLocator;

    // Once it was located, and once. The handle is the caller's. kNotFoundErr: it wasn't.
    [[nodiscard]] MgErr ReadContents(UnsetHandle contents);

private:
    MgErr CheckFile(bool isExpectedPlace) override;

    AutoFile m_file;
    AutoDSHandle<UHandle> m_buffer;  // of a file that lies in another
};
