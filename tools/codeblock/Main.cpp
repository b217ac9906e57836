// codeblock OBJECT BLOCK [SOURCE]: turns the relocatable object of a C source into a code block. Calls and
// addresses of the engine's routines (RT_ROUTINE in exec/CompiledCode.h) become references to routines.
// Addresses inside the block are listed, so that the engine can adjust them. The tool itself resolves all
// other references. With SOURCE, it names that file if a function doesn't exist.
#include "codeblock/CodeBlock.h"
#include "gencode/PatchJQRTRefs.h"
#include <elf.h>
#include <algorithm>
#include <cstdio>

namespace {

// Turns an ELF object into a block of code that can be loaded at another address. Converter first
// lays the allocated sections out one after another, since each relocation needs the final places
// of both its ends, and then goes through the relocations. References to undefined symbols and
// addresses inside the block become entries of the reference list, while relative branches are
// patched in the code itself. Global symbols are recorded by name with their offsets in the block.
// Errors travel as exceptions to main, which prints them and returns 1.
[[noreturn]] void Fail(const std::string& what) { throw std::runtime_error(what); }

// Not derived from std::exception, so it passes handlers for that type and reaches the inner
// handler of main with the bare name.
struct MissingFunction {
    std::string name;
};

class Converter {
public:
    // m_object is declared before m_header and therefore filled first. m_header points into its
    // buffer, so the vector must not be resized afterwards.
    explicit Converter(std::vector<char> object) : m_object(std::move(object)), m_header(At<Elf32_Ehdr>(0))
    {
        if (std::memcmp(m_header->e_ident, ELFMAG, SELFMAG) || m_header->e_type != ET_REL || m_header->e_machine != EM_PPC)
            Fail("not a relocatable object of this processor");
    }

    CodeBlock Convert();

private:
    template <class T> const T* At(uint32_t offset, uint32_t count = 1) const
    {
        // The offset is checked first because the subtraction is unsigned. Dividing the rest,
        // instead of multiplying the count, cannot overflow: 100 bytes left hold 6 symbols of 16
        // bytes.
        if (offset > m_object.size() || (m_object.size() - offset) / sizeof(T) < count)
            Fail("the object is cut short");
        return reinterpret_cast<const T*>(m_object.data() + offset);
    }
    const Elf32_Shdr& Section(uint32_t i) const { return At<Elf32_Shdr>(m_header->e_shoff, m_header->e_shnum)[i]; }
    const Elf32_Sym& Symbol(const Elf32_Shdr& table, uint32_t i) const { return At<Elf32_Sym>(table.sh_offset)[i]; }
    // The sh_link of a symbol table is the number of the string table that st_name is an offset
    // into.
    std::string Name(const Elf32_Shdr& table, const Elf32_Sym& symbol) const
    {
        return At<char>(Section(table.sh_link).sh_offset + symbol.st_name);
    }

    void PlaceSections();
    void Relocate(const Elf32_Shdr& relocations);
    void RelocateToRoutine(const Elf32_Rela& relocation, uint32_t offset, const std::string& name);
    void RelocateInside(const Elf32_Rela& relocation, uint32_t offset, uint32_t target);
    void RelateWord(uint32_t offset, uint32_t target);
    void AddItem(CodeRelocation type, uint32_t offset, uint32_t target);

