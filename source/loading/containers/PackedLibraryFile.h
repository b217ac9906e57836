// What the file of a packed library holds besides its members: the types that they share, and where the library comes
// from. Main thread.
#pragma once
#include "context/IPaths.h"
#include "loading/containers/PackedContainer.h"
#include "text/strings/LString.h"
#include "types/core/saved/TMTypeList.h"
#include <memory>

constexpr QuadChar kPackedLibraryData = MakeQuadChar("DATA");
enum PackedLibraryDataId : int32_t { kSharedTypes = 0, kBuildSettings = 1, kSourceProject = 2, kTargetOS = 3, kTargetCPU = 4 };

// Remains open while the library is loaded.
class PackedLibraryFile {
public:
    // Returns kNotResourceFileErr, kMemErr, and kCorruptErr if the file is no packed library or doesn't name its
    // platform. After an error the file is closed.
    [[nodiscard]] MgErr Open(const PathRef& path, OrNull<JQContext*> context, uint32_t version);
    PackedLibraryFile() = default;
    PackedLibraryFile(const PackedLibraryFile&) = delete;
    PackedLibraryFile& operator=(const PackedLibraryFile&) = delete;

    [[nodiscard]] MgErr CheckTargetPlatform() const;  // returns kOtherPlatformErr

    const std::shared_ptr<PackedContainer>& Container() const { return m_container; }  // null if the file isn't open
    TMTypeList* ExportedTypes() { return m_hasTypes ? &m_types : nullptr; }            // shared by all members; null if each has its own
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

// Reads the types that the members of the unit's packed library share. The library needn't be loaded. Returns
// kResourceNotFoundErr if each member has its own types, kArgErr if the unit is in no packed library, or else the error
// from reading the file.
[[nodiscard]] MgErr JQLibpReadTypeList(const LinkIdentity& unitInPackedLibrary, TMTypeList* types);

// Lists the whole names of the exported items, and their paths within the library. Both arrays have the same length;
// the library itself has an empty path, and the last element of both arrays may be null. Old elements are disposed of
// first. After an error both handles are null.
[[nodiscard]] MgErr JQLibpGetExportedFileList(const PathRef& library, LStrArrayHandle* names, PathArrayHandle* paths);
