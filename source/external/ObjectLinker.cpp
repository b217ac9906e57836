/*
 * Links a relocatable 32-bit PowerPC object in memory and returns the header found in it, ready to
 * run. The steps of Link depend on each other: all sizes are added up before the one block for
 * code and the one for data are allocated, and all addresses must be known before references can
 * be fixed. Damaged input ends the work at once through Require. Unresolved symbols and bad fixups
 * only set m_hasFailed, so that one run traces them all. PrepElfResource turns exceptions into
 * error codes.
 */
#include "external/ObjectLinker.h"
#include "core/ByteOrder.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/CodeMemory.h"
#include "core/memory/MemoryManager.h"
#include "external/ExtCodeRules.h"
#include "platform/Modules.h"
#include "platform/Processor.h"
#include <algorithm>
#include <cstring>
#include <elf.h>
#include <map>
#include <utility>
#include <vector>

// The message is inserted without brackets, so that it can be a chain of << operators.
#define TRACE_LINK(message) DBG_REPORT(kDPrintf, "PrepElfResource" << message)

// The index is the number of the relocation type, so the order must stay as it is and no entry may
// be left out: R_PPC_REL24 is 10. The names serve only for messages.
static const char* const gELFPPCFixupNames[] = {
    "R_PPC_NONE", "R_PPC_ADDR32", "R_PPC_ADDR24", "R_PPC_ADDR16", "R_PPC_ADDR16_LO", "R_PPC_ADDR16_HI",
    "R_PPC_ADDR16_HA", "R_PPC_ADDR14", "R_PPC_ADDR14_BRTAKEN", "R_PPC_ADDR14_BRNTAKEN", "R_PPC_REL24", "R_PPC_REL14",
    "R_PPC_REL14_BRTAKEN", "R_PPC_REL14_BRNTAKEN", "R_PPC_GOT16", "R_PPC_GOT16_LO", "R_PPC_GOT16_HI", "R_PPC_GOT16_HA",
    "R_PPC_PLTREL24", "R_PPC_COPY", "R_PPC_GLOB_DAT", "R_PPC_JMP_SLOT", "R_PPC_RELATIVE", "R_PPC_LOCAL24PC",
    "R_PPC_UADDR32", "R_PPC_UADDR16", "R_PPC_REL32", "R_PPC_PLT32", "R_PPC_PLTREL32", "R_PPC_PLT16_LO",
    "R_PPC_PLT16_HI", "R_PPC_PLT16_HA", "R_PPC_SDAREL16", "R_PPC_SECTOFF", "R_PPC_SECTOFF_LO", "R_PPC_SECTOFF_HI",
    "R_PPC_SECTOFF_HA",
};

namespace {

// Leaves Link by an exception. The Area members of the linker then free whatever has been
// allocated.
void Require(bool isSo, OrNull<const char*> problem)
{
    if (!isSo)
        throw JQExcept(kCodeLinkErr, problem, _fileName_, __LINE__);
}

// Memory for one kind of section. The sizes of all sections are added up before it is allocated.
class Area {
public:
    // Code must be within the reach of branches, where there is little room, so data is stored elsewhere.
    enum Kind : bool { kData, kCode };
    explicit Area(Kind kind) : m_kind(kind) {}
    // The destructor frees the block, so a copy would free it twice.
    Area(const Area&) = delete;
    Area& operator=(const Area&) = delete;
    ~Area() { m_kind == kCode ? CodeMemoryDispose(m_block) : void(DSDisposePtr(m_block)); }

