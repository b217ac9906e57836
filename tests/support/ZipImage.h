// Makes a zip in memory. Its entries are usually uncompressed: ZipImage().Add("a/b.txt", "text").Bytes()
#pragma once
#include <cstdint>
#include <string>
#include <zlib.h>

class ZipImage {
public:
    ZipImage& Add(const std::string& name, const std::string& data, const std::string& comment = "", uint32_t attributes = 0)
    {
        const uint32_t sum = crc32(0, reinterpret_cast<const Bytef*>(data.data()), data.size());
        return AddPacked(name, data, 0, data.size(), sum, comment, attributes);
    }
    // Adds data that are compressed already by that method. `size` and `sum` describe the uncompressed data.
    ZipImage& AddPacked(const std::string& name, const std::string& data, uint32_t method, uint32_t size, uint32_t sum = 0, const std::string& comment = "",
                        uint32_t attributes = 0)
    {
        const std::string common = Half(0) + Half(method) + Word(kDate) + Word(sum) + Word(data.size()) + Word(size) + Half(name.size()) + Half(0);
        m_directory += "PK\1\2" + Half(20) + Half(20) + common + Half(comment.size()) + Half(0) + Half(0) + Word(attributes) + Word(m_files.size()) +
                       name + comment;
        m_files += "PK\3\4" + Half(20) + common + name + data;
        m_count++;
        return *this;
    }
    std::string Bytes() const
    {
        return m_files + m_directory + "PK\5\6" + Half(0) + Half(0) + Half(m_count) + Half(m_count) + Word(m_directory.size()) + Word(m_files.size()) + Half(0);
    }
    // Returns the zip in the scrambled form that resource files have.
    std::string Scrambled() const
    {
        std::string bytes = Bytes();
        uint32_t running = 0x4A515A50;
        for (char& byte : bytes) {
            const uint8_t plain = uint8_t(byte);
            byte = char(plain ^ running);
            running = (running << 1 | running >> 31) ^ plain;
        }
        return bytes;
    }

    static constexpr uint32_t kDate = 0x51234567;

private:
    static std::string Half(uint32_t value) { return {char(value), char(value >> 8)}; }
    static std::string Word(uint32_t value) { return Half(value) + Half(value >> 16); }

    std::string m_files, m_directory;
    uint32_t m_count = 0;
};
