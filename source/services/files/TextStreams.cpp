/*
 * Writes strings or arrays of strings to a file, and reads text, single lines or arrays of lines
 * from it. The file comes as a path or a refnum, which FileArgument opens and closes; writing a
 * string to a refnum first tries the stream's buffer directly. Reading by lines goes through
 * LineReader, which hands out views into the stream's buffer and gathers a line in its own memory
 * when the buffer ends too early. Callers must therefore copy a line before they ask for the next
 * one. The end of the file travels as kEndOfFileErr beside the data already read, and FPReadText()
 * decides whether the caller sees it.
 */
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "files/manager/FileStream.h"
#include "services/files/ByteStreams.h"
#include "services/files/Characters.h"
#include "services/files/FileArgument.h"
#include "services/files/FileData.h"
#include "text/strings/LineEnds.h"
#include "text/strings/LString.h"
#include "types/kinds/containers/DataCopy.h"
#include "types/kinds/containers/StridedData.h"
#include <algorithm>
#include <cstring>
#include <optional>
#include <vector>

// Text without carriage returns has line feeds only, and needs no conversion.
static bool HasReturns(const uint8_t* text, int32_t length) { return length > 0 && std::memchr(text, '\r', size_t(length)); }

// Replaces all line ends in the text by line feeds.
static MgErr ConvertLineEnds(LStrHandle text)
{
    // Also keeps empty text away from the conversion and the resizing below.
    if (!HasReturns(LHStrBuf(text), LHStrLen(text)))
        return kNoErr;
    // The text can only get shorter, so it is converted in place: "a\r\nb" goes from 4 to 3 bytes.
    // The count is lowered before the handle shrinks, so that it doesn't exceed the memory.
    const uint32_t length = ConvertLineEnds(LHStrBuf(text), uint32_t(LHStrLen(text)));
    (*text)->cnt = int32_t(length);
    return DSSetHandleSize(text, kLStrHeader + length);
}

// -- Writing

static MgErr WriteLine(FileArgument* file, const uint8_t* text, int32_t length, bool convert)
{
    if (!convert || !HasReturns(text, length))
        return file->Write(text, length);
    // The text belongs to the caller and must not change, so a copy is converted.
    AutoDSHandle<LStrHandle> copy;
    MgErr err = LStrFromPtr(copy.Slot(), length, text);
    if (!err)
        err = ConvertLineEnds(copy);
    return err ? err : file->Write(LHStrBuf(copy), LHStrLen(copy));
}

static MgErr WriteString(FileArgument* file, const TDImp& type, const void* datum, bool convert)
{
    // A substring datum is the view itself, while a string datum is a handle stored at that
    // address.
    if (type.IsSubStringOnly()) {
        const auto& view = *static_cast<const SString*>(datum);
        return view.stride == 1 || !view.length ? WriteLine(file, view.text, view.length, convert) : kArgErr;
    }
    const LStrHandle text = *static_cast<const LStrHandle*>(datum);
    return WriteLine(file, LHStrBuf(text), LHStrLen(text), convert);
}

static MgErr WriteLines(FileArgument* file, const StridedData& lines, bool convert)
{
    MgErr err = kNoErr;
    // A line feed follows the last line too: "a" and "b" become "a\nb\n". Without data nothing is
    // written, and the first error ends the loop.
    for (int32_t i = 0; lines.data && i < lines.dims[0].size && !err; i++) {
        err = WriteString(file, *lines.element, lines.data + i * lines.dims[0].stride, convert);
        if (!err)
            err = file->Write("\n", 1);
    }
    return err;
}

static bool WriteHeldText(uint32_t refnum, OrNull<LStrHandle> text)
{
    // False means that nothing was written this way, and FPWriteText() then takes the general
    // route.
    return text && UseBuffer(refnum, [=](FileStream& stream) { return stream.WriteHeld((*text)->str, uint32_t((*text)->cnt)); });
}

