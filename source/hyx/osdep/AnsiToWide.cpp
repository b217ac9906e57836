/*
 * Converts between the system's code page and UTF-16 with two system routines that are looked up
 * by name at run time. If a routine is missing, characters are mapped one by one instead, and only
 * a few locales are accepted. Either way the caller receives an array made with new[], which it
 * must delete, and a pointer to the 0 after the last character.
 */
#include "hyx/osdep/AnsiToWide.h"
#include "hyx/osdep/OSException.h"
#include "hyx/osdep/RTSymbolLoader.h"
#include "platform/Modules.h"
#include <algorithm>
#include <memory>
#include <string_view>

namespace fq::hyx::osdep {

namespace {

constexpr char kAnsiToWideFile[] = "fq/hyx/osdep/AnsiToWide";

template <class Routine> Routine FindRoutine(const char* name)
{
    char* address = nullptr;
    uint8_t type = 0;
    // symFindByName returns 0 when it finds the symbol, so a non-zero status means that there is
    // no routine.
    return symFindByName(sysSymTbl, name, &address, &type) ? nullptr : reinterpret_cast<Routine>(address);
}

template <class Char> void HandOver(std::unique_ptr<Char[]> text, size_t count, Char*& outFirst, Char*& outLast)
{
    // The array must have count + 1 elements. The end is computed before release(), after which
    // get() would return null.
    text[count] = 0;
    outLast = text.get() + count;
    outFirst = text.release();
}

// Converts with a routine that returns the number of needed characters when it is called without a buffer.
template <class Char, class Routine>
void ConvertWith(const Routine& routine, int32_t measureLine, int32_t convertLine, Char*& outFirst, Char*& outLast)
{
    // A count of 0 is treated as a failure, so callers must not pass an empty text this way.
    int32_t count = routine(nullptr, 0);
    if (count <= 0)
        throw PosixError(kAnsiToWideFile, measureLine);
    std::unique_ptr<Char[]> text(new Char[count + 1]);
    // The routine is told of one character less than the array has, which keeps the last place for
    // the 0.
    if (routine(text.get(), count) <= 0)
        throw PosixError(kAnsiToWideFile, convertLine);
    HandOver(std::move(text), count, outFirst, outLast);
}

template <class From, class To, class Map>
void ConvertEach(const From* first, const From* last, Map map, To*& outFirst, To*& outLast)
{
    // An empty range, even of null pointers, gives an array that holds just the 0.
    std::unique_ptr<To[]> text(new To[last - first + 1]);
    std::transform(first, last, text.get(), map);
    HandOver(std::move(text), last - first, outFirst, outLast);
}

void CheckLocale(std::string_view locale)
{
    // The one-by-one mapping can't follow other locales, so it refuses them rather than return
    // wrong text.
    if (!locale.empty() && locale != "US-ASCII")
        throw exception::InvalidLocale(kAnsiToWideFile, 58);
}

}  // namespace

RTSymbolLoader& RTSymbolLoader::instance()
{
    // The lookups run once, at the first call; later calls reuse the result, including a null for
    // a missing routine.
    static RTSymbolLoader loader{
        FindRoutine<decltype(RTSymbolLoader::MultiByteToWideChar)>("MultiByteToWideChar"),
        FindRoutine<decltype(RTSymbolLoader::WideCharToMultiByte)>("WideCharToMultiByte"),
    };
    return loader;
}

void AnsiToWide(const char* first, const char* last, const char* locale, char16_t*& newFirst, char16_t*& newLast)
{
    auto routine = RTSymbolLoader::instance().MultiByteToWideChar;
    // The locale matters only without the routine, and then it must not be null.
    if (!routine)
        CheckLocale(locale);
    // The cast to uint8_t stops sign extension: where char is signed, byte 0xE9 would otherwise
    // become 0xFFE9 instead of 0x00E9.
    if (!routine || first == last)
        return ConvertEach(first, last, [](char c) { return char16_t(uint8_t(c)); }, newFirst, newLast);
    ConvertWith([&](char16_t* text, int32_t room) { return routine(0, 0, first, last - first, text, room); },
                149, 159, newFirst, newLast);
}

void WideToAnsi(const char16_t* first, const char16_t* last, const char* locale, char*& newFirst, char*& newLast)
{
    auto routine = RTSymbolLoader::instance().WideCharToMultiByte;
    if (!routine)
        CheckLocale(locale);
    // Units from 256 up have no single-byte counterpart here: 0xE9 stays byte 0xE9, 0x20AC becomes
    // '?', and a surrogate pair becomes two of them.
    if (!routine || first == last)
        return ConvertEach(first, last, [](char16_t c) { return c < 256 ? char(c) : '?'; }, newFirst, newLast);
    // ConvertWith calls this twice, first with a null buffer and no room to learn the size.
    ConvertWith([&](char* text, int32_t room) {
        return routine(0, 0, first, last - first, text, room, nullptr, nullptr);
    }, 167, 177, newFirst, newLast);
}

}  // namespace fq::hyx::osdep
