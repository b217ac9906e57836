#pragma once
#include "files/manager/FileManager.h"
#include <optional>
#include <span>
#include <string>

// Writes a whole file. The new content is complete, and on the disk, before it takes the place of the old one: until then, and after
// an error, that is as it was. If the engine ends meanwhile, its next start removes what there was of the new one.
class FileReplacement {
public:
    explicit FileReplacement(DiskPath path);
    explicit FileReplacement(std::string path);  // as the operating system knows it
    ~FileReplacement() { Drop(); }                      // unless it was finished nothing has happened
    FileReplacement(const FileReplacement&) = delete;
    FileReplacement& operator=(const FileReplacement&) = delete;

    MgErr Error() const { return m_error; }  // kPermissionErr: the file there is read-only, or no file
    File Stream() const { return m_file; }   // for the new content; stays the replacement's. Null after an error
    void SetModified(uint32_t seconds) { m_modified = seconds; }  // since 1970; else it is the time of writing
    [[nodiscard]] MgErr Finish();       // also over a file that came meanwhile
    [[nodiscard]] MgErr FinishAsNew();  // kExistsErr: a file came meanwhile. Only FFlush brings the content to the disk before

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

[[nodiscard]] MgErr CopyRest(File from, File to);  // what is behind the position of the one, to that of the other
[[nodiscard]] MgErr ReplaceFile(DiskPath path, std::span<const uint8_t> content);

void RemoveLeftReplacements();  // of an engine that ended before they were finished
