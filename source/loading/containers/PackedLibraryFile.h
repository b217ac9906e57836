// The file of a packed library: a resource file with a zip of the members, the types that all of them share, and where it
// comes from. An entry's comment is the rest of the member's whole name if other programs may use it. Main thread.
#pragma once
#include "context/IPaths.h"
#include "files/manager/FileManager.h"
#include "files/resources/ResourceManager.h"
#include "loading/containers/ZipFiles.h"
#include "text/strings/LString.h"
#include "types/core/saved/TMTypeList.h"
#include <map>
#include <vector>

class LinkIdentity;

constexpr MgErr kOtherPlatformErr = 1573;

// Whole names, and where in the library their files lie.
using QualifiedNameMap = std::map<std::string, std::string>;
void BuildQualifiedNameMap(const std::string& library, const std::vector<ZipEntry>& entries, QualifiedNameMap* names);
[[nodiscard]] MgErr ReadQualifiedNameMap(Zip& zip, const std::string& library, QualifiedNameMap* names);

// In the zip's order. What cannot be read ends the list. kCorruptErr: a name leads out of the library.
[[nodiscard]] MgErr ZipListEntries(const Zip& zip, std::vector<ZipEntry>* entries);
[[nodiscard]] MgErr ZipListEntriesInResFile(int32_t refnum, std::vector<ZipEntry>* entries);

// What a packed library is while it is loaded.
class PackedLibraryFile {
public:
    struct Record {
        QuadChar type, creator;
        uint32_t created, modified;

        void CopyTo(CFInfoRec* info) const;
    };

    // kNotResourceFileErr; kCorruptErr: no packed library, or one that says nothing of its platform; kMemErr. An error
    // leaves it closed. The name is the first part of its members' names.
    [[nodiscard]] MgErr Open(const PathRef& path, const std::string& name, JQContext* context, uint32_t version);
    void CloseFiles();
    ~PackedLibraryFile() { CloseFiles(); }
    PackedLibraryFile() = default;
    PackedLibraryFile(const PackedLibraryFile&) = delete;
    PackedLibraryFile& operator=(const PackedLibraryFile&) = delete;

    [[nodiscard]] MgErr CheckTargetPlatform() const;  // kOtherPlatformErr

    Zip& Container() { return m_zip; }
    const QualifiedNameMap& ExportedNames() const { return m_names; }
    TMTypeList* ExportedTypes() { return m_hasTypes ? &m_types : nullptr; }  // of all members; null: each has its own
    const std::string& BuildSettings() const { return m_buildSettings; }
    const std::string& SourceProject() const { return m_sourceProject; }

    // By the path inside the library, else by the whole name, which may be null. Null: there is none.
    const Record* FindFileRecord(const std::string& inside, const std::string* qualifiedName) const;
    const std::string& GetPathForName(const std::string& qualifiedName) const;  // inside the library; empty: there is none

private:
    [[nodiscard]] MgErr ReadEntries(const std::string& name);
    [[nodiscard]] MgErr ReadTypes(JQContext* context, uint32_t version);
    [[nodiscard]] MgErr ReadPlatform();

    int32_t m_refnum = 0;
    Zip m_zip;
    TMTypeList m_types;
    bool m_hasTypes = false;
    std::string m_buildSettings, m_sourceProject;
    int32_t m_os = 0, m_cpu = 0;
    QualifiedNameMap m_names;
    std::map<std::string, Record> m_records;
};

// Of a library that need not be loaded.
[[nodiscard]] MgErr JQLibpOpenResFile(const PathRef& library, int32_t* refnum);
[[nodiscard]] MgErr JQLibpListEntries(const PathRef& library, std::vector<ZipEntry>* entries);
[[nodiscard]] MgErr JQLibpGetSourceProjPath(const PathRef& library, Path* out);  // null: nothing happens
// The shared types of the library that holds the identity's file. kArgErr: it lies in none. kResourceNotFoundErr: there are none.
[[nodiscard]] MgErr JQLibpReadTypeList(const LinkIdentity& identity, TMTypeList* types);
// The exported items' whole names and files, as many of both; the library itself has an empty path, and the last of both
// may be null. What the arrays held is disposed of first. Both are null after an error.
[[nodiscard]] MgErr JQLibpGetExportedFileList(const PathRef& library, LStrArrayHandle* names, PathArrayHandle* paths);
