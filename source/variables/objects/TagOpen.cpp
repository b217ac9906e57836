/*
 * Opens variables and engines by address, and finds out which class an address names. Each
 * exported opener passes its class name to TagOpenForClass, which parses the address, finds the
 * feature pack that the URL asks for, lets it open the object, and registers the result in the
 * refnum table for objects or for engines. The leaf class query asks the pack as well but opens
 * nothing; without a scheme in the address it takes the one of the class or tries several. The
 * remaining functions map classes to schemes.
 */
#include "variables/objects/TagOpen.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/memory/AutoDeletor.h"
#include "objects/RefObject.h"
#include "text/strings/StringUtils.h"
#include "types/core/TypeAt.h"
#include "types/kinds/refnums/TDRefnum.h"
#include "variables/VariableManager.h"
#include "variables/addresses/MachineNames.h"
#include "variables/objects/CallbackStatus.h"
#include "variables/objects/VariableClasses.h"

using namespace fq::variable;
using namespace fq::variable::dynamic;
namespace hyx = fq::hyx;

// Returns null if no pack can open the address; the status has then failed.
static const IVarTypeFeaturePack* PackOf(const URL& url, JQStatus& status)
{
    // The URL itself names the pack. A pack that exists but offers no variable types counts as
    // missing.
    const SmartPtr<IFeaturePack> pack = VariableManager::instance().findFeaturePack(url.featurePackName(), true);
    const IVarTypeFeaturePack* const opener = pack ? pack->iVarTypeFP() : nullptr;  // the manager keeps the pack alive
    if (!opener)
        status.raise(kUnspecifiedErr);
    return opener;
}

// -- Opening

// Gives the opened object a refnum. Raises kOtherClassErr if its class isn't `ancestor` or derived from that.
template <class Opened> static void Register(const SmartPtr<Opened>& opened, const std::string& className, const std::string& ancestor,
                                             OpenRefnums<Opened>* refnums, uint32_t* refnum, JQStatus& status)
{
    // Must come before the class check. The caller passes "" as the class name of a null object,
    // which would otherwise be reported as kOtherClassErr.
    if (!opened)
        return status.raise(kUnspecifiedErr);
    // Checked before a refnum is given, so an object of the wrong class never gets into the table.
    if (!ClassNameIsKindOf(className, ancestor))
        return status.raise(kOtherClassErr);
    GiveRefnum(*refnums, opened, refnum, status);
}

static std::unique_ptr<URL> AddressForClass(const std::string& text, const std::string& className, JQStatus& status)
{
    // Null if the class isn't tied to one scheme. The address then has to bring its own, and the
    // comparison below is skipped.
    const char16_t* const scheme = SchemeForClassName(className);
    std::unique_ptr<URL> url = createURL(hyx::WString(text.data(), text.size()), status, scheme);
    if (url && scheme && url->schemeText() != scheme)
        status.raise(kOtherClassErr);
    // Without a pack name, PackOf would have nothing to search for. The URL is still returned
    // after an error, so callers have to look at the status and not only at the pointer.
    if (url && !*url->featurePackName()) {
        DBG_REPORT(kDWarn, "URL for tag name doesn't support a feature pack.  Resolve should have failed previous to this.");
        status.raise(kUnspecifiedErr);
    }
    return url;
}

static MgErr TagOpenForClass(const char* className, OrNull<LStrHandle> leafClass, OrNull<LStrHandle> address, uint32_t* refnum)
{
    return StatusOf([&](JQStatus& status) {
        const std::string text = StdStringFromLStr(address), leaf = StdStringFromLStr(leafClass);
        const std::unique_ptr<URL> url = AddressForClass(text, className, status);
        // The status is tested first because url may be null after a failure.
        const IVarTypeFeaturePack* const pack = status.failed() ? nullptr : PackOf(*url, status);
        if (!pack)
            return;
        // The requested class, not the address, decides between the engine and the object branch,
        // and with it which refnum table is used.
        if (ClassNameIsKindOf(className, variableEngineClassName)) {
            const SmartPtr<IEngine> engine = pack->openEngine(url.get(), leaf, className, status);
            // Skipped after a failure, to keep the pack's own error. If the pack returns null
            // without an error, Register raises one.
            if (!status.failed())
                Register(engine, engine ? engine->omEngineClassName(status) : "", className, &gEngineRefnumMap, refnum, status);
        } else {
            const SmartPtr<IObject> object = pack->open(url.get(), leaf, className, status);
            if (!status.failed())
                Register(object, object ? object->omClassName(status) : "", className, &gRefnumMap, refnum, status);
        }
    });
}

