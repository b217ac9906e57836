// What names the folders hold in which files were created lately, without regard to case: so nobody lists a folder only to
// learn that a new name is new. A change from outside shows by the folder's date.
#pragma once
#include "platform/WordLocks.h"
#include <cstdint>
#include <mutex>
#include <string>

bool MayHoldName(int folderDescriptor, const std::string& name);  // false: certainly not, in whatever case. May throw std::bad_alloc

// Stands around each change that the engine itself makes to a folder, one at a time: its date doesn't tell one's from another's.
class FolderChange {
public:
    explicit FolderChange(int folderDescriptor);
    FolderChange(int folderDescriptor, const FolderChange& other);  // one that changes a second folder, too
    void Added(const std::string& name) const { Note(name, true); }
    void Removed(const std::string& name) const { Note(name, false); }

private:
    void Note(const std::string& name, bool isNew) const;

    const std::unique_lock<WordLock> m_turn;
    const int m_folder;
    const bool m_isKnown;
};