    // Adds a part and returns its offset.
    uint32_t Add(uint32_t size, uint32_t alignment)
    {
        // ELF allows 0 for "no alignment", which the mask below can't handle.
        alignment = std::max(alignment, 1u);
        Require((alignment & (alignment - 1)) == 0, "an alignment is no power of 2");
        m_alignment = std::max(m_alignment, alignment);
        // Rounds up to the next multiple: size 10 with alignment 8 gives offset 16. The sum has 64
        // bits, so a huge size from a damaged object can't wrap past the limit below.
        uint64_t offset = (m_size + alignment - 1) & ~uint64_t(alignment - 1);
        m_size = offset + size;
        constexpr uint32_t kMost = 128 << 20;  // hardly any controller has more memory, so a larger object is damaged
        // The alignment is counted too, because Allocate adds it to the size and calculates in 32
        // bits.
        Require(m_size + m_alignment <= kMost, "it is too large");
        return uint32_t(offset);
    }
    void Allocate(const char* name)
    {
        const uint32_t size = uint32_t(m_size) + m_alignment + sizeof(EXT_CODE_HEADER);  // a header at the end may be shorter than the record
        m_block = m_kind == kCode ? NewCodeMemory(size) : DSNewPClr(size);
        if (!m_block)
            throw std::bad_alloc();
        // Rounds the start up within the spare bytes: a block at 0x1004 with alignment 16 gets the
        // base 0x1010. The block itself must be kept for freeing.
        m_base = (reinterpret_cast<uintptr_t>(m_block) + m_alignment - 1) & -m_alignment;
        TRACE_LINK(": " << name << "Base = 0x" << DbgFmtHex(m_base, "%08x") << ", size = " << DbgFmtHex(uint32_t(m_size))
                        << " (" << uint32_t(m_size) << ")");
    }
    uint32_t Address(uint32_t offset) const { return m_base + offset; }
    // An address below the base wraps to a huge number, so one comparison checks both ends.
    bool Holds(uint32_t address) const { return address - m_base < m_size; }
    // Starts at the block, not the base, so the gap of up to m_alignment - 1 bytes before the base
    // is added to the length.
    void Flush() const { FlushCodeRange(m_block, uint32_t(m_size) + m_alignment); }
    // Hands the block to the caller; the destructor then no longer frees it.
    void* Detach() { return std::exchange(m_block, nullptr); }

private:
    const Kind m_kind;
    uint64_t m_size = 0;
    uint32_t m_alignment = 1;
    uint32_t m_base = 0;
    void* m_block = nullptr;
};

class ObjectLinker {
public:
    ObjectLinker(const void* object, uint32_t size) : m_object(static_cast<const uint8_t*>(object)), m_size(size) {}
    EXT_CODE_HEADER* Link();

private:
    struct Section : Elf32_Shdr {
        uint32_t address = 0;  // 0 if it isn't loaded
    };
    // A common symbol belongs to no section. Place reserves room for it in the data area and notes
    // the address here.
    struct Symbol : Elf32_Sym {
        uint32_t commonAddress = 0;
    };

    // Reads a value from the object, even if it isn't aligned.
    template <class T> T Read(uint64_t offset) const
    {
        // The offset has 64 bits, so that the sum can't wrap for values near 4 GB.
        Require(offset + sizeof(T) <= m_size, "it is cut short");
        T value;
        memcpy(&value, m_object + offset, sizeof value);
        return value;
    }
    // Record is the form stored in the object. Element is derived from it, and its additional
    // fields keep their initial values.
    template <class Record, class Element> std::vector<Element> ReadTable(uint64_t offset, uint64_t count) const
    {
        // Checked before the vector is made, so that a false count can't demand a huge amount of
        // memory.
        Require(offset + count * sizeof(Record) <= m_size, "a table is cut short");
        std::vector<Element> table(count);
        for (uint64_t i = 0; i < count; i++)
            static_cast<Record&>(table[i]) = Read<Record>(offset + i * sizeof(Record));
        return table;
    }
    const Section& SectionAt(uint32_t index) const
    {
        Require(index < m_sections.size(), "a section is missing");
        return m_sections[index];
    }

    void ReadSections();
    void ReadSymbols();
    const char* NameOf(const Symbol& symbol) const;
    void Place();
    void Copy();
    void Relocate(const Section& relocations);
    void Relocate(const Section& target, const Elf32_Rela& relocation);
    bool FindAddress(const Symbol& symbol, uint32_t* address);
    bool Fix(uint32_t type, uint32_t location, uint32_t value, const Symbol& symbol);
    bool FixBranch(uint32_t location, uint32_t target, bool mayUseStub);
    uint32_t StubFor(uint32_t target);
    uint32_t AddressOf(const char* name);  // returns 0 if the object has no such symbol
    EXT_CODE_HEADER* FindHeader();

