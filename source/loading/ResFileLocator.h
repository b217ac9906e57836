// Finds resource files, and those of program units among them. Main thread.
#pragma once
#include "loading/FileLocator.h"
#include <utility>

class LoadInstrumentSource;

// Leaves the file open.
class ResFileLocator final : public FileLocator {
public:
    using FileLocator::FileLocator;
    ~ResFileLocator() override;
    int32_t GetFile() { return std::exchange(m_file, 0); }  // the caller's from now on

private:
    MgErr CheckFile(bool isExpectedPlace) override;

    int32_t m_file = 0;
};

// Looks only where the identity says; it then has the name and place of what is there. kNotFoundErr.
[[nodiscard]] MgErr LookForResFile(LinkIdentity* identityInOut, WantedFileType fileTypeOrAny, LoadStateFlags flags);

// Leaves the unit open, for the loader.
class KQSourceLocator final : public FileLocator {
public:
    using FileLocator::FileLocator;
    ~KQSourceLocator() override;
    LoadInstrumentSource* GetKQSource();  // the caller's from now on

private:
    MgErr CheckFile(bool isExpectedPlace) override;
    void CloseSource();

    LoadInstrumentSource* m_source = nullptr;
};
