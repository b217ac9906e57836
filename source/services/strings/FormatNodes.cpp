/*
 * Carries out the calls by which programs print values into strings and read values from them. The
 * nodes with argument records go through PrintValues or ReadValues, which let PrepareFormat check
 * or build the format before a value is touched. FormatConcat and FormatStrip handle one value,
 * look up its type in the type map and skip that check. Results are collected in local strings or
 * views and stored at the end, and text that an output could overwrite is copied first.
 */
#include "services/strings/FormatNodes.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "services/strings/StringPieces.h"
#include "services/strings/ValueFormatter.h"
#include "services/strings/ValueScanner.h"
#include "text/strings/LString.h"
#include <algorithm>

MgErr PrintValues(OrNull<LStrHandle> format, int32_t count, OrNull<int32_t*> failIndex, OrNull<const ArgumentRecord*> records,
                  OrNull<const DSTM*> typeMap, bool toFile, std::string* textInOut)
{
    // FormatArguments requires a count of 0 without records, so the count is dropped then. A
    // negative count also becomes 0.
    const FormatArguments arguments(records ? std::max(count, 0) : 0, records, typeMap);
    std::optional<FormatParts> checked;
    if (const MgErr err = PrepareFormat(format, arguments, &checked, failIndex))
        return MgErr(-err);
    return FormatValues(arguments, *checked, toFile, textInOut);
}

MgErr DoStrPrintfNode(OrNull<LStrHandle> format, OrNull<LStrHandle> initial, LStrHandle* output, int32_t count, OrNull<int32_t*> failIndex,
                      OrNull<const ArgumentRecord*> arguments, OrNull<const DSTM*> typeMap)
{
    if (!output) {
        DBG_REPORT(kDWarn, "NULL output string pointer passed to printf node");
        return kArgErr;
    }
    // Both the growing text and PrepareFormat can throw std::bad_alloc, so all this work runs
    // inside CodeOf.
    MgErr err = CodeOf([&] {
        std::string text;
        // Only a first guess to save reallocations: a format of 20 bytes reserves 40, and longer
        // results still grow the string.
        const size_t expected = 2 * size_t(std::max(LHStrLen(format), 0));
        if (expected > text.capacity())
            text.reserve(expected);
        const MgErr failed = PrintValues(format, count, failIndex, arguments, typeMap, false, &text);
        // The initial text is read only here, after the formatting has succeeded, since it may be
        // in the output's own handle.
        return failed ? failed : StoreJoined(LHStrLen(initial), LHStrBuf(initial), text, output);
    });
    // This also covers errors in the format, which arrive as negative codes. If emptying the
    // output fails as well, that error is returned instead.
    if (err)
        if (const MgErr failed = LStrFromPtr(output, 0, nullptr))
            err = failed;
    return err;
}

std::string_view DefaultFormatOf(const TDR& type)
{
    // Refnums with a name count as text too. Paths, times, enums and booleans get "%g" like
    // numbers.
    const ValueKind kind = KindOfValue(type);
    return kind == kStringValue || kind == kSubStringValue || kind == kRefnumValue ? "%s" : "%g";
}

MgErr FormatConcat(int32_t prefixLength, const uint8_t* prefix, const DSTM* typeMap, int32_t typeIndex, OrNull<const void*> datum,
                   int32_t formatLength, const uint8_t* formatOrDefault, LStrHandle* result)
{
    if (!typeMap || !result)
        return kArgErr;
    const TDR& type = typeMap->GetTME(uint32_t(typeIndex)).GetTD();
    std::string text;
    // A negative length counts as an empty format, which selects the default for the type.
    const std::string_view given(reinterpret_cast<const char*>(formatOrDefault), size_t(std::max(formatLength, 0)));
    if (const MgErr err = FormatValue(type, datum, given.empty() ? DefaultFormatOf(type) : given, &text))
        return err;
    return StoreJoined(prefixLength, prefix, text, result);
}

// -- Reading

static std::string_view ViewOf(int32_t length, const uint8_t* text)
{
    // A negative length gives an empty view.
    return {reinterpret_cast<const char*>(text), size_t(std::max(length, 0))};
}

// Errors that the text didn't cause keep their sign.
static MgErr CodeOfScan(MgErr err)
{
    constexpr MgErr kTextErrs[] = {kArgErr, kEndOfFileErr, kFormatMatchErr, kWrongFileKindErr, kNotAbsolutePathErr};
    return std::ranges::find(kTextErrs, err) != std::end(kTextErrs) ? -err : err;
}

