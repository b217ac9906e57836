// A loader of its own, as a program has that brings many small modules: the peer of loading units. dlopen would be none. It maps
// each module by itself, and takes the longer, the more there are.
#pragma once
#include "core/ByteOrder.h"
#include <elf.h>
#include <fcntl.h>
#include <fstream>
#include <memory>
#include <string>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>
#include <unordered_map>
#include <vector>
#include <zlib.h>

// Loads relocatable objects: each is read, unpacked, placed, linked and begun, and known by its path. Code lies behind code, and data
// elsewhere. Their files are packed as the blocks of units are: behind the size stands a zlib stream.
class ObjectLoader {
public:
    ObjectLoader() : m_code(static_cast<uint8_t*>(mmap(nullptr, kRoom, PROT_READ | PROT_WRITE | PROT_EXEC, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0))) {}
    ~ObjectLoader() { munmap(m_code, kRoom); }
    ObjectLoader(const ObjectLoader&) = delete;
    ObjectLoader& operator=(const ObjectLoader&) = delete;

    static void Pack(const std::string& object, const std::string& to)
    {
        std::ifstream file(object, std::ios::binary);
        const std::string plain(std::istreambuf_iterator<char>(file), {});
        uLongf size = compressBound(plain.size());
        std::vector<uint8_t> packed(4 + size);
        compress(packed.data() + 4, &size, reinterpret_cast<const Bytef*>(plain.data()), plain.size());
        WriteBE32(packed.data(), uint32_t(plain.size()));
        std::ofstream(to, std::ios::binary).write(reinterpret_cast<const char*>(packed.data()), 4 + size);
    }

    bool Load(const std::string& path)
    {
        const auto [module, isNew] = m_modules.try_emplace(path);
        return !isNew || (Read(path.c_str()) && Place(&module->second) && Link() && Begin());
    }
    void CloseAll()
    {
        m_modules.clear();
        m_used = 0;
    }

private:
    static constexpr uint32_t kRoom = 4 << 20, kMostSections = 32;
    using Data = std::unique_ptr<uint8_t[]>;

    template <class T> const T* At(uint32_t offset) const { return reinterpret_cast<const T*>(m_file.data() + offset); }
    const Elf32_Shdr* Sections() const { return At<Elf32_Shdr>(At<Elf32_Ehdr>(0)->e_shoff); }
    uint32_t Count() const { return At<Elf32_Ehdr>(0)->e_shnum; }

    bool Read(const char* path)
    {
        const int file = open(path, O_RDONLY);
        struct stat status;
        if (file < 0 || fstat(file, &status))
            return false;
        m_packed.resize(size_t(status.st_size));
        const bool isWhole = read(file, m_packed.data(), m_packed.size()) == ssize_t(m_packed.size());
        close(file);
        return isWhole && m_packed.size() > 4 && Unpack() && m_file.size() > sizeof(Elf32_Ehdr) && Count() <= kMostSections;
    }

    bool Unpack()
    {
        m_file.resize(ReadBE32(m_packed.data()));
        uLongf size = m_file.size();
        return uncompress(m_file.data(), &size, m_packed.data() + 4, m_packed.size() - 4) == Z_OK && size == m_file.size();
    }

    static uint32_t Aligned(uint32_t place, uint32_t to) { return to ? (place + to - 1) & -to : place; }

    bool Place(Data* data)
    {
        uint32_t size = 0;
        for (const Elf32_Shdr* section = Sections(); section < Sections() + Count(); section++)
            if ((section->sh_flags & (SHF_ALLOC | SHF_EXECINSTR)) == SHF_ALLOC)
                size = Aligned(size, section->sh_addralign) + section->sh_size;
        *data = std::make_unique<uint8_t[]>(size);
        m_begin = m_used = Aligned(m_used, 64);
        uint32_t next = 0;
        for (uint32_t i = 0; i < Count(); i++) {
            const Elf32_Shdr& section = Sections()[i];
            m_places[i] = nullptr;
            if (!(section.sh_flags & SHF_ALLOC))
                continue;
            const bool isCode = section.sh_flags & SHF_EXECINSTR;
            uint32_t& place = isCode ? m_used : next;
            place = Aligned(place, section.sh_addralign);
            if (isCode && section.sh_size > kRoom - place)
                return false;
            m_places[i] = (isCode ? m_code : data->get()) + place;
            place += section.sh_size;
            if (section.sh_type != SHT_NOBITS)
                std::copy_n(At<uint8_t>(section.sh_offset), section.sh_size, m_places[i]);
        }
        return true;
    }

    bool Link() const
    {
        for (const Elf32_Shdr* section = Sections(); section < Sections() + Count(); section++) {
            if (section->sh_type != SHT_RELA || !m_places[section->sh_info])
                continue;
            const Elf32_Sym* const symbols = At<Elf32_Sym>(Sections()[section->sh_link].sh_offset);
            const Elf32_Rela* const first = At<Elf32_Rela>(section->sh_offset);
            for (const Elf32_Rela* each = first; each < first + section->sh_size / sizeof(Elf32_Rela); each++) {
                const Elf32_Sym& symbol = symbols[ELF32_R_SYM(each->r_info)];
                if (symbol.st_shndx >= Count() || !m_places[symbol.st_shndx])
                    return false;
                const auto value = uint32_t(reinterpret_cast<uintptr_t>(m_places[symbol.st_shndx])) + symbol.st_value + uint32_t(each->r_addend);
                if (!Patch(m_places[section->sh_info] + each->r_offset, ELF32_R_TYPE(each->r_info), value))
                    return false;
            }
        }
        return true;
    }
    static bool Patch(uint8_t* at, uint32_t kind, uint32_t value)
    {
        switch (kind) {
        case R_PPC_ADDR32: *reinterpret_cast<uint32_t*>(at) = value; return true;
        case R_PPC_ADDR16_LO: *reinterpret_cast<uint16_t*>(at) = uint16_t(value); return true;
        case R_PPC_ADDR16_HA: *reinterpret_cast<uint16_t*>(at) = uint16_t((value + 0x8000) >> 16); return true;
        default: return false;
        }
    }

    bool Begin() const
    {
        __builtin___clear_cache(m_code + m_begin, m_code + m_used);
        for (uint32_t i = 0; i < Count(); i++)
            if (Sections()[i].sh_type == SHT_INIT_ARRAY)
                for (uint32_t n = 0; n < Sections()[i].sh_size / sizeof(void*); n++)
                    reinterpret_cast<void (**)()>(m_places[i])[n]();
        return true;
    }

    uint8_t* const m_code;
    uint32_t m_used = 0, m_begin = 0;  // of the code: in all, and where the module's begins
    std::vector<uint8_t> m_packed, m_file;
    uint8_t* m_places[kMostSections] = {};  // of the module's sections
    std::unordered_map<std::string, Data> m_modules;
};
