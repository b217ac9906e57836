/*
 * Checks and converts the stored attributes of network variables, and turns addresses into classes
 * and objects. The checks throw error codes, which validateAttributes catches and returns. To open
 * an item, its leaf class is found first, by asking for the list of its parent's items where the
 * address alone doesn't tell; open then has a short-lived engine create an object of that class.
 * Addresses with a port are turned away at each of these steps.
 */
#include "variables/network/NetworkPack.h"
#include "core/JQExcept.h"
#include "hyx/KavloURL.h"
#include "variables/network/NetworkObjects.h"
#include "variables/network/PubSubLibrary.h"
#include "variables/objects/VariableClasses.h"
#include "variables/packs/VariableDataType.h"
#include <algorithm>
#include <cstdlib>

namespace fq::variable {

using hyx::String;

// -- Attributes

namespace {

// Checks attributes. Each check throws the error's code.
class AttributeCheck {
public:
    explicit AttributeCheck(const Variable& variable) : m_variable(variable) {}

    void CheckBuffering() const
    {
        // Buffering is optional, so a missing attribute counts as False. One that is present must
        // still be a proper boolean.
        if (!Find("UseBuffering").found || !GetBoolean("UseBuffering", kNotABooleanErr))
            return;
        // Only sizes that are present are checked. Text without a leading number, such as "abc",
        // becomes 0 and is refused like "0" and "-5".
        for (const char* const size : {"BuffSize", "ElemSize", "PointsPerWaveform"})
            if (const AttributeLookup number = Find(size); number.found && std::atol(number.value.c_str()) <= 0)
                OrThrow(kBadBufferErr);
    }

    void CheckBinding() const
    {
        // Unlike UseBuffering, this attribute must be present, and so must AccessType and
        // ProjectBinding once it is True.
        if (!GetBoolean("UseBinding", kNoBindingErr))
            return;
        const String access = Get("AccessType", kNoAccessErr);
        if (access != "read/write" && access != "read only" && access != "write only")
            OrThrow(kBadAccessErr);
        // A binding within the project is named by ProjectPath, which just has to contain
        // something. Any other needs a complete network address in URL.
        if (!GetBoolean("ProjectBinding", kNoBindingErr))
            CheckBoundAddress(Get("URL", kNoBoundAddressErr));
        else if (Get("ProjectPath", kNoBoundAddressErr).empty())
            OrThrow(kBadBoundAddressErr);
    }

    void CheckWriters() const
    {
        // Only the check matters here, not the value. A missing attribute is accepted.
        if (Find("SingleWriter").found)
            (void)GetBoolean("SingleWriter", kBadSingleWriterErr, kBadSingleWriterErr);
    }

private:
    AttributeLookup Find(const char* attribute) const { return GetFeaturePackAttribute(m_variable, NetworkFeaturePack::kName, attribute); }
    String Get(const char* attribute, VariableErr ifMissing) const
    {
        const AttributeLookup lookup = Find(attribute);
        if (!lookup.found)
            OrThrow(ifMissing);
        return lookup.value;
    }
    bool GetBoolean(const char* attribute, VariableErr ifMissing, VariableErr ifBad = kNotABooleanErr) const
    {
        const String value = Get(attribute, ifMissing);
        // The comparison is exact, so "true" and "1" are refused.
        if (value != "True" && value != "False")
            OrThrow(ifBad);
        return value == "True";
    }

    // Checks that the address names a machine, a process on it, and an item.
    static void CheckBoundAddress(const String& text)
    {
        if (text.empty())
            OrThrow(kNoBoundAddressErr);
        hyx::KavloURL address;
        // The address is parsed into a temporary and swapped in, so a syntax error becomes a code
        // here and the caller sees kBadBoundAddressErr instead of the parser's own error.
        const MgErr syntax = CodeOf([&] { hyx::KavloURL(hyx::WString(text)).swap(address); });
        // A machine and a process alone give size 2 and are refused; with an item it is 3 or more.
        if (syntax || address.getKind() != hyx::KavloURL::kNetwork || address.size() <= 2)
            OrThrow(kBadBoundAddressErr);
    }

