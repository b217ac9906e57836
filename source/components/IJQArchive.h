// Archives: files that contain many program units. Without this component the engine opens each unit as a file of
// its own. Main thread only.
#pragma once
#include "components/Component.h"
#include "components/Forward.h"
#include "files/resources/ResourceManager.h"
#include <memory>

class LoadInstrumentSource;
struct RenamedLibrary;

// Describes one file in the archive's directory. The file's name follows the record.
struct ADEntry {
    enum Flags : uint32_t { kTopLevel = 0x10, kInPalette = 0x80 };

    int32_t id;  // id of the file's resources in the archive
    QuadChar type;
    uint32_t version;
    uint32_t flags;
    uint32_t reserved[2];
    uint32_t modified, created;  // 0 means the archive's own date

    ConstPStr Name() const { return reinterpret_cast<ConstPStr>(this + 1); }
};
static_assert(sizeof(ADEntry) == 32);

class IJQArchive {
public:
    // Gives the version of the engine that saved a unit's file. Returns 15 if it isn't one.
    [[nodiscard]] virtual MgErr GetKQVersion(int32_t resFile, uint32_t* version);
    // Extracts one unit as a resource file: to the destination, or into memory if destination is null.
    [[nodiscard]] virtual MgErr ArchiveExtractResource(int32_t archiveResFile, int32_t id, OrNull<ConstPath> destination, OrNull<int32_t*> out)
    {
        return kNotFoundErr;
    }
    virtual const ADEntry* GetADEntryForName(int32_t archiveResFile, ConstPStr name) { return nullptr; }  // null if there is none
    // Gives what is needed to read types and data from the file of a unit or class whose library was renamed; null
    // if it lies in no such library. Throws the error if opening the library fails.
    virtual std::shared_ptr<const RenamedLibrary> FindRenamedLibraryAround(const LinkIdentity& member) { return nullptr; }
};

// Keeps container files open during a load.
class IArcCaching {
public:
    virtual bool IsArcCaching() { return true; }
    virtual void StartArcCaching() {}
    virtual void StopArcCaching() {}
    virtual MgErr CloseArchive(int32_t resFile) { return RCloseFile(resFile); }
};
