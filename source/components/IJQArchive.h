// Archives: files that hold many program units. An engine without them opens every unit as a file of its own.
// Main thread.
#pragma once
#include "components/Component.h"
#include "components/Forward.h"
#include "files/resources/ResourceManager.h"
#include <memory>

class LoadInstrumentSource;
struct RenamedLibrary;

// One file of an archive, as the archive's directory holds it; its name lies behind it.
struct ADEntry {
    enum Flags : uint32_t { kTopLevel = 0x10, kInPalette = 0x80 };

    int32_t id;  // of the file's resources
    QuadChar type;
    uint32_t version;
    uint32_t flags;
    uint32_t reserved[2];
    uint32_t modified, created;  // 0: as the archive itself

    ConstPStr Name() const { return reinterpret_cast<ConstPStr>(this + 1); }
};
static_assert(sizeof(ADEntry) == 32);

class IJQArchive {
public:
    // The version that a unit's file was saved by. 15: it is none.
    [[nodiscard]] virtual MgErr GetKQVersion(int32_t resFile, uint32_t* version);
    // One unit of an archive as a resource file; it lies at the destination, or in memory when that is null.
    [[nodiscard]] virtual MgErr ArchiveExtractResource(int32_t archiveResFile, int32_t id, OrNull<ConstPath> destination, OrNull<int32_t*> out)
    {
        return kNotFoundErr;
    }
    virtual const ADEntry* GetADEntryForName(int32_t archiveResFile, ConstPStr name) { return nullptr; }  // null: none
    // What readers of types and data in a unit's or class's file need; null: it lies in no library that was renamed. Throws what opening
    // one met.
    virtual std::shared_ptr<const RenamedLibrary> FindRenamedLibraryAround(const LinkIdentity& member) { return nullptr; }
};

// Keeps container files open while a load runs.
class IArcCaching {
public:
    virtual bool IsArcCaching() { return true; }
    virtual void StartArcCaching() {}
    virtual void StopArcCaching() {}
    virtual MgErr CloseArchive(int32_t resFile) { return RCloseFile(resFile); }
};
