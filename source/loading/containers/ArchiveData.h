// The stored bytes of one file in an archive: plain, without their zeros, or compressed by zlib. A refnum is that of an
// open archive or, where a version is read, of a unit's file.
#pragma once
#include "core/memory/AutoDeletor.h"
#include "files/resources/ResourceManager.h"
#include <memory>

class OutputBuf;

class ArchiveData {
public:
    explicit ArchiveData(UHandle dataToKeep) : m_data(dataToKeep) {}
    virtual ~ArchiveData();  // releases the resource, unless it was changed
    ArchiveData(const ArchiveData&) = delete;
    ArchiveData& operator=(const ArchiveData&) = delete;

    virtual uint32_t GetSize() const = 0;  // size of the unpacked file; 0 also if the data is damaged
    // Returns kNotResourceFileErr if the file is empty, kCorruptErr, or the buffer's own error.
    [[nodiscard]] virtual MgErr WriteToOutput(OutputBuf* buffer) = 0;

protected:
    const UHandle m_data;
};

constexpr QuadChar kPlainData = MakeQuadChar("UCRF"), kZeroPackedData = MakeQuadChar("CPRF"), kZlibData = MakeQuadChar("ZCRF");

// Returns kResourceNotFoundErr if there is no such file.
[[nodiscard]] MgErr GetArchiveData(int32_t refnum, int32_t id, std::unique_ptr<ArchiveData>* data);
// Store the file's bytes in a new handle, which the caller owns. The handle is null after an error.
[[nodiscard]] MgErr ReadArchiveData(ArchiveData* data, UHandle* newContents);
[[nodiscard]] MgErr ArchiveExtractResourceHandle(int32_t refnum, ConstPStr name, UHandle* newContents);

// Opens the bytes as a resource file, which owns them from then on. After an error they remain in *contents.
[[nodiscard]] MgErr OpenInMemory(AutoDSHandle<UHandle>* contents, int32_t* refnum);

bool HasExamplesResource(int32_t refnum, int32_t id);