MgErr FPWriteText(uintptr_t file, Bool32 isPath, const void* textOrTexts, const DSTM* map, int32_t typeIndex, OrNull<uint32_t*> refnumOut,
                  int32_t flags)
{
    const TDR& type = TypeAt(map, typeIndex);
    bool convert = flags & kConvertLineEnds;
    if (textOrTexts && type.IsStringOnly()) {
        const LStrHandle text = *static_cast<const LStrHandle*>(textOrTexts);
        // The text is searched once here; if it has no carriage returns, it can go to the buffer
        // unchanged.
        convert = convert && HasReturns(LHStrBuf(text), LHStrLen(text));
        if (!isPath && !convert && WriteHeldText(uint32_t(file), text)) {
            // This route creates no FileArgument, so the refnum has to be passed on here.
            if (refnumOut)
                *refnumOut = uint32_t(file);
            return kNoErr;
        }
    }
    FileArgument to(file, isPath, kReplaceOrCreateFile, kFMReadWrite, refnumOut);
    if (to.Error())
        return to.Error();
    if (textOrTexts && type.IsString())
        return to.Close(WriteString(&to, *type.GetTDImpPtr(), textOrTexts, convert));
    const TDRArrayBase array(type);
    if (textOrTexts && array.GetNumDims() == 1 && array.GetEltTD().IsString())
        return to.Close(WriteLines(&to, StridedData(*array.Imp(), textOrTexts), convert));
    DBG_REPORT(kDWarn, "Cannot call FPWriteTextToByteStream with something that is not a string or 1D array of strings!");
    return to.Close(kArgErr);
}

// -- Lines. They end with CR, LF or both.

namespace {

class LineReader {
public:
    explicit LineReader(File file) : m_file(file) {}

    struct Line {
        const uint8_t* text;
        int32_t length;  // without the line end that follows
        int32_t end;     // length of the line end; 0 at the end of the file
    };
    // The line is valid until the next call.
    MgErr Next(Line* line);

private:
    MgErr NextInPieces(Line* line);

    File m_file;
    std::vector<uint8_t> m_pieces;  // a line that is longer than the file's buffer
};

// Nearly all characters are greater than CR and LF, so most need only one comparison.
const uint8_t* FindEnd(std::span<const uint8_t> bytes)
{
    // The first comparison settles nearly all bytes; the exact ones run just for control
    // characters up to CR.
    return std::find_if(bytes.data(), bytes.data() + bytes.size(), [](uint8_t c) { return c <= '\r' && (c == '\n' || c == '\r'); });
}

MgErr LineReader::Next(Line* line)
{
    std::span<const uint8_t> ahead;
    const MgErr err = m_file->Peek(&ahead);
    *line = {ahead.data(), 0, 0};
    // The end of the file is no error here: it gives a line with length 0 and end 0, by which
    // callers recognize it.
    if (err)
        return err == kEndOfFileErr ? kNoErr : err;
    const uint8_t* const end = FindEnd(ahead);
    // If no line end was found, `end` points behind the buffer and must not be read; the size is
    // therefore compared first. Past this check end[1] is also inside the buffer. For "ab\r\ncd"
    // the length is 2, the line end 2, and 4 bytes are skipped.
    const auto length = size_t(end - ahead.data());
    // A CR at the end of the buffer may be the first half of a line end.
    if (length == ahead.size() || (*end == '\r' && length + 1 == ahead.size()))
        return CodeOf([&] { return NextInPieces(line); });
    *line = {ahead.data(), int32_t(length), 1 + (end[0] == '\r' && end[1] == '\n')};
    m_file->Skip(length + size_t(line->end));
    return kNoErr;
}

// Starts the line again from its first byte, as Next() has skipped nothing yet. Each round copies
// what the buffer holds, up to and including a line end, and skips it so that Peek() can deliver
// more. It may throw when memory runs out, which is why Next() calls it within CodeOf().
MgErr LineReader::NextInPieces(Line* line)
{
    std::span<const uint8_t> ahead;
    MgErr err = kNoErr;
    m_pieces.clear();
    while (!line->end && !(err = m_file->Peek(&ahead))) {
        const uint8_t* const end = FindEnd(ahead);
        line->end = end != ahead.data() + ahead.size();
        m_pieces.insert(m_pieces.end(), ahead.data(), end + line->end);
        m_file->Skip(size_t(end - ahead.data()) + size_t(line->end));
    }
    // The LF of a CR LF pair may be in the next buffer. With "ab\r" and then "\ncd", the pieces
    // become "ab\r\n" with a line end of 2 and a length of 2. Left behind, the LF would be read as
    // an additional empty line.
    if (line->end && m_pieces.back() == '\r' && !(err = m_file->Peek(&ahead)) && ahead[0] == '\n') {
        m_pieces.push_back('\n');
        m_file->Skip(1);
        line->end++;
    }
    if (m_pieces.size() > INT32_MAX)
        return kMemErr;
    line->text = m_pieces.data();
    line->length = int32_t(m_pieces.size()) - line->end;
    // The file may end in the line or right after its CR; both still give a complete line.
    return err == kEndOfFileErr ? kNoErr : err;
}

}  // namespace

