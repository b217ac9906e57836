// A loader of its own, as a program has that brings many small modules: the peer of loading units. dlopen would be none. It maps
// each module by itself, and takes the longer, the more there are.
#pragma once
#include "core/ByteOrder.h"
#include "exec/dataspace/DSHeader.h"
#include "platform/Processor.h"
#include <cstring>
#include <elf.h>
#include <fcntl.h>
#include <fstream>
#include <memory>
#include <string>
#include <sys/stat.h>
#include <unistd.h>
#include <unordered_map>
#include <vector>
#include <zlib.h>

// Loads the code of units as the compiler left it, in relocatable objects: each is read, unpacked, placed, linked and begun, and known by
// its path. Code lies behind code, and data elsewhere. Their files are packed as the blocks of units are: behind the size stands a zlib stream.
class ObjectLoader {
public:
    using Exports = std::unordered_map<std::string, uint32_t>;  // what they call, by its name

    explicit ObjectLoader(Exports exports) : m_exports(std::move(exports)), m_code(static_cast<uint8_t*>(CodeMemoryNew(kRoom))) {}
    ~ObjectLoader() { CodeMemoryDispose(m_code); }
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
        return !isNew || (m_code && Read(path.c_str()) && Place(&module->second) && FindSymbols() && Link() && Begin(&module->second));
    }
    void CloseAll()
    {
        m_modules.clear();
        m_used = 0;
    }

private:
    static constexpr uint32_t kRoom = 14 << 20, kMostSections = 32;
    struct Module {
        std::unique_ptr<uint8_t[]> data;
        DSHeader header{};
        uint8_t unitData[1024] = {};  // behind the header: the code prepares it
        CodeProc procs[kCodeProcs] = {};
    };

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

    bool Place(Module* module)
    {
        uint32_t size = 0;
        for (const Elf32_Shdr* section = Sections(); section < Sections() + Count(); section++)
            if ((section->sh_flags & (SHF_ALLOC | SHF_EXECINSTR)) == SHF_ALLOC)
                size = Aligned(size, section->sh_addralign) + section->sh_size;
        module->data = std::make_unique<uint8_t[]>(size);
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
            m_places[i] = (isCode ? m_code : module->data.get()) + place;
            place += section.sh_size;
            if (section.sh_type != SHT_NOBITS)
                std::copy_n(At<uint8_t>(section.sh_offset), section.sh_size, m_places[i]);
        }
        return true;
    }

    const Elf32_Shdr* Symbols() const
    {
        const Elf32_Shdr* section = Sections();
        while (section < Sections() + Count() && section->sh_type != SHT_SYMTAB)
            section++;
        return section;
    }

    // Their addresses, and that of the routine that fills the module's table.
    bool FindSymbols()
    {
        const Elf32_Shdr* const table = Symbols();
        const char* const names = At<char>(Sections()[table->sh_link].sh_offset);
        const Elf32_Sym* const symbols = At<Elf32_Sym>(table->sh_offset);
        m_symbols.resize(table->sh_size / sizeof(Elf32_Sym));
        m_fillTable = 0;
        for (size_t i = 1; i < m_symbols.size(); i++) {
            const char* const name = names + symbols[i].st_name;
            if (symbols[i].st_shndx == SHN_UNDEF) {
                const auto found = m_exports.find(name);
                if (found == m_exports.end())
                    return false;
                m_symbols[i] = found->second;
            } else if (symbols[i].st_shndx < Count()) {
                m_symbols[i] = uint32_t(reinterpret_cast<uintptr_t>(m_places[symbols[i].st_shndx])) + symbols[i].st_value;
                if (ELF32_ST_BIND(symbols[i].st_info) == STB_GLOBAL && std::strcmp(name, "InitCodePtrs") == 0)
                    m_fillTable = m_symbols[i];
            }
        }
        return m_fillTable;
    }

    bool Link() const
    {
        for (const Elf32_Shdr* section = Sections(); section < Sections() + Count(); section++) {
            if (section->sh_type != SHT_RELA || !m_places[section->sh_info])
                continue;
            const Elf32_Rela* const first = At<Elf32_Rela>(section->sh_offset);
            for (const Elf32_Rela* each = first; each < first + section->sh_size / sizeof(Elf32_Rela); each++)
                if (!Patch(m_places[section->sh_info] + each->r_offset, ELF32_R_TYPE(each->r_info), m_symbols[ELF32_R_SYM(each->r_info)] + uint32_t(each->r_addend)))
                    return false;
        }
        return true;
    }
    static bool Patch(uint8_t* at, uint32_t kind, uint32_t value)
    {
        constexpr uint32_t kDistance = 0x3FFFFFC;
        uint32_t* const word = reinterpret_cast<uint32_t*>(at);
        switch (kind) {
        case R_PPC_ADDR32: *word = value; return true;
        case R_PPC_ADDR16_LO: *reinterpret_cast<uint16_t*>(at) = uint16_t(value); return true;
        case R_PPC_ADDR16_HA: *reinterpret_cast<uint16_t*>(at) = uint16_t((value + 0x8000) >> 16); return true;
        case R_PPC_REL24: *word = (*word & ~kDistance) | ((value - uint32_t(reinterpret_cast<uintptr_t>(at))) & kDistance); return true;
        default: return false;
        }
    }

    bool Begin(Module* module) const
    {
        FlushCodeRange(m_code + m_begin, m_used - m_begin);
        module->header.procs = module->procs;
        reinterpret_cast<void (*)(DSHeader*)>(m_fillTable)(&module->header);
        return true;
    }

    const Exports m_exports;
    uint8_t* const m_code;
    uint32_t m_used = 0, m_begin = 0;  // of the code: in all, and where the module's begins
    std::vector<uint8_t> m_packed, m_file;
    uint8_t* m_places[kMostSections] = {};  // of the module's sections
    std::vector<uint32_t> m_symbols;
    uint32_t m_fillTable = 0;
    std::unordered_map<std::string, Module> m_modules;
};
