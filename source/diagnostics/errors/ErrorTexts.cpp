/*
 * Finds texts for error codes in files on disk, which are read when first needed and kept in two
 * caches under one guard. The engine's own lookups go through OwnText, which needs only the
 * engine's own file. The functions for external code go through WithAllTexts, which loads the
 * files of all folders and hands the cache to a piece of work. In both, failures travel as
 * exceptions, which CodeOf turns into an error code or a default result. The service's Init has to
 * run first, since it creates the guard.
 */
#include "diagnostics/errors/ErrorTexts.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "core/memory/MemoryManager.h"
#include "diagnostics/errors/ErrorCodeCache.h"
#include "diagnostics/errors/Language.h"
#include "files/manager/FListDir.h"
#include "files/manager/SystemDirs.h"
#include "hyx/jq/ThrowIfJQError.h"
#include "text/strings/StringUtils.h"
#include <algorithm>

// May be null. The function receives a list that already holds the engine's own folder and can
// append further base folders, each of which may have subfolders for languages.
void (*gAddErrorFolders)(std::vector<PathRef>* folders);

static constexpr char kOwnFile[] = "quormex.err";
static constexpr char kUnlocalizedUnspecifiedErrStr[] = "Unspecified error occurred.";

namespace {

// Programs usually ask for a few of the engine's own codes. Those come from its own file; the other files are
// read only when all codes are wanted.
struct ErrorTexts {
    // Holds nothing, the own file alone, or everything, as `read` says.
    ErrorCodeCache all{"Other", "\n=========================\n", ", "};
    // A second copy of the own file, needed once `all` holds more than that file. It keeps the
    // engine's lookups free of texts from other files and from the host.
    ErrorCodeCache ownOnly{"Other", "\n=========================\n", ", "};
    enum { kNothing, kOwnFileRead, kAllRead } read = kNothing;
    bool ownOnlyRead = false;
};

ThMutex gErrorParseGuard;

ErrorTexts& Texts()
{
    static ErrorTexts texts;
    return texts;
}

std::string LanguageFolder()
{
    uint8_t name[256];
    GetLangStr(name);
    // The name is a Pascal string: its first byte is the length and the characters follow.
    return {name + 1, name + 1 + name[0]};
}

PathRef ResourceErrorsFolder()
{
    PathRef folder(PathRef::kAbsolute);
    Path out = &folder;
    OrThrow(FResDir(&out));
    folder.Append("errors");
    return folder;
}

bool IsErrorCodeFile(std::string_view name)
{
    const auto endsIn = [&](std::string_view end) {
        return name.size() >= end.size() && PathRef::StringsEqual(std::string(name.substr(name.size() - end.size())), std::string(end), kIgnoreCase);
    };
    return endsIn("-errors.txt") || endsIn(".err");
}

// Adds the error files of one group of folders. A file hides files of an equal name in earlier folders.
void AddErrorFiles(const PathRef* folders, bool withOwnFile, std::vector<PathRef>* files)
{
    std::vector<std::string> seen;
    const auto isSeen = [&](const std::string& name) {
        return std::ranges::any_of(seen, [&](const std::string& other) { return PathRef::StringsEqual(other, name, kIgnoreCase); });
    };
    // Goes from the language's folder through the English one to the base folder. The first file
    // of a name wins, so a translation hides the English file, and files without a translation are
    // still found.
    for (int32_t i = 2; i >= 0; i--) {
        std::vector<FolderEntry> entries;
        // An empty path stands for a folder to be skipped; ErrorFolders uses it if the language is
        // English.
        if (!folders[i].Depth() || ListFolder(&folders[i], 0, &entries))
            continue;  // most of these folders don't exist
        for (const FolderEntry& entry : entries) {
            if (!IsErrorCodeFile(entry.name))
                continue;
            if (isSeen(entry.name)) {
                DBG_REPORT(kDPrintf, "Ignoring file " << entry.name.c_str());
                continue;
            }
            // The name is noted before the own file is left out, so the copies of that file in the
            // other folders of this group are hidden as well.
            seen.push_back(entry.name);
            if (!withOwnFile && PathRef::StringsEqual(entry.name, kOwnFile, kIgnoreCase))
                continue;
            files->push_back(folders[i]);
            files->back().Append(entry.name);
        }
    }
}

// Call the following functions with the guard held.

void ForgetAll()
{
    // Leaves `ownOnly` alone, since that copy stays valid when the other texts are dropped.
    Texts().all.Clear();
    Texts().read = ErrorTexts::kNothing;
}

void ParseErrorFiles()
{
    ErrorTexts& texts = Texts();
    if (texts.read == ErrorTexts::kAllRead)
        return;
    const std::vector<PathRef> folders = ErrorFolders();
    std::vector<PathRef> files;
    // ErrorFolders returns three folders for each base, and names hide one another only within
    // such a group. If the own file is in the cache already it is not read again, because AddCode
    // would append each text to itself.
    for (size_t group = 0; group + 3 <= folders.size(); group += 3)
        AddErrorFiles(&folders[group], texts.read == ErrorTexts::kNothing, &files);
    const bool isWhole = texts.all.ReadErrorFiles(files) != ErrorCodeCache::kMemoryShort;
    // Set even if memory ran out. The exception then makes WithAllTexts forget everything, so the
    // next call starts anew.
    texts.read = ErrorTexts::kAllRead;
    if (!isWhole)
        throw std::bad_alloc();
}

void ParseOwnFile()
{
    ErrorTexts& texts = Texts();
    // In the first case `all` holds just the own file and can serve; in the second the separate
    // copy exists.
    if (texts.read == ErrorTexts::kOwnFileRead || texts.ownOnlyRead)
        return;
    PathRef file = ResourceErrorsFolder();
    file.Append(LanguageFolder());
    file.Append(kOwnFile);
    const bool isFirst = texts.read == ErrorTexts::kNothing;
    ErrorCodeCache& cache = isFirst ? texts.all : texts.ownOnly;
    // Only a lack of memory counts as a failure. A missing or malformed file is marked as read
    // too, so it isn't tried again at each lookup.
    if (cache.ReadErrorFiles({file}) == ErrorCodeCache::kMemoryShort) {
        cache.Clear();
        throw std::bad_alloc();
    }
    if (isFirst)
        texts.read = ErrorTexts::kOwnFileRead;
    else
        texts.ownOnlyRead = true;
}

// Loads all texts and returns the result of the work. Returns `otherwise` if there are no texts or no memory.
template <class Work, class Result> Result WithAllTexts(Work work, Result otherwise)
{
    // Held until the work is done, so the cache can't change while the work uses it.
    const ThMutexHolder hold(gErrorParseGuard);
    Result result = otherwise;
    const MgErr err = CodeOf([&] {
        ParseErrorFiles();
        // The result is replaced only when the work returns normally. If it throws, the caller
        // gets `otherwise`.
        if (Texts().all.GetNumFamilies())
            result = work(Texts().all);
    });
    // Finding no families is not remembered either, so the next call searches the folders again.
    if (err || !Texts().all.GetNumFamilies())
        ForgetAll();
    return result;
}

std::string OwnText(MgErr code)
{
    const ThMutexHolder hold(gErrorParseGuard);
    ParseOwnFile();
    // If there is no separate copy, ParseOwnFile has made sure that `all` holds the own file and
    // nothing else.
    return (Texts().ownOnlyRead ? Texts().ownOnly : Texts().all).GetCodeText(code);
}

void SetText(OrNull<LStrHandle*> to, const std::string& text) { OrThrow(SetLStrHandleText(to, text.data(), int32_t(text.size()))); }

std::string TextOf(OrNull<LStrHandle> text) { return {reinterpret_cast<const char*>(LHStrBuf(text)), size_t(LHStrLen(text))}; }

}  // namespace

