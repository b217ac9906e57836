// What the file of a packed library says beside its members: the types that all of them share, and where it comes from.
// Main thread.
#pragma once
#include "context/IPaths.h"
#include "loading/containers/PackedContainer.h"
#include "text/strings/LString.h"
#include "types/core/saved/TMTypeList.h"
#include <memory>

// While the library is loaded.
class PackedLibraryFile {
public:
    // kNotResourceFileErr; kCorruptErr: no packed library, or one that says nothing of its platform; kMemErr. An error
    // leaves it closed.
    [[nodiscard]] MgErr Open(const PathRef& path, OrNull<JQContext*> context, uint32_t version);
    PackedLibraryFile() = default;
    PackedLibraryFile(const PackedLibraryFile&) = delete;
    PackedLibraryFile& operator=(const PackedLibraryFile&) = delete;

    [[nodiscard]] MgErr CheckTargetPlatform() const;  // kOtherPlatformErr

    const std::shared_ptr<PackedContainer>& Container() const { return m_container; }  // null: it isn't open
    TMTypeList* ExportedTypes() { return m_hasTypes ? &m_types : nullptr; }            // of all members; null: each has its own
    const std::string& BuildSettings() const { return m_buildSettings; }
    const std::string& SourceProject() const { return m_sourceProject; }

private:
    [[nodiscard]] MgErr ReadTypes(OrNull<JQContext*> context, uint32_t version);
    [[nodiscard]] MgErr ReadPlatform();

    std::shared_ptr<PackedContainer> m_container;
    TMTypeList m_types;
    bool m_hasTypes = false;
    std::string m_buildSettings, m_sourceProject;
    int32_t m_os = 0, m_cpu = 0;
};

// The types that the members of the unit's packed library share; it needn't be loaded. kResourceNotFoundErr: each has its own.
// kArgErr: the unit lies in none. Else what reading the file met.
[[nodiscard]] MgErr JQLibpReadTypeList(const LinkIdentity& unitInPackedLibrary, TMTypeList* types);

// The exported items' whole names and files, as many of both; the library itself has an empty path, and the last of both
// may be null. What the arrays held is disposed of first. Both are null after an error.
[[nodiscard]] MgErr JQLibpGetExportedFileList(const PathRef& library, LStrArrayHandle* names, PathArrayHandle* paths);
