// Presents an open file as a byte stream. The cursor is the file's position.
#pragma once
#include "files/manager/FileManager.h"
#include "text/streams/ByteStream.h"
#include <vector>

class FileByteStream : public ByteStream {
public:
    [[nodiscard]] MgErr Attach(File file);  // the file still belongs to the caller, who closes it later

    int32_t GetPos() override;
    bool IsValid() override { return m_file; }
    MgErr Move(int32_t distance) override;
    MgErr PeekCh(uint8_t& c) const override;
    MgErr GetCh(uint8_t& c) override;
    MgErr ReadBytes(int32_t n, OrNull<int32_t*> actual, uint8_t* to) override;
    MgErr PutCh(uint8_t c) override { return WriteBytes(&c, 1); }
    MgErr WriteBytes(const uint8_t* from, int32_t n) override;
    MgErr FillBytes(uint8_t c, int32_t n) override;
    int32_t Printf(const char* format, ...) override;
    uint8_t* MakeCharBuf(int32_t n) override;
    void KillCharBuf() override;

private:
    void Pass(int32_t n) { m_remaining = n < m_remaining ? m_remaining - n : 0; }

    File m_file = nullptr;
    std::vector<uint8_t> m_characters;
};
