/*
 * Gives binary and XML sources of class values the same calls, and copies stored levels to a
 * writer without decoding them. The binary side mostly hands over to its data reader, while the
 * XML side works with positions in the text and keeps its first error, after which reads do
 * nothing. Callers can therefore make several calls in a row and check once. A level is read by
 * asking for its size first and comparing that with what the read consumed, so both numbers must
 * be measured the same way.
 */
#include "classes/data/FlatClassData.h"
#include "core/JQExcept.h"
#include "data/xml/XMLDataReader.h"
#include "text/strings/StringUtils.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"
#include "types/kinds/refnums/TDUDClassInst.h"
#include <algorithm>
#include <cstring>

// -- Binary


uint32_t UDClassReader_Bin::ReadNumLevels() { return m_reader.ReadU32(); }

void UDClassReader_Bin::ReadLibName(PStr name)
{
    m_reader.ReadPStr(name, kNameAlignment);
    m_reader.SetError(TakeClassNameOfToday(*m_reader.GetDataOptions(), name));
}

MgErr UDClassReader_Bin::ParseLibNameToQualifiedName(ConstPStr text, QualifiedName& name) { return PStrHackToQualifiedName(&name, text); }
bool UDClassReader_Bin::TakeRoom(double bytes) { return m_reader.TakeRoom(bytes); }
uint32_t UDClassReader_Bin::GetOptions() const { return m_reader.GetOptions(); }
uint32_t UDClassReader_Bin::GetVersion() const { return m_reader.GetVersion(); }
void UDClassReader_Bin::SetError(MgErr error) { m_reader.SetError(error); }
JQContext* UDClassReader_Bin::GetContext() const { return const_cast<JQContext*>(m_reader.GetContext()); }

// Moves on only if all the bytes match. Otherwise the input stays where it was, and the caller can
// still read the record in the ordinary way. The length is checked before the comparison, which
// would else run past the end of the buffer.
bool UDClassReader_Bin::SkipIfNext(std::string_view bytes)
{
    InputBuf& buffer = *m_reader.GetBuffer();
    if (m_reader.GetError() || !buffer.Has(bytes.size()) || memcmp(buffer.Next(), bytes.data(), bytes.size()))
        return false;
    buffer.Take(bytes.size());
    return true;
}

MgErr UDClassReader_Bin::ReadLibVersion(LibVersion& version)
{
    m_reader.ReadNumbers(version.major, version.minor, version.fix, version.build);
    return m_reader.GetError();
}

void WriteLibVersion(JQDataWriter* writer, const LibVersion& version)
{
    // The order must stay the one in which ReadLibVersion takes the numbers, since nothing in the
    // data tells them apart.
    for (const uint16_t field : {version.major, version.minor, version.fix, version.build})
        writer->WriteU16(field);
}

// -- XML

// Reads nothing after the first error.
template <class Read> void UDClassReader_XML::Try(Read read)
{
    if (!m_error)
        m_error = CodeOf(read);
}

// The first error wins: a later one doesn't replace it, and passing kNoErr doesn't clear it.
void UDClassReader_XML::SetError(MgErr error) { m_error = m_error ? m_error : error; }

// Measures the next element by reading past it and then returning to its start. An element from
// position 120 to 180 gives 60, and the position is 120 again. After an earlier error the result
// is 0, so callers must ask for the error too.
int32_t UDClassReader_XML::ReadSize()
{
    int32_t size = 0;
    Try([&] {
        const uint32_t start = m_reader.GetPosition();
        (void)m_reader.ReadElement();
        size = m_reader.GetPosition() - start;
        m_reader.SetPosition(start);
    });
    return size;
}

// A default value is an element without contents.
bool UDClassReader_XML::SkipIfDefault()
{
    bool isEmpty = false;
    Try([&] {
        const uint32_t start = m_reader.GetPosition();
        const std::string_view element = m_reader.ReadElement();
        // Finds the second tag. In <A></A> it is a closing tag, and in <A/> there is none, so both
        // count as empty; in <A><B/></A> it opens a child. Only an empty element stays consumed.
        const size_t next = element.find('<', element.find('<') + 1);
        isEmpty = next == element.npos || element.substr(next).starts_with("</");
        if (!isEmpty)
            m_reader.SetPosition(start);
    });
    return isEmpty;
}

