// Where the resources of a program unit are read from: a file, a file in memory, or one that is already open. The
// loader uses only this interface. Main thread.
#pragma once
#include "components/Forward.h"
#include "files/paths/PathRef.h"
#include "files/resources/ResourceManager.h"

class KQRF;
enum LoadErrorCode : int32_t;  // loading/LoadError.h
class RFReader;

class LoadInstrumentSource {
public:
    LoadInstrumentSource(const LoadInstrumentSource&) = delete;
    LoadInstrumentSource& operator=(const LoadInstrumentSource&) = delete;

    virtual int32_t UsingObj() { return 0; }  // 1: a file that holds only compiled code

    // Completes the name with the libraries that the file lists. Returns the unit of that name if it is loaded, else
    // null.
    virtual Gexon* GetKQQualifiedName(LinkIdentity* identity) = 0;

    // -- Versions. *verdict is 0 if the version can be loaded.
    virtual MgErr CheckVersion(int32_t id, LoadErrorCode* verdict, uint32_t* version) = 0;
    virtual LoadErrorCode GetJQEditorVersion(uint32_t* version) = 0;
    virtual LoadErrorCode GetJQEditorVersionGivenJQAPIVersion(uint32_t apiVersion, uint32_t* version) = 0;
    virtual MgErr GetObjVersionGivenSrcAPIVersion(uint32_t apiVersion, uint32_t* version) = 0;
    virtual MgErr GetObjEditorVersionGivenSrcEditorVersion(uint32_t editorVersion, uint32_t* version) = 0;

    // -- Resources. The source owns a returned handle until RDetach; RRelease gives it back. Returns
    // kResourceNotFoundErr.
    [[nodiscard]] virtual MgErr GetHandle(_ResourceType type, int32_t id, UHandle* newData) = 0;
    [[nodiscard]] virtual MgErr GetNamed(_ResourceType type, ConstPStr name, UHandle* newData, OrNull<int32_t*> refnum) = 0;
    virtual MgErr Exists(_ResourceType type, int32_t id, Bool32* exists) = 0;
    [[nodiscard]] virtual MgErr GetPath(_ResourceType type, int32_t id, Path* path) = 0;
    virtual bool HeapResourceExists(_ResourceType type, int32_t id) = 0;
    virtual bool IsInstanceKQ(ConstPStr nameOrNone, bool inArchive) = 0;
    virtual bool HasExamplesResource(int32_t id) = 0;

    // Closes and deletes the source, and clears the unit's pointer to it. Null: no unit uses the source.
    virtual MgErr Close(OrNull<Gexon*> unit) = 0;
    virtual void Clear() = 0;  // forgets its files without closing them
    virtual bool HasValidResourceFile() = 0;
    virtual void DisallowLoadingConglomerate() { m_allowConglomerate = false; }

    // -- The source's files, for readers that need them. The source still owns them.
    virtual int32_t GetRFForHeap() = 0;
    virtual KQRF* GetKQRFForHeap() = 0;
    virtual int32_t GetRFForObj() = 0;
    virtual int32_t GetRFForResource(_ResourceType type, int32_t id) = 0;
    virtual RFReader* GetRFReader() = 0;
    virtual MgErr GetModDate(uint32_t* date, Bool32* readOnly) = 0;
    virtual ConstPath GetSourcePath() = 0;  // null: the file is not on a disk

protected:
    LoadInstrumentSource() = default;
    virtual ~LoadInstrumentSource() = default;

    bool m_allowConglomerate = true;
};
