/*
 * Turns a path text into a PathRef: it finds out whether the path is absolute, relative or UNC,
 * then walks the text and appends one name after the other. The PathRef constructor calls
 * ReadText, which picks a reader class by the text form. ReadAs then drives the reader: PathBase
 * and FirstElement once, then Extract and GetNext in turn until HasMore is false. Readers work
 * with positions in a text they don't own, and an element that means one folder up leaves them as
 * an empty name.
 */
#include "files/paths/PathFormatReader.h"
#include "files/manager/DefaultDir.h"
#include "files/paths/PathErrors.h"
#include "files/paths/PathTextFormat.h"
#include <algorithm>

namespace WidePathFormat {

bool PathFormatReader::StartsWithSeparators(size_t count) const
{
    // For a text of separators alone the search gives npos, which passes the first test, so the
    // size must be tested too: "/" starts with one separator, but not with two.
    return m_text->find_first_not_of(m_separator) >= count && m_text->size() >= count;
}

// Names are short, so calling a library's search would take longer than this loop.
size_t PathFormatReader::EndOfElement(size_t at) const
{
    while (at < m_text->size() && (*m_text)[at] != m_separator)
        ++at;
    // A start beyond the end comes back unchanged, so ElementAt gets length 0 there instead of
    // wrapping round.
    return at;
}

ElementCursor PathFormatReader::ElementAt(size_t start) const { return {start, EndOfElement(start) - start}; }

ElementCursor PathFormatReader::FirstElement() const { return ElementAt(StartsWithSeparators(1) ? 1 : 0); }
// Steps over exactly one separator, so "a::b" has an empty element in the middle. One at the end
// adds nothing: for "a:" the next start is 2, the size of the text, and HasMore is false.
ElementCursor PathFormatReader::GetNext(ElementCursor at) const { return ElementAt(at.start + at.length + 1); }

std::string_view PathFormatReader::Extract(ElementCursor at, std::string*) const
{
    return {m_text->data() + at.start, at.length};
}

ElementCursor PathFormatReaderDotted::SkipToNextIfNeeded(ElementCursor at) const
{
    // The base class's GetNext is named in full, since the virtual one would come back here. In
    // "a//./b" the elements "" and "." are skipped after "a".
    while (HasMore(at) && (at.length == 0 || (at.length == 1 && Text()[at.start] == '.')))
        at = PathFormatReader::GetNext(at);
    return at;
}

ElementCursor PathFormatReaderDotted::FirstElement() const
{
    return SkipToNextIfNeeded(PathFormatReader::FirstElement());
}

ElementCursor PathFormatReaderDotted::GetNext(ElementCursor at) const
{
    return SkipToNextIfNeeded(PathFormatReader::GetNext(at));
}

std::string_view PathFormatReaderDotted::Extract(ElementCursor at, std::string* room) const
{
    const std::string_view name = PathFormatReader::Extract(at, room);
    return name == ".." ? std::string_view() : name;
}

PathFormatReaderUnix::PathFormatReaderUnix(const std::string& textToKeep) : PathFormatReaderDotted(textToKeep, '/')
{
    if (!textToKeep.starts_with('~') || (textToKeep.size() > 1 && EndOfElement(0) == textToKeep.size()))  // "~$list.txt" is a file
        return;
    GetDefaultDirString(&m_expanded);  // all users have the same folder
    // Without a default folder to put in its place, "~" stays in the text and is read as an
    // ordinary name.
    if (m_expanded.empty() || m_expanded[0] == '~')
        return;
    m_expanded.append(textToKeep, EndOfElement(0));
    // The text is now a member of the reader itself, so a copied reader would point into another
    // object; this is why readers can't be copied.
    SetText(m_expanded);
}

PathRef::PathType PathFormatReaderUnix::PathBase() const
{
    return Text().empty() || Text()[0] == '/' ? PathRef::kAbsolute : PathRef::kRelative;
}

PathRef::PathType PathFormatReaderPlatformIndependent::PathBase() const
{
    constexpr size_t kShortestUNC = 5;
    const size_t length = Text().size();
    if (length == 0)
        return PathRef::kAbsolute;
    if (length == 1 || !StartsWithSeparators(1))
        return PathRef::kRelative;
    // A host needs a share: in "//host" the host ends at 6, the length of the text, so the path is
    // absolute. In "//h/s" it ends at 3 of 5, so the path is UNC.
    return length >= kShortestUNC && StartsWithSeparators(2) && EndOfElement(2) < length
               ? PathRef::kUNC
               : PathRef::kAbsolute;
}

// Host and share form one element: a share has no meaning without its host.
ElementCursor PathFormatReaderPlatformIndependent::FirstElement() const
{
    if (PathBase() != PathRef::kUNC)
        return PathFormatReaderDotted::FirstElement();
    // In "//host/share/a" the host ends at 6 and the share at 12, so the element has 12
    // characters. For "\\host" the second search starts at 7, beyond the end, and min brings the
    // length back to 6.
    return {0, std::min(EndOfElement(EndOfElement(2) + 1), Text().size())};
}

std::string_view PathFormatReaderPlatformIndependent::Extract(ElementCursor at, std::string* room) const
{
    const std::string_view name = PathFormatReaderDotted::Extract(at, room);
    if (at.start != 0 || PathBase() != PathRef::kUNC)
        return name;
    // Rewrites "//host/share" as "\\host\share"; without a share the name ends with a backslash.
    // The result points into *room, so it lasts until *room is next changed.
    const size_t behindHost = std::min(EndOfElement(2), name.size());
    *room = "\\\\";
    room->append(name, 2, behindHost - 2).append("\\");
    if (behindHost < name.size())
        room->append(name, behindHost + 1);
    return *room;
}

static PathRef::PathType WinPathBase(const std::string& text)
{
    if (text.size() >= 3 && text.starts_with("\\\\"))
        return PathRef::kUNC;
    const size_t separator = text.find('\\');
    // A search that finds nothing gives npos, so "C:" has a drive (1 < npos) and "a" has none. In
    // "a\b:c" the colon comes after the separator and belongs to a name.
    const bool hasDrive = text.find(':') < separator;
    return text.empty() || separator == 0 || hasDrive ? PathRef::kAbsolute : PathRef::kRelative;
}

PathFormatReaderWin::PathFormatReaderWin(const std::string& textToKeep)
    : PathFormatReaderPlatformIndependent(textToKeep, '\\'), m_base(WinPathBase(textToKeep))
{
}

ElementCursor PathFormatReaderWin::FirstElement() const
{
    if (m_base != PathRef::kAbsolute)
        return PathFormatReaderPlatformIndependent::FirstElement();
    // An empty first element must not be skipped here: in "\a" it stands for the drive, and
    // Extract names it "C". An empty text gets no drive, because HasMore is already false.
    return {0, std::min(Text().find_first_of(":\\"), Text().size())};
}

ElementCursor PathFormatReaderWin::GetNext(ElementCursor at) const
{
    ElementCursor next = PathFormatReader::GetNext(at);
    // A drive ends at a colon, not at a separator. In "C:\a" the next element starts at 2, is
    // empty and is skipped, which leads to "a" at 3.
    if (at.start == 0 && m_base == PathRef::kAbsolute && Text()[at.length] == ':')
        next = ElementAt(std::min(Text().find_first_not_of(':', at.length), Text().size()));
    return SkipToNextIfNeeded(next);
}

std::string_view PathFormatReaderWin::Extract(ElementCursor at, std::string* room) const
{
    const bool isDefaultDrive = at.start == 0 && at.length == 0 && m_base == PathRef::kAbsolute;
    return isDefaultDrive ? "C" : PathFormatReaderPlatformIndependent::Extract(at, room);
}

PathRef::PathType PathFormatReaderMac::PathBase() const
{
    // A name without a colon is relative, and so is "::a", which gives an empty element and then
    // "a": one folder up, then down to "a".
    const bool hasDisk = Text().empty() || (Text()[0] != ':' && Text().find(':') != std::string::npos);
    return hasDisk ? PathRef::kAbsolute : PathRef::kRelative;
}

template <class Reader> static MgErr ReadAs(const std::string& text, PathRef* path)
{
    return CodeOf([&]() -> MgErr {
        const Reader reader(text);
        *path = PathRef(reader.PathBase());
        std::string room;
        ThMutexHolder lock(*PathRef::ElementMutex());  // taken once for all elements
        for (ElementCursor at = reader.FirstElement(); reader.HasMore(at); at = reader.GetNext(at)) {
            // Each name is appended before the next Extract can overwrite `room`. After an error
            // *path keeps the names read so far.
            if (const MgErr err = path->TryAppend(reader.Extract(at, &room), kLockIsHeld))
                return err;
        }
        return kNoErr;
    });
}

static bool LooksLikeWin(const std::string& text)
{
    const size_t drive = text.find(':');
    return drive != std::string::npos && text.find('\\') == drive + 1 && text.find('/') > drive;
}

// Reads the text in each platform's spelling, and takes the one that finds the most elements.
static MgErr ReadPlatformAgnostic(const std::string& text, PathRef* path)
{
    if (text.starts_with('/'))
        return ReadAs<PathFormatReaderUnix>(text, path);
    if (LooksLikeWin(text))
        return ReadAs<PathFormatReaderWin>(text, path);
    MgErr err = ReadAs<PathFormatReaderWin>(text, path);
    for (auto* read : {ReadAs<PathFormatReaderMac>, ReadAs<PathFormatReaderUnix>}) {
        PathRef other;
        // A tie keeps the earlier reading, Windows before Mac before Unix. "a/b" is one name to
        // the first two but two names to Unix, so Unix wins. If the readings so far failed, *path
        // may be incomplete, and the next success is taken whatever its depth.
        if (read(text, &other) == kNoErr && (err || other.Depth() > path->Depth())) {
            *path = other;
            err = kNoErr;
        }
    }
    return err;
}

static MgErr ReadText(const std::string& text, PathRef::StringType format, PathRef* path)
{
    switch (PathTextFormOf(format)) {
    case kUnixForm: return ReadAs<PathFormatReaderUnix>(text, path);
    case kDosForm: return ReadAs<PathFormatReaderWin>(text, path);
    case kPlatformIndependentForm: return ReadAs<PathFormatReaderPlatformIndependent>(text, path);
    case kPlatformAgnosticForm: return ReadPlatformAgnostic(text, path);
    default: return kNotSupportedErr;
    }
}

}  // namespace WidePathFormat

PathRef::PathRef(const std::string& textOrNone, StringType format) : PathRef()
{
    // The delegated constructor has finished by now, so the destructor still runs if this throws.
    if (const MgErr err = WidePathFormat::ReadText(textOrNone, format, this))
        ThrowPathError(err, "PathRef text constructor");
}
