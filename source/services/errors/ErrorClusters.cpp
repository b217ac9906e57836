/*
 * Fills error clusters and finds the texts that go into them. The SetErrorIOClust functions all
 * end in Set, and differ mainly in the function they give it to make the base text. Set writes
 * status and code, tells observers, and only then has the text made and stored: base text, chain
 * of callers, appended information. ErrorOutOccurred instead passes an error that no node receives
 * to the client as an event, and may make the clump wait. GetDiagramNameString looks up the names
 * of nodes in resources.
 */
#include "services/errors/ErrorClusters.h"
#include "components/IJQMain.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "exec/calls/Callers.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/systems/ExecObserver.h"
#include "exec/systems/ExecThreadLoop.h"
#include "files/resources/ResourceManager.h"
#include "headless/AppSwitches.h"
#include "text/strings/StringUtils.h"
#include "units/Gexon.h"
#include "units/NewUnits.h"
#include <algorithm>
#include <cstring>
#include <optional>
#include <string>

// -- Marks in source texts

static constexpr const char* kTags[] = {"", "<ERR>", "<APPEND>", "<OBJ>"};
// Has to stay the position of the append tag in kTags.
static constexpr int32_t kAppendTag = 2;

const char* GetErrorStringTag(int32_t index) { return kTags[std::clamp(index, 0, int32_t(std::size(kTags)) - 1)]; }

int32_t FindErrorStringTag(std::string_view text)
{
    // Only the stretch from the first '<' to the next '>' is compared with the tags.
    const size_t begin = text.find('<'), end = begin == text.npos ? text.npos : text.find('>', begin);
    if (end == text.npos)
        return 0;
    const std::string_view found = text.substr(begin, end + 1 - begin);
    // Stops before entry 0, which is the empty text and means that no tag was found.
    for (int32_t i = int32_t(std::size(kTags)) - 1; i > 0; --i)
        if (!PtrLenStrCaseCmp(found.data(), int32_t(found.size()), kTags[i], int32_t(strlen(kTags[i]))))
            return i;
    return 0;
}

// -- The source text

using Source = std::optional<std::string>;

// The view points into the handle's memory, so it must not be used after the handle is resized or
// disposed of.
static std::string_view ViewOf(OrNull<LStrHandle> text) { return {reinterpret_cast<const char*>(LHStrBuf(text)), size_t(LHStrLen(text))}; }
// The first byte of a Pascal string is its length: the bytes 3, 'a', 'b', 'c' give "abc".
static std::string_view ViewOf(ConstPStr text) { return {reinterpret_cast<const char*>(text + 1), text[0]}; }

static std::string_view SourceView(ErrorSourceKind kind, OrNull<const void*> source)
{
    // A null source becomes kind 0, which no case matches, so the casts below never see a null
    // pointer.
    switch (source ? kind : 0) {
    case kErrSourceLStr: return ViewOf(static_cast<LStrHandle>(const_cast<void*>(source)));
    case kErrSourceCStr: return static_cast<const char*>(source);
    case kErrSourcePStr: return ViewOf(static_cast<ConstPStr>(source));
    }
    return {};
}

static std::string NamesOfCallers(DSHeader* header)
{
    LStrArrayHandle names = nullptr;
    std::string chain;
    // The array of names belongs to this function, which empties it below even if the call failed.
    const MgErr err = GetCallChain(header, reinterpret_cast<UHandle*>(&names), nullptr, nullptr);
    // Three names A, B and C give "A->B->C". After an error the chain stays empty, and the caller
    // then adds nothing to the source.
    for (int32_t i = 0; !err && names && i < (*names)->count; i++)
        (chain += i ? "->" : "") += ViewOf((*names)->elements[i]);
    (void)LStrArrayResize(&names, 0);  // (void): shrinking to nothing cannot fail
    return chain;
}

// Both texts come from the application's resources, if there are any.
static std::string WithCallers(std::string source, const std::string& chain)
{
    constexpr int32_t kChainTexts = 10008;
    constexpr std::string_view kPlace = "%P";
    // Text 2 of the list stands in for an empty source. If it can't be read either, the chain
    // alone is the text.
    if (source.empty() && RGetIndStringToStdString(gRsrcFiles[0], &source, kChainTexts, 2))
        return chain;
    std::string format;
    const MgErr err = RGetIndStringToStdString(gRsrcFiles[0], &format, kChainTexts, 1);
    // The format needs two places, the first for the source and the second for the chain. The
    // search for the second starts behind the first; with fewer than two, the plain form below is
    // used.
    const size_t first = format.find(kPlace), second = first == format.npos ? first : format.find(kPlace, first + kPlace.size());
    if (err || second == format.npos)
        return source + ":  " + chain;
    // The second place is filled first, because filling the first would shift the second. For "%P
    // at %P", with places at 0 and 6, source "Add" and chain "A->B", the steps give "%P at A->B"
    // and then "Add at A->B".
    return format.replace(second, kPlace.size(), chain).replace(first, kPlace.size(), source);
}