// Reads all lines if count is -1.
static MgErr ReadLines(File file, int32_t count, LStrArrayHandle* lines)
{
    constexpr int64_t kFirstRoom = 20;
    LineReader reader(file);
    int32_t read = 0, room = 0;
    bool isAtEnd = false;
    while ((count < 0 || read < count) && !isAtEnd) {
        LineReader::Line line;
        if (const MgErr err = reader.Next(&line))
            return err;
        isAtEnd = !line.end;
        // A line end at the end of the file doesn't start another line: "a\n" is one line, and so
        // is "a".
        if (isAtEnd && !line.length)
            break;
        if (read == room) {
            // The room doubles to limit the number of resizes, but doesn't exceed the wanted
            // count: for 50 lines it grows to 20, 40 and 50. The final resize removes what wasn't
            // used.
            room = int32_t(std::min<int64_t>(std::max(2 * int64_t(room), kFirstRoom), count < 0 ? INT32_MAX : count));
            if (const MgErr err = LStrArrayResize(lines, room))
                return err;
        }
        if (const MgErr err = SetLStrHandleText(&(**lines)->elements[read], line.text, line.length))
            return err;
        read++;
    }
    const MgErr err = LStrArrayResize(lines, read);
    // With a count, kEndOfFileErr says that the end of the file was met, even if the last line
    // completed the count: one line wanted from "a" gives that line and the error, but from "a\n"
    // no error.
    return err ? err : isAtEnd && count >= 0 ? kEndOfFileErr : kNoErr;
}

static MgErr ReadLine(File file, OrNull<LStrHandle*> text)
{
    LineReader reader(file);
    LineReader::Line line;
    if (const MgErr err = reader.Next(&line))
        return err;
    // The line end directly follows the text in memory, so the longer length includes it. Without
    // an output the line is still skipped in the file.
    const MgErr err = text ? SetLStrHandleText(text, line.text, line.length + line.end) : kNoErr;
    return err ? err : line.end ? kNoErr : kEndOfFileErr;
}

MgErr FPReadText(uintptr_t file, Bool32 isPath, OrNull<const int32_t*> countOrAll, Bool32 lines, Bool32 convertEOL, OrNull<void*> textOrTexts,
                 const DSTM* map, int32_t typeIndex, int32_t, OrNull<uint32_t*> refnumOut, OrNull<const DSHeader*>)
{
    FileArgument from(file, isPath, kOpenFile, kFMReadOnly, refnumOut);
    const int32_t wanted = countOrAll ? *countOrAll : -1;
    // `lines` without a count means a single line, returned as one string with its line end; with
    // a count, even -1, the result is an array of lines without line ends.
    const bool areLines = lines && countOrAll;
    MgErr err = from.Error() ? from.Error() : wanted < -1 ? kArgErr : kNoErr;
    LStrArrayHandle ownLines = nullptr;
    // Without an output array the lines go to a local one, so that the file is read all the same.
    auto* const array = areLines && textOrTexts ? static_cast<LStrArrayHandle*>(textOrTexts) : &ownLines;
    auto* const text = static_cast<LStrHandle*>(areLines ? nullptr : textOrTexts);
    std::optional<ReadingPlace> place;
    if (!err) {
        place.emplace(from.Used());
        err = areLines ? ReadLines(from.Stream(), wanted, array) : lines ? ReadLine(from.Stream(), text) : ReadChars(from.Stream(), wanted, text);
        err = CheckUnbufferedIOSize(err, from.Refnum(), 0, true);
    }
    const bool isShort = err == kEndOfFileErr;
    // Lines in an array have no line ends left, so this concerns a single text. It comes before
    // Leave(), which receives the resulting error.
    if (text && convertEOL && (!err || isShort))
        if (const MgErr convertErr = ConvertLineEnds(*text))
            err = convertErr;
    if (place)
        (void)place->Leave(err);
    // A short read keeps its data: 5 lines wanted from a file with 2 give both lines and
    // kEndOfFileErr.
    if ((err && !isShort) || !textOrTexts) {
        (void)LStrArrayResize(array, 0);
        if (text)
            DSDisposeHandle(std::exchange(*text, nullptr));
    }
    // Whoever asks for the whole file expects to reach its end, so that isn't reported. It is for
    // a count or a single line.
    return from.Close(isShort && wanted < 0 && !(lines && !countOrAll) ? kNoErr : err);
}
