// Files as sources and targets of binary readers and writers. A buffer remembers its first error. If that error
// isn't fetched, the debug stream reports it at the end.
#pragma once
#include "files/manager/ReplaceFile.h"
#include "platform/OutsideApi.h"
#include "text/streams/InputBuf.h"
#include "text/streams/OutputBuf.h"
#include <vector>

// Reads ahead. At the end, the stream's position is behind the last byte that was returned.
class FileInputBuf : public InputBuf {
public:
    explicit FileInputBuf(File file, bool owned = false);  // owned: closes the stream at the end
    ~FileInputBuf() override;
    FileInputBuf(const FileInputBuf&) = delete;
    FileInputBuf& operator=(const FileInputBuf&) = delete;
    const uint8_t* GetDataPointer(uint32_t n, MgErr& err, OrNull<uint32_t*> actual = nullptr, Bool32 peek = 0) override;
    uint32_t GetBytesRead() override { return m_taken + uint32_t(m_next - m_start); }
    uint32_t GetSize() override;

private:
    MgErr Fill(uint32_t n, bool shortIsFine);
    void Fail(MgErr err);

    File m_file;
    bool m_owned;
    MgErr m_error = kNoErr;
    std::vector<uint8_t> m_buffer;
    const uint8_t* m_start = nullptr;  // beginning of the data in the buffer
    uint32_t m_taken = 0;              // number of bytes returned before m_start
};
CPP_API InputBuf* NewFileInputBuf(File file);

class FileOutputBuf : public OutputBuf {
public:
    explicit FileOutputBuf(File file);
    explicit FileOutputBuf(DiskPath path);  // replaces a whole file: the old content remains until Close, and also if Close isn't called
    ~FileOutputBuf() override;
    FileOutputBuf(const FileOutputBuf&) = delete;
    FileOutputBuf& operator=(const FileOutputBuf&) = delete;
    uint8_t* GetDataPointer(uint32_t n, MgErr& err) override;
    uint32_t GetBytesWritten() override { return m_written + Pending(); }
    [[nodiscard]] MgErr Close();  // writes pending data; don't write afterwards

private:
    uint32_t Pending() const { return uint32_t(m_next - m_start); }
    void Flush();
    void Fail(MgErr err);

    std::optional<FileReplacement> m_whole;
    File m_file = nullptr;
    MgErr m_error = kNoErr;
    std::vector<uint8_t> m_buffer;
    uint8_t* m_start = nullptr;
    uint32_t m_written = 0;
};
