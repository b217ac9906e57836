#pragma once
#include "files/manager/FileManager.h"
#include <optional>
#include <span>
#include <string>

// Writes a whole file. The new content is written completely to the disk before it replaces the old file. Until
// then, and after an error, the old file is unchanged. If the engine ends while writing, its next start deletes
// the unfinished file.
class FileReplacement {
public:
    explicit FileReplacement(DiskPath path);
    explicit FileReplacement(std::string path);  // a path as the operating system knows it
    ~FileReplacement() { Drop(); }                      // without Finish or FinishAsNew the old file is unchanged
    FileReplacement(const FileReplacement&) = delete;
    FileReplacement& operator=(const FileReplacement&) = delete;

    MgErr Error() const { return m_error; }  // kPermissionErr if the existing file is read-only, or isn't a file
    File Stream() const { return m_file; }   // Write the new content here. The stream belongs to this object. Null after an error.
    void SetModified(uint32_t seconds) { m_modified = seconds; }  // seconds since 1970; without this call it is the time of writing
    [[nodiscard]] MgErr Finish();        // also replaces a file created meanwhile
    [[nodiscard]] MgErr FinishSynced();  // like Finish, but takes hardly any time. Call FFlush first.
    // Returns kExistsErr if a file was created meanwhile. This function doesn't write the content to the disk
    // itself; call FFlush first if that matters.
    [[nodiscard]] MgErr FinishAsNew();

private:
    void Begin();
    MgErr CreateIn(const std::string& folderWithSlash);
    MgErr Create(const std::string& path);
    MgErr PutInPlace(bool overOld);
    MgErr CopyBeside();
    void Drop();

    MgErr m_error;
    uint32_t m_permissions = 0666;
    std::optional<uint32_t> m_modified;
    std::string m_path, m_temporary;
    File m_file = nullptr;
};

[[nodiscard]] MgErr CopyRest(File from, File to);  // copies everything from the position of `from` to the position of `to`
[[nodiscard]] MgErr ReplaceFile(DiskPath path, std::span<const uint8_t> content);

void RemoveLeftReplacements();  // deletes files that an engine left unfinished when it ended