    const uint8_t* m_object;
    uint32_t m_size;
    std::vector<Section> m_sections;
    std::vector<Symbol> m_symbols;
    Section m_names{};
    Area m_text{Area::kCode}, m_data{Area::kData};
    // Place sets both: the address of the next free stub and the number of stubs that still fit.
    uint32_t m_nextStub = 0, m_stubsLeft = 0;
    std::map<uint32_t, uint32_t> m_stubs;  // by target address
    bool m_hasFailed = false;
};

// Size of a jump to any address: lis, ori, mtctr, bctr.
constexpr uint32_t kStubSize = 16;

void ObjectLinker::ReadSections()
{
    auto header = Read<Elf32_Ehdr>(0);
    static constexpr uint8_t kIdentity[] = {0x7F, 'E', 'L', 'F', ELFCLASS32, ELFDATA2MSB, EV_CURRENT};
    // The first seven identity bytes must match: a 32-bit big-endian ELF file of the current
    // version. A section table at offset 0 means that there is none.
    Require(!memcmp(header.e_ident, kIdentity, sizeof kIdentity) && header.e_type == ET_REL && header.e_machine == EM_PPC &&
                header.e_version == EV_CURRENT && header.e_shoff,
            "it is no relocatable object for this processor");
    TRACE_LINK(": e_flags = " << DbgFmtHex(header.e_flags));
    // ReadTable steps by the size of the structure, so entries of another size would be misread.
    Require((header.e_flags == 0 || header.e_flags == 0x8000) && header.e_shentsize == sizeof(Elf32_Shdr),
            "its header is unknown");
    TRACE_LINK(": header is OK");
    m_sections = ReadTable<Elf32_Shdr, Section>(header.e_shoff, header.e_shnum);
    TRACE_LINK(": " << uint32_t(m_sections.size()) << " sections");
}

void ObjectLinker::ReadSymbols()
{
    // The first symbol table serves for all relocations.
    auto table = std::ranges::find(m_sections, uint32_t(SHT_SYMTAB), &Section::sh_type);
    Require(table != m_sections.end() && table->sh_entsize == sizeof(Elf32_Sym), "it has no symbols");
    m_symbols = ReadTable<Elf32_Sym, Symbol>(table->sh_offset, table->sh_size / sizeof(Elf32_Sym));
    // For a symbol table, sh_link is the index of the section with its names.
    m_names = SectionAt(table->sh_link);
    // Each name ends with a zero byte, so the table of names must end with one.
    Require(m_names.sh_size && Read<uint8_t>(uint64_t(m_names.sh_offset) + m_names.sh_size - 1) == 0, "its names are cut short");
}

const char* ObjectLinker::NameOf(const Symbol& symbol) const
{
    // The table ends with a zero byte, as ReadSymbols has checked, so a name that starts inside it
    // also ends inside it.
    Require(symbol.st_name < m_names.sh_size, "a name is missing");
    return reinterpret_cast<const char*>(m_object) + m_names.sh_offset + symbol.st_name;
}

void ObjectLinker::Place()
{
    // Only sections that are writable and not executable go to the data area. Constants therefore
    // stay with the code.
    auto areaOf = [this](const Section& section) -> Area& {
        return (section.sh_flags & (SHF_WRITE | SHF_EXECINSTR)) == SHF_WRITE ? m_data : m_text;
    };
    // First pass: the address fields hold offsets within the area until the blocks exist. The
    // second pass below must select the same sections and symbols.
    for (Section& section : m_sections)
        if (section.sh_flags & SHF_ALLOC)
            section.address = areaOf(section).Add(section.sh_size, section.sh_addralign);
    // ELF reserves symbol 0 for "no symbol".
    for (size_t i = 1; i < m_symbols.size(); i++) {
        Symbol& symbol = m_symbols[i];
        // For a common symbol st_value holds the alignment, not an address.
        if (symbol.st_shndx == SHN_COMMON)
            symbol.commonAddress = m_data.Add(symbol.st_size, symbol.st_value);
        // Any undefined symbol may turn out to be too far for a branch. Distances are unknown
        // before the allocation, so one stub is reserved for each: 3 such symbols take 48 bytes.
        m_stubsLeft += symbol.st_shndx == SHN_UNDEF;
    }
    m_nextStub = m_text.Add(m_stubsLeft * kStubSize, 4);

    m_data.Allocate("data");
    m_text.Allocate("text");
    // From an offset to an address, like the sections below.
    m_nextStub = m_text.Address(m_nextStub);
    for (Section& section : m_sections)
        if (section.sh_flags & SHF_ALLOC)
            section.address = areaOf(section).Address(section.address);
    for (Symbol& symbol : m_symbols)
        if (symbol.st_shndx == SHN_COMMON)
            symbol.commonAddress = m_data.Address(symbol.commonAddress);
}

void ObjectLinker::Copy()
{
    for (const Section& section : m_sections) {
        // A SHT_NOBITS section takes up memory but has no bytes in the object.
        if (!section.address || section.sh_type == SHT_NOBITS || !section.sh_size)
            continue;
        Require(uint64_t(section.sh_offset) + section.sh_size <= m_size, "a section is cut short");
        // Must come before the relocations, which change the copy in place and leave the object as
        // it is.
        memcpy(reinterpret_cast<void*>(section.address), m_object + section.sh_offset, section.sh_size);
    }
}

void ObjectLinker::Relocate(const Section& relocations)
{
    // For relocations, sh_info is the index of the section to be changed, and sh_link that of the
    // symbol table.
    const Section& target = SectionAt(relocations.sh_info);
    if (!target.address)
        return;  // debugging information
    Require(relocations.sh_entsize == sizeof(Elf32_Rela) && SectionAt(relocations.sh_link).sh_type == SHT_SYMTAB,
            "its relocations are unknown");
    for (auto& relocation : ReadTable<Elf32_Rela, Elf32_Rela>(relocations.sh_offset, relocations.sh_size / sizeof(Elf32_Rela)))
        Relocate(target, relocation);
}

void ObjectLinker::Relocate(const Section& target, const Elf32_Rela& relocation)
{
    // The 16-bit types change 2 bytes and the others count as 4. In a section of 16 bytes, offset
    // 14 is thus allowed for R_PPC_ADDR16_LO but not for R_PPC_ADDR32.
    uint32_t type = ELF32_R_TYPE(relocation.r_info), size = type >= R_PPC_ADDR16 && type <= R_PPC_ADDR16_HA ? 2 : 4;
    Require(uint64_t(relocation.r_offset) + size <= target.sh_size, "a relocation lies outside its section");
    Require(ELF32_R_SYM(relocation.r_info) < m_symbols.size(), "a symbol is missing");
    const Symbol& symbol = m_symbols[ELF32_R_SYM(relocation.r_info)];
    uint32_t location = target.address + relocation.r_offset, address = 0;
    // The addend may be negative; the unsigned sum wraps to the right value: 0x2000 with -4 gives
    // 0x1FFC. If FindAddress fails, it has already recorded the failure, so nothing is added here.
    if (FindAddress(symbol, &address) && !Fix(type, location, address + uint32_t(relocation.r_addend), symbol)) {
        TRACE_LINK(": fixup failed: type " << type << ", location 0x" << DbgFmtHex(location, "%08x") << ", symbol "
                                           << NameOf(symbol));
        m_hasFailed = true;
    }
}

// Returns false if the symbol has no address; the code that refers to it is then left unchanged.
bool ObjectLinker::FindAddress(const Symbol& symbol, uint32_t* address)
{
    // The relocation's value is then the addend alone. *address isn't written, so callers must set
    // it to 0 first.
    if (&symbol == &m_symbols[0])
        return true;
    if (symbol.st_shndx == SHN_ABS || symbol.st_shndx == SHN_COMMON) {
        *address = symbol.st_shndx == SHN_ABS ? symbol.st_value : symbol.commonAddress;
        return true;
    }
    if (symbol.st_shndx != SHN_UNDEF) {
        const Section& section = SectionAt(symbol.st_shndx);
        // A symbol exactly at the end is allowed, since labels may mark the end of a section.
        Require(section.address && symbol.st_value <= section.sh_size, "a symbol lies outside its section");
        *address = section.address + symbol.st_value;
        return true;
    }
    char* found;
    // Names that the object doesn't define are looked up in the system's symbol table; 0 means
    // found.
    if (symFindByName(sysSymTbl, NameOf(symbol), &found, nullptr)) {
        TRACE_LINK(": undefined symbol " << NameOf(symbol) << (gAllowUndefinedSymbols ? " (ignored)" : ""));
        // The failure is only noted, so that the trace also shows the undefined symbols that
        // follow.
        m_hasFailed |= !gAllowUndefinedSymbols;
        return false;
    }
    *address = uint32_t(found);
    TRACE_LINK(": found system symbol \"" << NameOf(symbol) << "\" at " << DbgFmtHex(*address));
    return true;
}

bool ObjectLinker::Fix(uint32_t type, uint32_t location, uint32_t value, const Symbol& symbol)
{
    auto place = reinterpret_cast<void*>(location);
    switch (type) {
    case R_PPC_ADDR32:
    case R_PPC_UADDR32:
        return WriteBE32(place, value), true;
    case R_PPC_ADDR16_LO:
        return WriteBE16(place, int32_t(value)), true;
    case R_PPC_ADDR16_HI:
        return WriteBE16(place, int32_t(value >> 16)), true;
    case R_PPC_ADDR16_HA:  // upper half, rounded because the lower half is added as a signed number
        // For 0x12349000 this is 0x1235: the lower half 0x9000 counts as -0x7000, and 0x12350000 -
        // 0x7000 gives the value again.
        return WriteBE16(place, int32_t((value + 0x8000) >> 16)), true;
    case R_PPC_REL32:
        return WriteBE32(place, value - location), true;
    case R_PPC_REL24:
    case R_PPC_LOCAL24PC:
        // Only undefined symbols may use stubs, because Place has reserved room for no others.
        return FixBranch(location, value, symbol.st_shndx == SHN_UNDEF);
    }
    // The type comes from the object and can be as high as 255, so it is checked against the
    // table's size.
    TRACE_LINK(": Unhandled fixup type " << type << " \""
                                         << (type < std::size(gELFPPCFixupNames) ? gELFPPCFixupNames[type] : "invalid type")
                                         << "\", loc 0x" << DbgFmtHex(location, "%08x") << ", value " << DbgFmtHex(value));
    return false;
}

// The instruction holds 24 bits of a signed distance in words, which gives 26 bits in bytes.
bool Reaches(int32_t distance) { return distance >= -0x2000000 && distance < 0x2000000; }

bool ObjectLinker::FixBranch(uint32_t location, uint32_t target, bool mayUseStub)
{
    // From 0x01000000 to 0x05000000 the distance is 0x4000000, twice the limit, so the branch goes
    // to a stub instead.
    if (mayUseStub && !Reaches(int32_t(target - location)))
        target = StubFor(target);
    int32_t distance = int32_t(target - location);
    // Tested again after the change of target, because the stub must be within reach too, and a
    // target inside the object has had no test yet.
    if (distance & 3 || !Reaches(distance)) {
        TRACE_LINK(": BadLow24: " << (distance & 3 ? "lower 2 bits not 0" : "upper 7 bits not all same"));
        return false;
    }
    auto place = reinterpret_cast<void*>(location);
    // Keeps the operation and the link bit: 0x48000001 with distance 0x100 becomes 0x48000101. The
    // distance field in the object must be zero, since the bits are only added.
    WriteBE32(place, ReadBE32(place) | uint32_t(distance & 0x03FFFFFC));
    return true;
}

// Returns a stub that jumps to the target. A branch reaches only 32 MB, and other modules can be farther
// away.
uint32_t ObjectLinker::StubFor(uint32_t target)
{
    // Branches to the same target share one stub. The map stores its start before the loop below
    // moves m_nextStub on.
    auto [known, isNew] = m_stubs.try_emplace(target, m_nextStub);
    if (!isNew)
        return known->second;
    Require(m_stubsLeft-- > 0, "too many far branches");
    // For 0x12345678 the first two are 0x3D801234 and 0x618C5678, which load register 12. The ori
    // instruction takes its half as unsigned, so the upper half isn't rounded here, unlike in
    // R_PPC_ADDR16_HA.
    const uint32_t code[] = {0x3D800000 | target >> 16, 0x618C0000 | (target & 0xFFFF), 0x7D8903A6, 0x4E800420};
    for (uint32_t instruction : code) {
        WriteBE32(reinterpret_cast<void*>(m_nextStub), instruction);
        m_nextStub += 4;
    }
    return known->second;
}

uint32_t ObjectLinker::AddressOf(const char* name)
{
    uint32_t address = 0;
    // Undefined symbols are skipped before FindAddress, so that a symbol of the same name in the
    // system can't stand in for one that the object lacks.
    for (const Symbol& symbol : m_symbols)
        if (symbol.st_shndx != SHN_UNDEF && !strcmp(NameOf(symbol), name) && FindAddress(symbol, &address))
            break;
    return address;
}

EXT_CODE_HEADER* ObjectLinker::FindHeader()
{
    uint32_t address = AddressOf("JQSBHead");
    // A missing symbol gives address 0, which lies in neither area. The header may be read only
    // after this check.
    Require((m_data.Holds(address) || m_text.Holds(address)) && address % alignof(EXT_CODE_HEADER) == 0, "it has no JQSBHead");
    auto header = reinterpret_cast<EXT_CODE_HEADER*>(address);
    // The version in the header decides which symbol is the entry, so the header must already have
    // been copied.
    const uint32_t entry = AddressOf(EntrySymbol(header->version));
    TRACE_LINK(": JQSBHead " << DbgFmtHex(address) << ", " << EntrySymbol(header->version) << " " << DbgFmtHex(entry));
    header->entry = reinterpret_cast<void*>(entry);
    Require(header->entry, "missing JQSBMain or dispatch table");
    return header;
}

EXT_CODE_HEADER* ObjectLinker::Link()
{
    ReadSections();
    ReadSymbols();
    Place();
    Copy();
    // All sections have been copied and placed by now, so a relocation may refer to a section that
    // comes later in the table.
    for (const Section& section : m_sections)
        if (section.sh_type == SHT_RELA)
            Relocate(section);
    Require(!m_hasFailed, "a symbol or place cannot be reached");
    // Writes the entry into the header, which may lie in the text area, so it comes before the
    // flush.
    EXT_CODE_HEADER* header = FindHeader();
    // The processor fetches instructions separately from data, so the code and stubs just written
    // must be flushed before they run.
    m_text.Flush();
    header->reserved6 = header->reserved9 = 0;
    header->temporaryFile = nullptr;
    // No check follows that could throw. Until here a failure frees both blocks; from now on the
    // header's owner must free them. The header itself lies in one of them, so both pointers must
    // be read before either is freed.
    header->data = m_data.Detach();
    header->text = m_text.Detach();
    return header;
}

}  // namespace

MgErr PrepElfResource(const void* object, uint32_t size, EXT_CODE_HEADER** header)
{
    MgErr err = kNoErr;
    // *header is written only on success and keeps its old value after a failure.
    try {
        *header = ObjectLinker(object, size).Link();
    } catch (...) {
        JQExcept problem = GetExceptionInCatch(_fileName_, __LINE__);
        TRACE_LINK(": " << problem.diag());
        err = problem.err();
    }
    TRACE_LINK(" returns " << err);
    return err;
}