    // Only a reference, so the check must not outlive the variable.
    const Variable& m_variable;
};

}  // namespace

bool NetworkFeaturePack::validateAttributes(const Variable& variable, int32_t& error) const
{
    // The first check that throws ends the others, so error gets one code. It is left untouched if
    // all succeed.
    const MgErr err = CodeOf([&] {
        const AttributeCheck check(variable);
        check.CheckBuffering();
        check.CheckBinding();
        check.CheckWriters();
    });
    if (err)
        error = err;
    return !err;
}

// In old versions the names of a waveform's two sizes were exchanged.
void NetworkFeaturePack::mutateVariableAttributes(uint32_t version, Variable* variable) const
{
    constexpr uint32_t kLastWithOtherNames = 0x08102027;
    // The named version itself still has the exchanged names, so it is converted too. The version
    // must be the one the variable was saved with, because a second swap would undo the first.
    if (version > kLastWithOtherNames)
        return;
    const VariableDataType type = ClassifyVariableDataType(GetVariableDataType(*variable));
    if (!type.isArray && type.waveformKind)
        SwapAttributes(variable, kName, "ElemSize", "PointsPerWaveform");
}

// -- Addresses

// Returns the class of the item as the list of its parent's items has it, or an empty text if the item isn't there.
static std::string ClassOfItem(const WSQ_URL& url, const WSQ_URL& parent, JQStatus& status)
{
    const String name(url.lastSegment());
    const std::vector<PubSubChild> items = ListPubSubChildren(parent.kavloURLStr(false), status);
    const auto found = std::ranges::find(items, name.c_str(), &PubSubChild::name);
    if (found == items.end())
        return "";
    const bool isContainer = found->kind == PubSubItem::kProcess || found->kind == PubSubItem::kFolder;
    // An item of an unknown kind gives an empty text, just like a missing one.
    return isContainer ? dynamic::variableContainerClassName : found->kind == PubSubItem::kVariable ? dynamic::networkVariableClassName : "";
}

static std::string LeafClassOf(const URL& url, const std::string& className, JQStatus& status)
{
    const std::unique_ptr<URL> parent = url.parent();
    if (!parent && dynamic::AsksForKindOf(className, dynamic::networkVariableEngineClassName))
        return dynamic::networkVariableEngineClassName;
    if (!parent || parent->pathKind() == URL::kNoPath)
        return dynamic::variableContainerClassName;
    // The casts aren't checked at run time, so both addresses must be WSQ_URL objects.
    return ClassOfItem(static_cast<const WSQ_URL&>(url), static_cast<const WSQ_URL&>(*parent), status);
}

void NetworkFeaturePack::resolveURLAndGetLeafClassName(const URL& url, const std::string& classNameOrAny, std::string& urlText, std::string& leafClassName,
                                                       bool& isProxied, JQStatus& status) const
{
    // On this way out the three results keep what the caller put in them.
    if (status.failed() || url.hasPort())
        return;
    leafClassName = LeafClassOf(url, classNameOrAny, status);
    urlText = url.normalizedURLStr(false);
    isProxied = false;
}

// -- Opening

static SmartPtr<dynamic::NetworkEngine> MakeEngine(const URL& url, JQStatus& status)
{
    if (status.failed() || url.hasPort())
        return nullptr;
    // The engine keeps only the machine part of the address, and init with null makes it use that.
    // If init fails, the smart pointer releases the engine.
    SmartPtr<dynamic::NetworkEngine> engine(new dynamic::NetworkEngine(url));
    return engine->init(nullptr, dynamic::networkVariableEngineClassName, status) ? engine : nullptr;
}

SmartPtr<dynamic::IObject> NetworkFeaturePack::open(const URL* url, const std::string& className, const char*, JQStatus& status) const
{
    // The url must not be null. The engine is needed only for this call, and gets the full address
    // again to create the object.
    const SmartPtr<dynamic::NetworkEngine> engine = MakeEngine(*url, status);
    return engine ? engine->open(*url, className, status) : nullptr;
}

SmartPtr<dynamic::IEngine> NetworkFeaturePack::openEngine(const URL* url, const std::string&, const char*, JQStatus& status) const
{
    return MakeEngine(*url, status).get();
}

}  // namespace fq::variable