std::vector<PathRef> ErrorFolders()
{
    std::vector<PathRef> bases{ResourceErrorsFolder()};
    if (gAddErrorFolders)
        gAddErrorFolders(&bases);
    const std::string language = LanguageFolder();
    std::vector<PathRef> folders;
    for (const PathRef& base : bases) {
        const auto below = [&](const std::string& name) {
            PathRef folder = base;
            if (folder.IsValid())
                folder.Append(name);
            return folder;
        };
        // The order is that of rising precedence, on which AddErrorFiles relies. For English the
        // middle place stays empty; otherwise the same folder would be listed twice and each of
        // its files reported as ignored.
        folders.insert(folders.end(), {base, language == "English" ? PathRef() : below("English"), below(language)});
    }
    return folders;
}

static void CopyText(const std::string& from, PStr to)
{
    // The length byte of a Pascal string can't exceed 255, so of 300 characters the first 255 are
    // kept.
    if (from.size() > 255)
        DBG_REPORT(kDWarnInternal, "Error code text truncated when converting to PStr. Original LStr length=" << uint32_t(from.size()));
    StdStringToPStr(from.substr(0, 255), to);
}

bool GetErrorText(MgErr code, OrNull<PStr> text, OrNull<LStrHandle*> newHandle)
{
    // Both outputs are emptied first, so the caller finds no old text in them if the lookup fails.
    if (text)
        text[0] = 0;
    if (newHandle)
        *newHandle = nullptr;
    if (!text && !newHandle)
        return false;
    return CodeOf([&]() -> MgErr {
        const std::string found = OwnText(code);
        if (found.empty())
            return kNotFoundErr;
        // Creating the handle can throw, so it comes before the copy; after a failure `text` is
        // still empty.
        if (newHandle)
            SetText(newHandle, found);
        if (text)
            CopyText(found, text);
        return kNoErr;
    }) == kNoErr;
}

