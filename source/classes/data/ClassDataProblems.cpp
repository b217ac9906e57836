/*
 * Turns a mismatch between stored class data and the present class into an error code and a
 * readable text. Each member of ClassDataProblems picks the code and the number of a text, Report
 * fills in that text from the resources, and ReportClassDataProblem writes it to the debug output
 * and hands the code back.
 */
#include "classes/data/ClassDataProblems.h"
#include "classes/data/FlatClassData.h"
#include "core/DebugStream.h"
#include "files/resources/ResourceManager.h"
#include "text/strings/PString.h"
#include "text/strings/StringUtils.h"

// The text numbers count up from 2, so kUnknownFormerText is 6. They are positions in the resource
// list, and their order must match it.
enum : int32_t { kProblemTexts = 14543, kNotExpectedText = 2, kNoHistoryText, kUnknownVersionText, kMismatchText, kUnknownFormerText };

MgErr ReportClassDataProblem(MgErr error, bool, const std::string& text)
{
    DBG_REPORT(kDPrintf, "Stored class data: " << error << " " << text.c_str());
    return error;
}

template <class... Values> static MgErr Report(MgErr error, bool loadedClassesOnly, int32_t number, Values... values)
{
    uint8_t format[256] = {}, text[256] = {};
    // If the format can't be read, the text stays empty, but the error is still reported and
    // returned.
    if (!RGetIndString(gRsrcFiles[0], format, kProblemTexts, number))
        PPrintfp(text, format, values...);
    return ReportClassDataProblem(error, loadedClassesOnly, StdStringFromPStr(text));
}

static ConstPStr NameOf(const LinkIdentity& cls) { return cls.GetDelimitedNamePStr(); }

MgErr ClassDataProblems::NotOfExpectedClass(const LinkIdentity& expected, const std::string& stored) const
{
    uint8_t name[256];
    StdStringToPStr(stored, name);
    return Report(kNotOfExpectedClassErr, loadedClassesOnly, kNotExpectedText, NameOf(expected), name);
}

MgErr ClassDataProblems::NoHistory(const LinkIdentity& cls, const LibVersion& stored) const
{
    return Report(kUnknownClassDataErr, loadedClassesOnly, kNoHistoryText, NameOf(cls), stored.major, stored.minor, stored.fix, stored.build);
}

MgErr ClassDataProblems::UnknownVersion(const LinkIdentity& cls, const LibVersion& now, const MutationHistory& history, uint8_t nameIndex,
                                        const LibVersion& stored) const
{
    const MgErr error = stored < now ? kUnknownClassDataErr : kNewerClassDataErr;
    const LibVersion &low = history.MinimumVersion(nameIndex), &high = history.MaximumVersion(nameIndex);
    // The names come first, then the lowest, highest and stored versions with four numbers each.
    // The format texts must take their values in this order.
    const auto report = [&](int32_t number, auto... names) {
        return Report(error, loadedClassesOnly, number, names..., low.major, low.minor, low.fix, low.build, high.major, high.minor, high.fix, high.build,
                      stored.major, stored.minor, stored.fix, stored.build);
    };
    // Index 0 selects the text without a former name; other indexes look the former name up in the
    // history.
    if (!nameIndex)
        return report(kUnknownVersionText, NameOf(cls));
    uint8_t former[256];
    StdStringToPStr(history.GetOldName(nameIndex), former);
    return report(kUnknownFormerText, ConstPStr(former), NameOf(cls));
}

MgErr ClassDataProblems::Mismatch(const LinkIdentity& cls) const
{
    return Report(kClassDataMismatchErr, loadedClassesOnly, kMismatchText, NameOf(cls));
}
