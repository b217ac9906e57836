// The stored bytes of one file of an archive: as they are, without their zeros, or compressed by zlib. The refnum is that
// of an open archive, or, for versions, of a unit's file.
#pragma once
#include "core/memory/AutoDeletor.h"
#include "files/resources/ResourceManager.h"
#include <memory>

class OutputBuf;

class ArchiveData {
public:
    explicit ArchiveData(UHandle dataToKeep) : m_data(dataToKeep) {}
    virtual ~ArchiveData();  // the archive may forget the bytes
    ArchiveData(const ArchiveData&) = delete;
    ArchiveData& operator=(const ArchiveData&) = delete;

    virtual uint32_t GetSize() const = 0;  // of the file; 0 also for damaged data
    // kNotResourceFileErr: there is nothing. kCorruptErr. Else the buffer's own error.
    [[nodiscard]] virtual MgErr WriteToOutput(OutputBuf* buffer) = 0;

protected:
    const UHandle m_data;
};

constexpr QuadChar kPlainData = MakeQuadChar("UCRF"), kZeroPackedData = MakeQuadChar("CPRF"), kZlibData = MakeQuadChar("ZCRF");

// kResourceNotFoundErr: there is no such file.
[[nodiscard]] MgErr GetArchiveData(int32_t refnum, int32_t id, std::unique_ptr<ArchiveData>* data);
// The file's bytes in a new handle of the caller; null after an error.
[[nodiscard]] MgErr ReadArchiveData(ArchiveData* data, UnsetHandle contents);
[[nodiscard]] MgErr ArchiveExtractResourceHandle(int32_t refnum, ConstPStr name, UnsetHandle contents);

// The bytes as a resource file, which has them from now on. After an error they stay.
[[nodiscard]] MgErr OpenInMemory(AutoDSHandle<UHandle>* contents, int32_t* refnum);

bool HasExamplesResource(int32_t refnum, int32_t id);
