// Reads one resource file or chain, for code that prefers an object to a refnum.
#pragma once
#include "files/manager/FileManager.h"
#include "files/resources/ResourceManager.h"

class RFReader {
public:
    RFReader() = default;
    explicit RFReader(OrNull<ResChain*> chain) : m_chain(chain) {}
    explicit RFReader(int32_t resFile) : m_chain(RGetResChain(resFile)) {}
    virtual ~RFReader();
    RFReader(const RFReader&) = delete;
    RFReader& operator=(const RFReader&) = delete;

    [[nodiscard]] MgErr OpenFile(DiskPath path, ResOpenMode mode, OrNull<QuadChar*> type = nullptr, OrNull<QuadChar*> creator = nullptr);
    MgErr Close();
    ResChain* GetChain() const;  // null if nothing is open

    // Each output may be null. The data belong to the file.
    [[nodiscard]] MgErr GetResourcePtr(_ResourceType type, int32_t id, OrNull<const uint8_t**> data, OrNull<int32_t*> size) const;
    [[nodiscard]] MgErr GetNamedResourcePtr(_ResourceType type, ConstPStr name, OrNull<const uint8_t**> data, OrNull<int32_t*> size) const;
    MgErr GetString(int32_t id, PStr text) const;
    MgErr GetIndString(PStr text, int32_t id, int32_t number) const;
    [[nodiscard]] MgErr GetIndLString(LStrHandle* text, int32_t id, int32_t number, _ResourceType type) const;
    [[nodiscard]] MgErr GetPath(_ResourceType type, int32_t id, Path* path) const;

    // Returns a refnum for older interfaces. It belongs to the reader: never close it.
    virtual int32_t MapToObsoleteRsrcFile();

protected:
    ResChain* m_chain = nullptr;
    int32_t m_refnum = 0;

private:
    bool m_opened = false;
};
RFReader* NewRFReader(int32_t resFile);

class RFReadWrite : public RFReader {
public:
    RFReadWrite() = default;
    explicit RFReadWrite(int32_t resFile) : RFReader(RGetResFile(resFile)), m_file(RGetResFile(resFile)) {}
    ResFile* GetResFile() const;
    [[nodiscard]] MgErr AddFromPtr(const void* data, int32_t size, _ResourceType type, int32_t id, OrNull<ConstPStr> nameOrNone);
    [[nodiscard]] static MgErr Create(DiskPath path, bool replace, QuadChar creator, QuadChar type, int32_t permissions);
    int32_t MapToObsoleteRsrcFile() override;

private:
    ResFile* m_file = nullptr;
};