static std::string FullSource(std::string_view source, OrNull<LStrHandle> appendInfo, OrNull<DSHeader*> header)
{
    std::string text(source);
    if (const std::string chain = header ? NamesOfCallers(header) : ""; !chain.empty())
        text = WithCallers(std::move(text), chain);
    // Information that already contains a tag is only put on a new line. Other information gets
    // the append tag before the line break, so that a reader can tell it from the source.
    if (const std::string_view info = ViewOf(appendInfo); !info.empty())
        ((text += FindErrorStringTag(info) ? "" : kTags[kAppendTag]) += '\n') += info;
    return text;
}

// If there is no memory for the whole text, stores as much of it as the old one's memory holds: keeping the old text would describe another
// error.
static MgErr StoreSource(ErrorIOClust* cluster, std::string_view source, OrNull<LStrHandle> appendInfo, OrNull<DSHeader*> header)
{
    // The text is complete before the cluster's handle is touched, because `source` may be a view
    // of that same handle. CodeOf turns an exception, such as one for lack of memory, into an
    // error code.
    const MgErr err = CodeOf([&] {
        const std::string text = FullSource(source, appendInfo, header);
        return SetLStrHandleText(&cluster->source, text.data(), int32_t(text.size()));
    });
    if (err && cluster->source) {
        // Needs no new memory: the bare source, without callers or information, is cut to the old
        // length. If the old text had 5 characters, "Read file" becomes "Read ". The move allows
        // for a source that lies in the same memory.
        const int32_t length = std::min(LHStrLen(cluster->source), int32_t(source.size()));
        if (length)
            memmove((*cluster->source)->str, source.data(), length);
        (*cluster->source)->cnt = length;
    }
    return err;
}

// The program has to see that there is an error even if there is no memory for its text, so the text is made last.
template <class MakeSource> static MgErr Set(ErrorIOClust* cluster, int32_t status, int32_t code, MakeSource makeSource,
                                             OrNull<LStrHandle> appendInfo, OrNull<DSHeader*> header, int32_t extra)
{
    // Without a cluster nothing is made and observers aren't told, yet the caller gets no error.
    if (!cluster) {
        DBG_REPORT(kDWarn, "NULL error cluster");
        return kNoErr;
    }
    // Any status other than 0 is stored as 1.
    cluster->status = status != 0;
    cluster->code = code;
    if (status && header)
        TellObservers(&IExecutionObserver::ErrorIO, header, code, extra);
    // Has the type that makeSource returns, a view or a string. It is declared outside the lambda
    // because StoreSource still needs it.
    decltype(makeSource()) source{};
    // If making the text fails, `source` stays empty and is stored all the same, so that the text
    // of an earlier error doesn't remain. The first failure is the one returned.
    const MgErr err = CodeOf([&] { source = makeSource(); });
    const MgErr storing = StoreSource(cluster, source, appendInfo, header);
    return err ? err : storing;
}

MgErr SetErrorIOClustWithAppendInfo(ErrorIOClust* cluster, Bool32 status, int32_t code, ErrorSourceKind sourceKind,
                                    OrNull<const void*> source, OrNull<LStrHandle> appendInfo, OrNull<DSHeader*> header, int32_t nodeOrNone)
{
    return Set(cluster, status, code, [=] { return SourceView(sourceKind, source); }, appendInfo, header, nodeOrNone);
}

// -- Errors that no program reads

constinit std::atomic<const DSHeader*> gErrorHandlerCall = nullptr;

static bool RunsForErrorHandler(OrNull<const DSHeader*> header)
{
    // Read once, so that the whole walk compares with the same call even if another thread changes
    // the variable.
    const DSHeader* const call = gErrorHandlerCall;
    // Climbs from the data space through its callers. It ends at the handler's call, which means
    // the error arose in or below it, or at null, which means it didn't.
    while (call && header && header != call)
        header = GetCallerDS(header, nullptr);
    return call && header;
}

static bool HasErrorsHandled(OrNull<const DSHeader*> header)
{
    // The unit is looked up only if a path for the default handler is set and there is a data
    // space. Otherwise it is null, and the error counts as not handled here.
    Gexon* const unit = gPathDefaultErrorHandlerKQ && header ? ExecUnits().RealKQ(header->unit) : nullptr;
    return unit && unit->m_persistFlags2 & kKQHandlesErrors && UseDefaultErrorHandling(unit) && !RunsForErrorHandler(header);
}