    std::vector<char> m_object;
    const Elf32_Ehdr* m_header;
    std::map<uint32_t, uint32_t> m_places;  // offset of each section in the block, by section number
    std::vector<int32_t> m_items;           // the address list
    CodeBlock m_block;
};

// Room for the record that a unit file puts in front of its code. No reference may name offset 0, either.
constexpr uint32_t kFirstPlace = 32;

// Sections keep their order, starting behind kFirstPlace. One that is empty or not allocated gets
// no entry in m_places, which is how the later steps know that it is not in the block.
void Converter::PlaceSections()
{
    m_block.code.resize(kFirstPlace);
    for (uint32_t i = 1; i < m_header->e_shnum; i++) {
        const Elf32_Shdr& section = Section(i);
        if (!(section.sh_flags & SHF_ALLOC) || section.sh_size == 0)
            continue;
        uint32_t align = section.sh_addralign ? section.sh_addralign : 1;
        // Rounds up to the alignment: with 50 bytes so far and an alignment of 16, the section
        // goes to 64.
        uint32_t place = (uint32_t(m_block.code.size()) + align - 1) / align * align;
        m_places[i] = place;
        m_block.code.resize(place + section.sh_size);
        // A NOBITS section has no bytes in the object, so it keeps the zeros that resize has put
        // there.
        if (section.sh_type != SHT_NOBITS)
            std::memcpy(&m_block.code[place], At<char>(section.sh_offset, section.sh_size), section.sh_size);
    }
    // Fills the last word, for example from 61 bytes to 64, because the code record puts the list
    // of 32-bit references directly behind the code.
    m_block.code.resize((m_block.code.size() + 3) / 4 * 4);
}

// Moves the finished block out of the converter, so it can be called once per object.
CodeBlock Converter::Convert()
{
    PlaceSections();
    for (uint32_t i = 1; i < m_header->e_shnum; i++) {
        const Elf32_Shdr& section = Section(i);
        // sh_info is the section that the relocations apply to. Those of sections outside the
        // block, such as debug information, are skipped.
        if (section.sh_type == SHT_RELA && m_places.count(section.sh_info))
            Relocate(section);
        for (uint32_t s = 0; section.sh_type == SHT_SYMTAB && s < section.sh_size / sizeof(Elf32_Sym); s++) {
            const Elf32_Sym& symbol = Symbol(section, s);
            // An undefined symbol has section number 0, which is never in m_places. In a
            // relocatable object st_value counts from the start of the section, so the section's
            // place is added.
            if (ELF32_ST_BIND(symbol.st_info) == STB_GLOBAL && m_places.count(symbol.st_shndx))
                m_block.symbols[Name(section, symbol)] = m_places[symbol.st_shndx] + symbol.st_value;
        }
    }
    // The address list has to be the last entry: PairHalves takes everything from here to the
    // closing zero as its items. An item is two words, so 6 words are announced as 3 items.
    if (!m_items.empty()) {
        m_block.refs.insert(m_block.refs.end(), {1, kAddressListRecord, 0, int32_t(m_items.size() / 2)});
        m_block.refs.insert(m_block.refs.end(), m_items.begin(), m_items.end());
    }
    m_block.refs.push_back(0);
    return std::move(m_block);
}

void Converter::Relocate(const Elf32_Shdr& relocations)
{
    const Elf32_Shdr& table = Section(relocations.sh_link);
    uint32_t count = relocations.sh_size / sizeof(Elf32_Rela);
    const Elf32_Rela* relocation = At<Elf32_Rela>(relocations.sh_offset, count);
    for (; count > 0; count--, relocation++) {
        const Elf32_Sym& symbol = Symbol(table, ELF32_R_SYM(relocation->r_info));
        // r_offset counts from the start of the patched section: 8 in a section placed at 64 is
        // offset 72 of the block.
        uint32_t offset = m_places[relocations.sh_info] + relocation->r_offset;
        if (symbol.st_shndx == SHN_UNDEF)
            RelocateToRoutine(*relocation, offset, Name(table, symbol));
        else if (m_places.count(symbol.st_shndx))
            RelocateInside(*relocation, offset, m_places[symbol.st_shndx] + symbol.st_value + relocation->r_addend);
        else
            Fail("a reference to something that is not in the block");
    }
}

struct CFunction {
    const char* name;
    int16_t number;
};
// The functions of the C library that the engine offers. They are routines of one category. The compiler also
// inserts calls of some of them.
constexpr int16_t kCategoryOfC = 48;
constexpr CFunction kCFunctions[] = {
    {"memcpy", 0}, {"memmove", 1}, {"memset", 2}, {"sqrt", 3}, {"log", 6}, {"log10", 9}, {"pow", 12}, {"fmod", 15}, {"atan2", 16},
    {"sin", 17}, {"cos", 20}, {"__floatdidf", 23}, {"__floatundidf", 24}, {"floor", 33},
    {"ceil", 36}, {"rint", 39}, {"exp", 67}, {"__floatdisf", 83}, {"__floatundisf", 84},
};

RTIdx RoutineCalled(const std::string& name)
{
    short category, number;
    // The name itself carries both numbers: "rt_48_2" gives category 48, number 2, the same
    // routine as memset.
    if (std::sscanf(name.c_str(), "rt_%hd_%hd", &category, &number) == 2)
        return MakeRTIdx(category, number);
    const CFunction* const function = std::ranges::find(kCFunctions, name, &CFunction::name);
    if (function == std::end(kCFunctions))
        throw MissingFunction{name};
    return MakeRTIdx(kCategoryOfC, function->number);
}

void Converter::RelocateToRoutine(const Elf32_Rela& relocation, uint32_t offset, const std::string& name)
{
    const RTIdx routine = RoutineCalled(name);
    uint32_t type = ELF32_R_TYPE(relocation.r_info);
    // The accepted types are branches and address halves, which sit in instructions. A whole
    // address in a data word has another type and is refused.
    if (type != R_PPC_REL24 && type != R_PPC_PLTREL24 && type != R_PPC_ADDR16_HA && type != R_PPC_ADDR16_LO)
        Fail("the address of " + name + " is stored in a static variable. Only functions can use the engine's routines");
    // The relocation of a half points at the half itself, two bytes into the instruction. Rounding
    // down gives the instruction: 0x42 becomes 0x40.
    m_block.refs.insert(m_block.refs.end(), {int32_t(offset & ~3u), routine});
}

void Converter::RelocateInside(const Elf32_Rela& relocation, uint32_t offset, uint32_t target)
{
    switch (ELF32_R_TYPE(relocation.r_info)) {
    case R_PPC_ADDR32: return AddItem(kRelocWord, offset, target);
    case R_PPC_ADDR16_HA: return AddItem(kRelocHighAdjusted, offset, target);
    case R_PPC_ADDR16_LO: return AddItem(kRelocLow, offset, target);
    case R_PPC_ADDR14: return AddItem(kRelocBranch14, offset, target);
    case R_PPC_REL32: return RelateWord(offset, target);
    // A relative branch inside the block stays right wherever the block is loaded, so it needs no
    // entry and is completed below.
    case R_PPC_REL24: break;
    default: Fail("relocation " + std::to_string(ELF32_R_TYPE(relocation.r_info)) + " is not known to the engine");
    }
    uint32_t& word = *reinterpret_cast<uint32_t*>(&m_block.code[offset]);
    // Keeps the opcode and the two lowest bits, which tell an absolute branch and a call. From
    // 0x100 to 0x180 the distance is 0x80, so 0x48000001 becomes 0x48000081.
    word = (word & 0xFC000003) | ((target - offset) & 0x03FFFFFC);
}

// Stores the distance to the target. When the code is loaded, the engine writes the address into the word
// before it.
void Converter::RelateWord(uint32_t offset, uint32_t target)
{
    *reinterpret_cast<uint32_t*>(&m_block.code[offset]) = target - offset;
    m_block.refs.insert(m_block.refs.end(), {int32_t(offset - 4), kSelfRelativeRecord});
}

// The code bytes stay untouched here. The item carries the target as an offset in the block.
void Converter::AddItem(CodeRelocation type, uint32_t offset, uint32_t target)
{
    // The type takes the top four bits and the offset the other 28, which is how PairHalves takes
    // them apart again.
    m_items.push_back(int32_t(type << 28 | (offset & ~3u)));
    m_items.push_back(int32_t(target));
}

}  // namespace

int main(int argc, char** argv)
try {
    if (argc != 3 && argc != 4)
        Fail("usage: codeblock OBJECT BLOCK [SOURCE]");
    // If the file can't be opened, the object is empty and the first check in At reports it as cut
    // short.
    std::ifstream in(argv[1], std::ios::binary);
    try {
        Converter({std::istreambuf_iterator<char>(in), {}}).Convert().Save(argv[2]);
    } catch (const MissingFunction& missing) {
        // An exception thrown in this handler still reaches the outer handler, so without SOURCE
        // this is reported like other errors.
        if (argc < 4)
            Fail("neither the code nor the engine has a function " + missing.name);
        std::fprintf(stderr, "%s: there is no function %s, which this code or the unit's description needs\n", argv[3], missing.name.c_str());
        return 1;
    }
} catch (const std::exception& error) {
    // Names the source if it was given, otherwise the object, and nothing if there are no
    // arguments.
    std::fprintf(stderr, "codeblock: %s: %s\n", argc > 1 ? argv[argc == 4 ? 3 : 1] : "", error.what());
    return 1;
}
