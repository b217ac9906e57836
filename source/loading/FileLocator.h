// Finds the file that an identity names: where its path says, or in the folders in which units are looked for. The kinds
// say which file counts. One is made for each search, on the stack. Main thread.
#pragma once
#include "linker/graph/LoadState.h"
#include <utility>

class LoadInstrumentSource;

class FileLocator {
public:
    FileLocator(const LinkIdentity& identity, LoadState* load) : m_identity(identity), m_original(identity), m_load(load) {}
    virtual ~FileLocator() = default;
    FileLocator(const FileLocator&) = delete;
    FileLocator& operator=(const FileLocator&) = delete;

    // Once. kNotFoundErr; or what is wrong with the file that was expected.
    [[nodiscard]] MgErr LocateFile();
    LoadState::LocaterResult LocaterResults() const { return m_results; }
    const LinkIdentity& GetIdentity() const { return m_identity; }  // where the file was found, under its own name

protected:
    // Whether the file at the identity's path is the one. At the expected place a file may also have another name.
    // kNotFoundErr: look further.
    virtual MgErr CheckFile(bool isExpectedPlace) = 0;
    virtual MgErr FindByNameAlone() { return kNotFoundErr; }  // when no folder has it

    // For kinds whose files say which library they belong to. The identity takes that name, or it is not this file.
    MgErr TakeNameInFile(LinkIdentity named, bool mayHaveOtherName);

    LinkIdentity m_identity;
    const LinkIdentity m_original;
    LoadState* const m_load;

private:
    MgErr LookForFile();
    MgErr SearchForFile();
    MgErr TryCaseCorrectedPath();
    MgErr LookInBoundFile();
    MgErr SearchOwner();
    MgErr TryMemberOf(const PathRef& packedLibrary);
    MgErr SearchInside(const PathRef& container);
    MgErr SearchPath(const PathRef& entry);
    MgErr SearchFolder(const PathRef& entry);
    MgErr SearchDirectoryTree(const PathRef& folder);
    MgErr TryPath(const PathRef& path, bool isExpectedPlace, int32_t setPathMode = 0);
    MgErr TryIn(const PathRef& folder);
    void NoteResult(MgErr err);

    LoadState::LocaterResult m_results = LoadState::kLocaterNotRun;
};

// Any other resource file, which stays open.
class ResFileLocator final : public FileLocator {
public:
    using FileLocator::FileLocator;
    ~ResFileLocator() override;
    int32_t GetFile() { return std::exchange(m_file, 0); }  // the caller's from now on

private:
    MgErr CheckFile(bool isExpectedPlace) override;

    int32_t m_file = 0;
};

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
