// Finds the file of a library, an XML document, and has it ready to be read.
#pragma once
#include "core/memory/AutoDeletor.h"
#include "files/manager/FileManager.h"
#include "loading/FileLocator.h"

class XMLFileLocator final : public FileLocator {
public:
    using FileLocator::FileLocator;

    // Once it was located, and once. The handle is the caller's. kNotFoundErr: it wasn't.
    [[nodiscard]] MgErr ReadContents(UHandle* contents);

private:
    struct Close { void operator()(File file) const { FMClose(file); } };

    MgErr CheckFile(bool isExpectedPlace) override;

    AutoDeletor<File, Close> m_file;
    AutoDSHandle<UHandle> m_buffer;  // of a file that lies in another
};