// The class name is used twice, as part of the function's name and, through #name, as the text
// given to TagOpenForClass. A name in the class list must therefore be spelled exactly like the
// class. The proxied variant below differs only in its signature and ignores the CProxyArgs.
#define DEFINE_OPENER(name)                                                                                                                         \
    MgErr fq_variable_dynamic_##name##_TagOpen(const LStrHandle*, LStrHandle leafClass, LStrHandle address, uint32_t* refnum, const uint32_t*) \
    {                                                                                                                                               \
        return TagOpenForClass(#name, leafClass, address, refnum);                                                                                  \
    }
OPENED_CLASSES(DEFINE_OPENER)
#undef DEFINE_OPENER

#define DEFINE_OPENER(name)                                                                                                               \
    MgErr fq_variable_dynamic_##name##_TagOpenProxied(const LStrHandle*, LStrHandle leafClass, LStrHandle address, const CProxyArgs*, \
                                                      uint32_t* refnum, const uint32_t*)                                                  \
    {                                                                                                                                     \
        return TagOpenForClass(#name, leafClass, address, refnum);                                                                        \
    }
PROXIED_CLASSES(DEFINE_OPENER)
#undef DEFINE_OPENER

// -- Which class an address names

namespace {

// The default values stand for "nothing found": both strings empty and not proxied.
struct Leaf {
    std::string className, address;
    bool isProxied = false;
};

}  // namespace

static Leaf ResolveTagLeafClass(const URL& url, const std::string& className, JQStatus& status)
{
    Leaf leaf;
    // The status may have failed before the call; the pack isn't asked then, and the empty leaf is
    // returned.
    const IVarTypeFeaturePack* const pack = status.failed() ? nullptr : PackOf(url, status);
    if (!pack)
        return leaf;
    pack->resolveURLAndGetLeafClassName(url, className, leaf.address, leaf.className, leaf.isProxied, status);
    // An empty class name means that the pack found nothing, and has to be told apart from a class
    // that exists but isn't of the requested kind.
    if (leaf.className.empty())
        status.raise(kUnspecifiedErr);
    else if (!ClassNameIsKindOf(leaf.className, className))
        status.raise(kOtherClassErr);
    // An empty address from the pack means that it resolved to nothing different, so the text of
    // the URL asked for is used.
    if (leaf.address.empty())
        leaf.address = hyx::String(url.text()).c_str();
    return leaf;
}

// Looks for the variable with each scheme. The first scheme without any error or warning counts, otherwise the last one if it gave only a
// warning. If there is no such variable, the status gets the first error.
static Leaf TrySchemes(const URL& url, const std::string& className, JQStatus& status)
{
    JQStatus failures;
    Leaf leaf;
    bool isFound = false;
    for (const char16_t* const scheme : {IO_URL::scheme, WSQ_URL::scheme}) {
        JQStatus attempt;
        const std::unique_ptr<URL> candidate = url.cloneWithNewScheme(scheme, attempt);
        // A scheme that can't be applied is passed over without recording its error.
        if (!candidate)
            continue;
        leaf = ResolveTagLeafClass(*candidate, className, attempt);
        // Overwritten by each attempt, along with leaf, so the two always belong together. If the
        // first scheme gives a warning and the second fails, this ends as false and the first
        // result is dropped.
        isFound = !attempt.failed();
        if (!attempt.code())
            break;
        failures.merge(attempt.code(), attempt.failed());
    }
    if (isFound)
        return leaf;
    status.merge(failures.code(), failures.failed());
    // Reached without a failure if no candidate could be made for either scheme, so an error of
    // its own is needed here.
    if (!status.failed())
        status.raise(kNoSchemeErr);
    return {};
}

static Leaf LeafOf(const URL& url, const std::string& className, JQStatus& status)
{
    // A scheme in the address has priority, even over the one of the class. ResolveTagLeafClass
    // then judges whether the class fits.
    if (!url.schemeText().empty())
        return ResolveTagLeafClass(url, className, status);
    const char16_t* const scheme = SchemeForClassName(className);
    if (!scheme)
        return TrySchemes(url, className, status);
    const std::unique_ptr<URL> whole = url.cloneWithNewScheme(scheme, status);
    return whole ? ResolveTagLeafClass(*whole, className, status) : Leaf();
}

MgErr fq_variable_dynamic_TagLeafClassForTag(const LStrHandle* address, LStrHandle className, const uint32_t*, LStrHandle* leafClass,
                                             LStrHandle* resolved, Bool32* isProxied)
{
    // Only these two outputs are tested for null; isProxied is written without a test.
    if (!leafClass || !resolved)
        return kArgErr;
    return StatusOf([&](JQStatus& status) {
        // Parsed without a default scheme, so that LeafOf can see whether the address had one.
        const std::unique_ptr<URL> given = createURL(StdStringFromLStr(*address), status);
        const std::unique_ptr<URL> url = given ? ResolveURLMachineAlias(*given, status) : nullptr;
        if (!url)
            return;
        const Leaf leaf = LeafOf(*url, StdStringFromLStr(className), status);
        *isProxied = leaf.isProxied;
        // On failure the two strings are left as they were, although *isProxied has been written
        // by then.
        if (status.failed())
            return;
        StdStringToLStr(leaf.className, leafClass);
        StdStringToLStr(leaf.address, resolved);
    });
}

// -- Schemes

void fq_variable_dynamic_FindSchemeForClass(const char* className, LStrHandle* scheme)
{
    (void)CodeOf([&] {
        const char16_t* const found = SchemeForClassName(className);
        // The colon is part of the result, so it can be put directly in front of an address. An
        // unknown class gives an empty string without a colon. The function returns nothing, so an
        // error while writing the string is dropped.
        StdStringToLStr(found ? WideToNarrowString(found) + ":" : "", scheme);
    });
}

MgErr GetVariableObjRef(RefObject** object, const DSTM* typeMap, uint32_t typeIndex)
{
    // Converts to false if the type at this index isn't a refnum, which is reported as a bad
    // argument.
    const TDRRefnum type(TypeAt(typeMap, int32_t(typeIndex)));
    if (!type) {
        DBG_REPORT(kDWarn, "Invalid arguments to GetVariableObjRef");
        return kArgErr;
    }
    const std::string scheme = SchemeForClassId(type.GetDAZu());
    if (scheme.empty()) {
        DBG_REPORT(kDWarn, "URL scheme match for variable type not found in ClassToSchemeMap");
        return kArgErr;
    }
    const AutoDSHandle<LStrHandle> name(NewLStrFromStdString(scheme + "://localhost"));
    return RefObjFindNoCreate(*name, object, type, gMyComputerJQContext);
}
