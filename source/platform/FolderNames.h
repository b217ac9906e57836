// Remembers the names in folders where files were created lately, ignoring case. So the engine needn't list a
// folder just to find out that a new name isn't taken. If other programs change the folder, its date shows it. A
// change that leaves the date as it is, is noticed a second later, or some seconds later in a large folder.
#pragma once
#include "platform/WordLocks.h"
#include <cstdint>
#include <mutex>
#include <string>

// False means that the folder certainly doesn't hold the name, in upper or lower case. May throw std::bad_alloc.
bool MayHoldName(int folderDescriptor, const std::string& name);

// Construct one around each change that the engine makes to a folder. Only one change runs at a time on a disk,
// because the folder's date doesn't show which change it comes from.
class FolderChange {
public:
    explicit FolderChange(int folderDescriptor);
    // For a change that affects a second folder, too. The system refuses that if the two are on different disks, so one lock is enough.
    FolderChange(int folderDescriptor, const FolderChange& other);
    void Added(const std::string& name) const { Note(name, true); }
    void Removed(const std::string& name) const { Note(name, false); }

private:
    void Note(const std::string& name, bool isNew) const;

    const std::unique_lock<WordLock> m_turn;
    const int m_folder;
    const bool m_isKnown;
};