int32_t ErrorOutOccurred(OrNull<DSHeader*> header, OrNull<QElement*> clump, OrNull<const ErrorIOClust*> cluster, int32_t code, int32_t nameListIdOrNone,
                         int32_t node, Bool32 notify)
{
    // An error in the cluster takes precedence: with status 1 and code 7 there, and `code` 5, the
    // result is 7. With status 0 it is 5.
    const int32_t itsCode = cluster && cluster->status ? cluster->code : code;
    if (notify)
        TellObservers(&IExecutionObserver::ErrorIO, header, itsCode, node);
    if (!clump || !HasErrorsHandled(header))
        return 1;
    LeaveWakingToWait(clump);
    // Pointers fit into the event's 32-bit words, as the asserted cluster size of 12 leaves 4
    // bytes for a handle. The event carries the addresses of clump and cluster, not copies.
    const auto word = [](const void* pointer) { return uint32_t(reinterpret_cast<uintptr_t>(pointer)); };
    // If the event can't be posted, the result is 1, since nobody would then end the wait.
    return Component<IJQMain>::Get().PostUserEvent(kUnhandledErrorEvent, {uint32_t(itsCode), word(clump), word(cluster), uint32_t(nameListIdOrNone)}, 0) != kNoErr;
}

MgErr SetErrorIOClust(ErrorIOClust* cluster, Bool32 status, int32_t code, ErrorSourceKind sourceKind, OrNull<const void*> source,
                      OrNull<DSHeader*> header, int32_t nodeOrNone)
{
    return SetErrorIOClustWithAppendInfo(cluster, status, code, sourceKind, source, nullptr, header, nodeOrNone);
}

// -- Errors with texts of the application

static std::string ListText(int32_t listId)
{
    std::string text;
    return RGetIndStringToStdString(gRsrcFiles[0], &text, listId, 1) ? std::string() : text;
}

static std::string ArgumentText(int32_t argument) { return " (arg " + std::to_string(argument) + ")"; }

static std::string ListTextWithArgument(int32_t listId, int32_t argument)
{
    // A missing text stays empty even if there is an argument number, so WithCallers can still put
    // its own text in place of it. "Bad value" with argument 2 gives "Bad value (arg 2)".
    const std::string text = ListText(listId);
    return text.empty() || !argument ? text : text + ArgumentText(argument);
}

MgErr SetErrorIOClustFromRsrc(ErrorIOClust* cluster, Bool32 status, int32_t code, int32_t listId, OrNull<DSHeader*> header, int32_t nodeOrNone)
{
    return Set(cluster, status, code, [=] { return ListText(listId); }, nullptr, header, nodeOrNone);
}

MgErr SetErrorIOClustWithArg(ErrorIOClust* cluster, Bool32 status, int32_t code, int32_t listId, int32_t argumentNumberOrNone,
                             OrNull<DSHeader*> header, int32_t nodeOrNone)
{
    // Negative numbers mean no argument. They become 0 here, because ListTextWithArgument would
    // print any other number.
    return Set(cluster, status, code, [=] { return ListTextWithArgument(listId, std::max(argumentNumberOrNone, 0)); }, nullptr, header, nodeOrNone);
}

MgErr SetErrorIOClustWithArgAndSrc(ErrorIOClust* cluster, Bool32 status, int32_t code, int32_t listId, int32_t argumentNumberOrNone,
                                   OrNull<LStrHandle> source, OrNull<DSHeader*> header, Bool32 listTextFirst, Bool32 hasName, OrNull<ConstPStr> name,
                                   int32_t nodeOrNone)
{
    // Without a source the name is left out too.
    if (!LHStrLen(source))
        return SetErrorIOClustWithArg(cluster, status, code, listId, argumentNumberOrNone, header, nodeOrNone);
    // With list text "Open", name "File", argument 2 and source "disk", the result is "Open File
    // (arg 2) disk", or "disk Open File (arg 2)" if the list text doesn't come first.
    const auto makeText = [=] {
        std::string text = ListText(listId);
        // Noted before the name is added: the argument number depends on the list text alone.
        const bool found = !text.empty();
        if (hasName && name)
            (text += ' ') += ViewOf(name);
        if (found && argumentNumberOrNone > 0)
            text += ArgumentText(argumentNumberOrNone);
        const std::string own(ViewOf(source));
        return listTextFirst ? text + ' ' + own : own + ' ' + text;
    };
    return Set(cluster, status, code, makeText, nullptr, header, nodeOrNone);
}