// Returns true if reading would overwrite the text or the format while they are in use.
static bool HasOutputIn(OrNull<LStrHandle> text, const FormatArguments& outputs)
{
    // Two strings overlap here only if they are the same handle, so comparing handles is enough. A
    // null text has nothing to overwrite.
    for (int32_t i = 0; text && i < outputs.Count(); i++) {
        const ValueKind kind = KindOfValue(outputs.TypeOf(i));
        if ((kind == kStringValue || kind == kSubStringValue) && outputs.DatumOf(i) &&
            *static_cast<const LStrHandle*>(outputs.DatumOf(i)) == text)
            return true;
    }
    return false;
}

MgErr ReadValues(OrNull<LStrHandle> given, const FormatArguments& outputs, OrNull<const void* const*> defaults, std::string_view text, bool fromFile,
                 OrNull<int32_t*> failIndex, int32_t* used)
{
    std::optional<FormatParts> format;
    // On this return *used is not set, so callers must give it a value beforehand.
    if (const MgErr err = PrepareFormat(given, outputs, &format, failIndex))
        return MgErr(-err);
    // Format() is the copy held by FormatParts, or the default format if the program gave none.
    // Storing into an output that is the program's format handle therefore doesn't disturb the
    // reading.
    const ScanResult result = ScanValues(outputs, defaults, format->Format(), text, fromFile);
    *used = result.used;
    if (failIndex)
        *failIndex = result.failIndex;
    return CodeOfScan(result.err);
}

MgErr DoStrScanfNode(OrNull<LStrHandle> format, OrNull<LStrHandle> input, OrNull<LStrHandle*> remaining, int32_t offset, OrNull<int32_t*> offsetPast,
                     int32_t count, OrNull<int32_t*> failIndex, OrNull<const void* const*> defaults, const ArgumentRecord* outputs,
                     const DSTM* typeMap)
{
    if (count <= 0 || !outputs)
        return MgErr(-1);
    const FormatArguments arguments(count, outputs, typeMap);
    std::string copy;
    std::string_view text = ViewOf(LHStrLen(input), LHStrBuf(input));
    // The assignment copies the bytes and then points the view at the copy, which lives until the
    // function returns and so also serves the rest below.
    if (HasOutputIn(input, arguments))
        text = copy = text;
    // The offset is limited to the text, since substr throws for a start past the end. A negative
    // offset reads from the beginning.
    const size_t start = std::min(size_t(std::max(offset, 0)), text.size());
    int32_t used = 0;
    const MgErr err = ReadValues(format, arguments, defaults, text.substr(start), false, failIndex, &used);
    const std::string_view rest = text.substr(start + size_t(used));
    // The rest is stored even if reading failed. An error here replaces the one from reading and
    // leaves *offsetPast unset.
    if (remaining)
        if (const MgErr failed = LStrFromPtr(remaining, int32_t(rest.size()), rest.data()))
            return failed;
    // Counts from the beginning of the whole text, not from the offset: for "x=12;" with offset 2
    // and 2 bytes used, the rest is ";" and the result is 5 - 1 = 4.
    if (offsetPast)
        *offsetPast = int32_t(text.size() - rest.size());
    return err;
}

MgErr FormatStrip(int32_t length, const uint8_t* text, const DSTM* typeMap, int32_t typeIndex, OrNull<const void*> byDefault,
                  OrNull<void*> output, int32_t formatLength, const uint8_t* formatOrDefault, void* rest, Bool32 restByReference)
{
    if (!typeMap)
        return kArgErr;
    const TDR& type = typeMap->GetTME(uint32_t(typeIndex)).GetTD();
    std::string_view all = ViewOf(length, text);
    std::string copy;
    // Storing the string output could overwrite the text before the rest is taken from it. The
    // copy ends with this function, so it is not used for a rest kept by reference.
    if (!restByReference && output && KindOfValue(type) == kStringValue && LiesIn(text, *static_cast<const LStrHandle*>(output)))
        all = copy = all;
    // The scan returns the number of bytes left, so the rest is found from the end: with "42 kg"
    // and 3 left, it is " kg". The end must come from the view, which may now be the copy.
    const int32_t left = ScanSingleValue(type, ViewOf(formatLength, formatOrDefault), all, byDefault, output);
    const uint8_t* const end = reinterpret_cast<const uint8_t*>(all.data()) + all.size();
    return StoreRestOfString(left, end - left, rest, restByReference);
}
