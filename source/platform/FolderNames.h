// What names the folders hold in which files were created lately, without regard to case: so nobody lists a folder only to
// learn that a new name is new. A change from outside shows by the folder's date.
#pragma once
#include <cstdint>
#include <string>

bool MayHoldName(int folder, const std::string& name);  // false: certainly not, in whatever case. May throw std::bad_alloc

// Stands around each change that the engine itself makes to a folder.
class FolderChange {
public:
    explicit FolderChange(int folder);
    void Added(const std::string& name) const { Note(name, true); }
    void Removed(const std::string& name) const { Note(name, false); }

private:
    void Note(const std::string& name, bool isNew) const;

    int m_folder;
    bool m_isKnown;
};
