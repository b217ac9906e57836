// Finds resource files, and the files of program units. Main thread.
#pragma once
#include "loading/FileLocator.h"
#include <utility>

class LoadInstrumentSource;

// Finds a resource file and opens it.
class ResFileLocator final : public FileLocator {
public:
    using FileLocator::FileLocator;
    ~ResFileLocator() override;
    int32_t GetFile() { return std::exchange(m_file, 0); }  // the caller must close it

private:
    MgErr CheckFile(bool isExpectedPlace) override;

    int32_t m_file = 0;
};

// Looks only where the identity says, and gives the identity the real name and place of the file. Returns kNotFoundErr.
[[nodiscard]] MgErr LookForResFile(LinkIdentity* identityInOut, QuadChar fileTypeOrAny, LoadStateFlags flags);

// Finds a unit's file and opens it as a source for the loader.
class KQSourceLocator final : public FileLocator {
public:
    using FileLocator::FileLocator;
    ~KQSourceLocator() override;
    LoadInstrumentSource* GetKQSource();  // the caller must close it

private:
    MgErr CheckFile(bool isExpectedPlace) override;
    void CloseSource();

    LoadInstrumentSource* m_source = nullptr;
};