void UDClassReader_XML::ReadBytes(OrNull<void*>, uint32_t size)
{
    // Only moves the position and leaves the caller's buffer unfilled. CopyStoredLevels therefore
    // can't work with this reader, and Keep turns XML away before calling it.
    Try([&] { m_reader.SetPosition(m_reader.GetPosition() + size); });
}

uint32_t UDClassReader_XML::ReadNumLevels()
{
    uint32_t levels = 0;
    Try([&] { levels = m_reader.ReadNumLevels(); });
    return levels;
}

void UDClassReader_XML::ReadLibName(PStr name)
{
    // Leaves an empty name if the read is skipped because of an earlier error.
    name[0] = 0;
    Try([&] { StdStringToPStr(m_reader.ReadClassName(), name); });
}

MgErr UDClassReader_XML::ParseLibNameToQualifiedName(ConstPStr text, QualifiedName& name)
{
    return CodeOf([&] { return name.FromString(reinterpret_cast<const char*>(text + 1), text[0]); });
}

MgErr UDClassReader_XML::ReadLibVersion(LibVersion& version)
{
    Try([&] {
        const auto [major, minor, fix, build] = m_reader.ReadLibVersion();
        version = {major, minor, fix, build};
    });
    return m_error;
}

int32_t UDClassReader_XML::ReadData(const TDR& cluster, OrNull<void*> to)
{
    // The distance moved is the result, also when the element is merely skipped. ReadBlock
    // compares it with the size from ReadSize.
    const uint32_t start = m_reader.GetPosition();
    Try([&] {
        if (to)
            m_reader.ReadClusterData(TDRCluster(cluster), to);
        else
            (void)m_reader.ReadElement();
    });
    return m_reader.GetPosition() - start;
}

// Makes the unflattener look for loaded classes only and report an unresolved class instead of
// making a placeholder.
uint32_t UDClassReader_XML::GetOptions() const { return kLoadedClassesOnly; }
JQContext* UDClassReader_XML::GetContext() const { return const_cast<JQContext*>(m_reader.GetContext()); }

// -- Copying stored values without decoding them

// Copies in small pieces: a damaged size may be far larger than the data.
static void CopyBytes(UDClassReader* reader, JQDataWriter* writer, uint32_t size)
{
    uint8_t piece[1024];
    while (size && !reader->GetError() && !writer->GetError()) {
        // A size of 2500 is copied as 1024, 1024 and 452 bytes.
        const uint32_t part = std::min<uint32_t>(size, sizeof piece);
        reader->ReadBytes(piece, part);
        if (!reader->GetError())
            writer->WriteBytes(piece, part);
        size -= part;
    }
}

static MgErr CopyLevelBlocks(UDClassReader* reader, JQDataWriter* writer, uint32_t levels)
{
    while (levels-- && !reader->GetError() && !writer->GetError()) {
        const int32_t size = reader->ReadSize();
        if (size < 0)
            return kCorruptErr;
        writer->WriteI32(size);
        CopyBytes(reader, writer, uint32_t(size));
    }
    // Errors of the reader and writer aren't returned here; CopyStoredLevels asks for them
    // afterwards.
    return kNoErr;
}

MgErr CopyStoredLevels(UDClassReader* reader, JQDataWriter* writer, uint32_t levelCount)
{
    for (uint32_t i = 0; i < levelCount && !reader->GetError() && !writer->GetError(); i++) {
        LibVersion version;
        (void)reader->ReadLibVersion(version);
        WriteLibVersion(writer, version);
        // All versions come before all blocks. A single zero version stands for a default value:
        // it is still written, but setting the count to 0 ends this loop and copies no blocks.
        // RecordRest::Skip follows the same rule.
        if (levelCount == 1 && version == kZeroVersion)
            levelCount = 0;  // a default value has no data
    }
    if (const MgErr err = CopyLevelBlocks(reader, writer, levelCount))
        return err;
    return reader->GetError() ? reader->GetError() : writer->GetError();
}
