// Finds the file that an identity names: first where the identity's path says, then in the folders that are searched for
// units. Derived classes decide whether a file is the right one. Make one locator on the stack for each search. Main
// thread.
#pragma once
#include "files/manager/FileManager.h"
#include "linker/graph/LoadState.h"
#include "loading/TypeResources.h"
#include <memory>

class FileLocator {
public:
    FileLocator(const LinkIdentity& identity, QuadChar fileTypeOrAny, LoadState* load);
    virtual ~FileLocator();
    FileLocator(const FileLocator&) = delete;
    FileLocator& operator=(const FileLocator&) = delete;

    // Call once. Returns kNotFoundErr, kCancelledErr, kMemErr, or the error of the file at the expected place.
    [[nodiscard]] MgErr LocateFile();
    LoadState::LocaterResult LocaterResults() const { return m_results; }
    [[nodiscard]] MgErr LookForFile();  // call instead of LocateFile, to look only where the path says
    const LinkIdentity& GetIdentity() const { return m_identity; }  // place and real name of the file that was found

protected:
    // Checks whether the file at the identity's path is the right one; returns kNotFoundErr to continue the search. At
    // the expected place the file may also have another name.
    virtual MgErr CheckFile(bool isExpectedPlace) = 0;
    virtual MgErr FindByNameAlone() { return kNotFoundErr; }  // called if the file is in none of the folders

    // For files that say which library they belong to. Gives the identity the name that the file says, or returns an
    // error if this isn't the wanted file.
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
    std::unique_ptr<FileLocator> m_amalgamation;  // finds the amalgamation that holds this file as a piece
    bool m_amalgamationDone = false;              // it was found, or the search was given up
    // The folders being searched, each inside the one before. A link may lead back to any of them.
    std::vector<FileId> m_searching;
};