void GetErrorString(MgErr code, PStr text)
{
    if (!code) {
        text[0] = 0;
        return;
    }
    // Falls back in steps: the text of the code, the text for an unspecified error, and then the
    // constant, which needs no file. So a code other than 0 doesn't leave the caller without a
    // text.
    if (GetErrorText(code, text, nullptr) || GetErrorText(kUnspecifiedErr, text, nullptr))
        return;
    CToPStr(kUnlocalizedUnspecifiedErrStr, text);
    DBG_REPORT(kDWarnInternal, "Where is kJQE_Unspecified defined? Check quormex-errors.txt");
}

MgErr SetHostErrorTexts(const std::vector<HostErrorText>& texts)
{
    const ThMutexHolder hold(gErrorParseGuard);
    const MgErr err = CodeOf([&] {
        for (const HostErrorText& text : texts)
            Texts().all.SetCodeText(text.code, text.text);
    });
    // After success ParseErrorFiles returns at once, so no file's texts are appended to those of
    // the host. After a failure the cache may hold only some of the texts and is dropped whole.
    if (err)
        ForgetAll();
    else
        Texts().read = ErrorTexts::kAllRead;
    return err;
}

// -- For external code

int32_t GGetOneErrorCode(int32_t code, LStrHandle* text)
{
    if (!text)
        return 0;
    DSDisposeHandleAndClear(text);
    // Gives 1 only if a text that isn't empty was found and stored; a lack of memory gives 0, like
    // an unknown code.
    return WithAllTexts([&](const ErrorCodeCache& cache) {
        const std::string found = cache.GetCodeText(code);
        if (!found.empty())
            SetText(text, found);
        return int32_t(!found.empty());
    }, 0);
}
int32_t FQGetOneErrorCode(int32_t code, LStrHandle* text) { return GGetOneErrorCode(code, text); }

int32_t GValidateErrorCodes(int32_t firstCode)
{
    constexpr std::pair<int32_t, int32_t> kRanges[] = {{1, 125}, {1000, 1574}};
    // Returns the first code from firstCode on, within the ranges, for which hasText is false, or
    // 0 if there is none. Codes between the ranges are not checked.
    const auto firstWithout = [&](auto hasText) {
        for (const auto& [begin, end] : kRanges)
            for (int32_t code = std::max(begin, firstCode); code <= end; code++)
                if (!hasText(code))
                    return code;
        return 0;
    };
    // If no texts can be loaded, each code counts as missing, and the second argument is the
    // answer: a firstCode of 130 gives 1000, and 1600 gives 0.
    return WithAllTexts([&](const ErrorCodeCache& cache) { return firstWithout([&](int32_t code) { return cache.CountFamiliesWithCode(code) > 0; }); },
                        firstWithout([](int32_t) { return false; }));
}

int32_t GGetNumErrorFamilies(int32_t* count)
{
    if (!count) {
        DBG_REPORT(kDWarn, "numFamilies cannot be NULL");
        return 0;
    }
    return *count = WithAllTexts([](const ErrorCodeCache& cache) { return int32_t(cache.GetNumFamilies()); }, 0);
}