static MgErr SetWithInfo(ErrorIOClust* cluster, Bool32 status, int32_t code, int32_t listId, int32_t argument, OrNull<LStrHandle*> appendInfo,
                         OrNull<DSHeader*> header, int32_t extra)
{
    const auto makeText = [=] { return ListTextWithArgument(listId, argument); };
    const MgErr err = Set(cluster, status, code, makeText, appendInfo ? *appendInfo : nullptr, header, extra);
    // Comes after Set, which reads the information while it builds the text. It is disposed of
    // whatever Set returned, even if there was no cluster, so the caller must not use it again.
    if (appendInfo)
        DSDisposeHandleAndClear(appendInfo);
    return err;
}

MgErr SetErrorIOClustWithRsrcAndErrString(ErrorIOClust* cluster, Bool32 status, int32_t code, int32_t listId, OrNull<LStrHandle*> appendInfoGivenAway,
                                          OrNull<DSHeader*> header, int32_t nodeOrNone)
{
    return SetWithInfo(cluster, status, code, listId, 0, appendInfoGivenAway, header, nodeOrNone);
}

// These return where the parameters of a property node hold the additional information, and the number of the argument that failed.
static LStrHandle* InfoOf(OrNull<int32_t*> params) { return params ? reinterpret_cast<LStrHandle*>(&params[7]) : nullptr; }
static int32_t ArgumentOf(OrNull<const int32_t*> params) { return params ? params[15] : 0; }

MgErr SetErrorIOClustWithRsrcAndParamBlock(ErrorIOClust* cluster, Bool32 status, int32_t code, int32_t listId, OrNull<int32_t*> params,
                                           OrNull<DSHeader*> header, int32_t nodeOrNone)
{
    // Passes 0 as the argument, so word 15 isn't read here, unlike in SetErrorIOClustForPropNode.
    return SetWithInfo(cluster, status, code, listId, 0, InfoOf(params), header, nodeOrNone);
}

MgErr SetErrorIOClustForPropNode(ErrorIOClust* cluster, Bool32 status, int32_t code, int32_t listId, OrNull<int32_t*> params,
                                 OrNull<DSHeader*> header, int32_t nodeOrNone)
{
    return SetWithInfo(cluster, status, code, listId, ArgumentOf(params), InfoOf(params), header, nodeOrNone);
}

// -- Names of nodes

static MgErr GetName(int32_t rsrcFile, int32_t listId, int32_t index, _ResourceType type, std::string* name)
{
    // Points to the resource's own text, which is copied at once. A failed lookup leaves `name`
    // empty, and the callers test for that.
    ConstPStr found = nullptr;
    const MgErr err = RGetIndStringPtr(rsrcFile, &found, listId, index, type);
    *name = !err && found ? std::string(ViewOf(found)) : std::string();
    return err;
}

static std::string BothNames(const std::string& user, const std::string& data, int32_t listId, int32_t index)
{
    if (user.empty())
        DBG_REPORT(kDWarn, "GetDiagramNameString(" << listId << ", " << index << "): no user name!");
    if (data.empty())
        DBG_REPORT(kDWarn, "GetDiagramNameString(" << listId << ", " << index << "): no data name!");
    const std::string shown = user.empty() ? "???" : user;
    // User name "Add" and data name "sum" give "Add", a line break and "[sum]". A data name that
    // is empty or the same adds nothing.
    return data.empty() || data == user ? shown : shown + "\n[" + data + "]";
}

MgErr GetDiagramNameString(int32_t rsrcFileRef, int32_t listId, int32_t number, PStr name, DiagramNameMode mode)
{
    constexpr _ResourceType kUserNames = MakeQuadChar("STR#"), kDataNames = MakeQuadChar("DNm#");
    // Gives the caller a valid empty string even if the mode is out of range.
    name[0] = 0;
    if (mode < kDataName || mode > kBothNames)
        return kNoErr;
    std::string user, data;
    // The user name is read in every mode, because it replaces a missing data name.
    MgErr err = GetName(rsrcFileRef, listId, number, kUserNames, &user);
    // A data name that was found cancels the error of a missing user name. If it is missing, the
    // result of the user name's lookup stands.
    if (mode != kUserName && !GetName(rsrcFileRef, listId, number, kDataNames, &data))
        err = kNoErr;
    else if (mode == kDataName)
        DBG_REPORT(kDWarn, "Missing data name 'DNm#'(" << listId << ")[" << number << "]");
    const std::string text = mode == kBothNames ? BothNames(user, data, listId, number) : data.empty() ? user : data;
    StdStringToPStr(text, name);
    return mode == kBothNames ? kNoErr : err;
}
