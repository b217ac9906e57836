// Finds the file that an identity names: where its path says, or in the folders in which units are looked for. The kinds
// say which file counts. One is made for each search, on the stack. Main thread.
#pragma once
#include "files/manager/FileManager.h"
#include "linker/graph/LoadState.h"
#include "loading/TypeResources.h"
#include <memory>

class FileLocator {
public:
    FileLocator(const LinkIdentity& identity, WantedFileType fileTypeOrAny, LoadState* load);
    virtual ~FileLocator();
    FileLocator(const FileLocator&) = delete;
    FileLocator& operator=(const FileLocator&) = delete;

    // Once. kNotFoundErr; kCancelledErr; kMemErr; or what is wrong with the file that was expected.
    [[nodiscard]] MgErr LocateFile();
    LoadState::LocaterResult LocaterResults() const { return m_results; }
    [[nodiscard]] MgErr LookForFile();  // instead, and only where the path says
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
    const QuadChar m_fileType;
    LoadState* const m_load;

private:
    MgErr AskProgress();
    bool WasMissedBefore() const;
    MgErr LookForAmalgamation();
    MgErr SearchForAmalgamation();
    MgErr FollowAmalgamation(const PathRef& path);
    MgErr LookInBoundFile();
    MgErr SearchForFile();
    MgErr TryCaseCorrectedPath();
    MgErr SearchOwner();
    MgErr TryMemberOf(const PathRef& packedLibrary);
    MgErr SearchInside(const PathRef& container);
    MgErr SearchPath(const PathRef& entry);
    MgErr SearchFolder(const PathRef& entry);
    MgErr SearchDirectoryTree(const PathRef& folder);
    MgErr SearchEntries(const PathRef& folder);
    MgErr AskSearchProgress(const PathRef& folder);
    MgErr TryPath(const PathRef& path, bool isExpectedPlace, NameOfPath name = kNameStays);
    MgErr TryIn(const PathRef& folder, bool isExpectedPlace = false);
    void CorrectCapitals();
    void NoteResult(MgErr err);

    LoadState::LocaterResult m_results = LoadState::kLocaterNotRun;
    std::unique_ptr<FileLocator> m_amalgamation;  // of the file that holds this one as a piece
    bool m_amalgamationDone = false;              // found, or given up
    std::vector<FileId> m_searching;            // each folder lies in the one before; a link may lead back to any
};