static bool IsThere(OrNull<const void*> handle, const char* name)
{
    // A handle points to a pointer, and both must be set. The warning puts a star before the name
    // if only the inner pointer is null.
    const bool isThere = handle && *static_cast<const void* const*>(handle);
    if (!isThere)
        DBG_REPORT(kDWarn, (handle ? "*" : "") << name << " cannot be NULL");
    return isThere;
}

// Returns how many entries fit in both arrays. Reports an error if none does.
static int32_t RoomOf(int32_t a, int32_t b)
{
    if (a < 1 || b < 1)
        DBG_REPORT(kDWarn, "Unallocated array handles");
    else if (a != b)
        DBG_REPORT(kDWarn, "Array handles have different sizes");
    else
        return a;
    return 0;
}

int32_t GGetAllErrorFamilies(LStrArrayHandle namesWithRoom, LStrArrayHandle displayNamesWithRoom)
{
    if (!IsThere(namesWithRoom, "familyNames") || !IsThere(displayNamesWithRoom, "familyDisplayNames"))
        return 0;
    const int32_t room = RoomOf((*namesWithRoom)->count, (*displayNamesWithRoom)->count);
    return !room ? 0 : WithAllTexts([&](const ErrorCodeCache& cache) {
        const std::vector<std::string> display = cache.GetFamilyDisplayNames();
        // Families that don't fit are left out without an error: with 5 families and room for 3,
        // three are stored and the result is still 1. Elements beyond the last family keep their
        // values.
        for (int32_t i = 0; i < std::min(room, int32_t(display.size())); i++) {
            SetText(&(*displayNamesWithRoom)->elements[i], display[i]);
            SetText(&(*namesWithRoom)->elements[i], cache.GetFamilyName(display[i]));
        }
        return 1;
    }, 0);
}

void GGetNumErrorCodesInFamily(LStrHandle family, int32_t* count)
{
    // If an argument is missing, *count is not written at all, whereas a failure to load the texts
    // sets it to 0.
    if (!count)
        DBG_REPORT(kDWarn, "numCodes cannot be NULL");
    else if (IsThere(family, "inputFamilyName"))
        *count = WithAllTexts([&](const ErrorCodeCache& cache) { return int32_t(cache.GetCodesInFamily(TextOf(family)).size()); }, 0);
}

int32_t GGetErrorCodes(LStrHandle family, Int32ArrayHandle codesWithRoom, LStrArrayHandle textsWithRoom)
{
    if (!IsThere(family, "inputFamilyName") || !IsThere(codesWithRoom, "ecArray") || !IsThere(textsWithRoom, "errMsgArray"))
        return 0;
    const int32_t room = RoomOf((*codesWithRoom)->count, (*textsWithRoom)->count);
    return !room ? 0 : WithAllTexts([&](const ErrorCodeCache& cache) {
        const ErrorCodeCache::CodeTexts found = cache.GetCodesInFamily(TextOf(family));
        // The same index in both arrays belongs to one code. Codes beyond the room are left out,
        // as in GGetAllErrorFamilies.
        for (int32_t i = 0; i < std::min(room, int32_t(found.size())); i++) {
            (*codesWithRoom)->elements[i] = found[i].first;
            SetText(&(*textsWithRoom)->elements[i], found[i].second);
        }
        return 1;
    }, 0);
}

// -- The service

namespace {

class JQErrorsService final : public BasicService {
public:
    JQErrorsService() : BasicService("JQErrors", {}) {}
    MgErr Init() override
    {
        // The guard has to exist before the function is registered, because a call can take it
        // from then on.
        if (const MgErr err = ThMutexCreate(&gErrorParseGuard, "gErrorParseGuard"))
            return err;
        fq::hyx::jq::SetErrorTextProc(GGetOneErrorCode);
        return kNoErr;
    }
    MgErr Uninit() override
    {
        // Undoes Init in reverse order: the function is withdrawn before the texts and the guard
        // it uses go away.
        fq::hyx::jq::SetErrorTextProc(nullptr);
        ForgetAll();
        // ForgetAll doesn't touch this copy, so it is cleared here together with its flag. With
        // the flag still set, a later lookup would search an empty cache.
        Texts().ownOnly.Clear();
        Texts().ownOnlyRead = false;
        ThMutexDestroy(std::exchange(gErrorParseGuard, nullptr));
        return kNoErr;
    }
};

}  // namespace

IServiceObject* GetJQErrorsService()
{
    static JQErrorsService service;
    return &service;
}
