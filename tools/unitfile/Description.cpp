#include "unitfile/Description.h"
#include "objects/JQObjClasses.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDFunction.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"
#include "unitfile/LinkRecords.h"
#include <algorithm>
#include <cctype>
#include <map>
#include <set>
#include <sstream>
#include <stdexcept>

template <class Choose> static std::vector<UnitDatum> Select(const std::vector<UnitDatum>& data, Choose choose)
{
    std::vector<UnitDatum> selected;
    std::ranges::copy_if(data, std::back_inserter(selected), choose);
    return selected;
}

std::vector<UnitDatum> UnitDescription::Terminals() const { return Select(data, [](const UnitDatum& datum) { return datum.IsTerminal(); }); }
std::vector<UnitDatum> UnitDescription::Kept() const { return Select(data, [](const UnitDatum& datum) { return !datum.IsTerminal(); }); }
std::vector<UnitDatum> UnitDescription::Wires() const { return Select(data, [](const UnitDatum& datum) { return datum.use == DatumUse::kWire; }); }

int32_t DispatchTerminal(const std::vector<UnitDatum>& terminals, const std::string& library)
{
    for (size_t i = 0; i < terminals.size(); i++)
        if (terminals[i].use == DatumUse::kInput && terminals[i].type.name == library)
            return i;
    return -1;
}

// In a class below these are of its own type: the value that says whose unit runs, and what a method gives back of it.
static bool IsOfOwnClass(const std::vector<UnitDatum>& terminals, int32_t dispatched, int32_t i)
{
    return i == dispatched || (dispatched >= 0 && terminals[i].use == DatumUse::kOutput && terminals[i].type.name == terminals[dispatched].type.name);
}

static std::string LabelOf(std::string name)
{
    std::replace(name.begin(), name.end(), '_', ' ');
    return name;
}

TDR TypeWithLabel(const UnitDatum& terminal) { return Labelled(terminal.type, LabelOf(terminal.name)); }

TDR StaticReference::TypeOfUnit() const { return calls ? pane : GetClassTD(kClassUnit); }

TDR UnitDescription::ConnectorPane() const
{
    if (!definition.file.empty())
        return definition.type.td;
    const std::vector<UnitDatum> terminals = kind == UnitKind::kGlobal ? std::vector<UnitDatum>() : Terminals();
    const int32_t dispatched = DispatchTerminal(terminals, library);
    TDWFunction pane(nullptr);
    for (int32_t i = 0; i < int32_t(terminals.size()); i++) {
        pane << TypeWithLabel(terminals[i]);
        const TerminalFlags flags = terminals[i].use == DatumUse::kOutput ? kTerminalOutput : kTerminalPlain;
        Check(pane.AppendTerminalFlags(IsOfOwnClass(terminals, dispatched, i) ? flags | kTerminalDynamicDispatch : flags));
    }
    return TDRFunction(pane);
}

namespace {

// Of a unit that others call or refer to, only what its terminals are matters.
class Reader {
public:
    Reader(const DescriptionText& textOf, std::vector<std::string> users) : m_textOf(textOf), m_users(std::move(users)) {}
    UnitDescription Read(const std::string& text);

private:
    UnitDescription ReadOther(const std::string& unit);
    DatumType TypeNamed(const std::string& name);
    DatumType UseDefinition(const std::string& unit);
    void ReadLine(std::istringstream& words);
    void ReadDatum(DatumUse use, std::istringstream& words, bool isChart = false);
    void ReadNode(std::istringstream& words);
    void ReadCall(std::istringstream& words);
    void ReadVariable(std::istringstream& words, UnitVariable::Kind kind);
    void ReadCluster(std::istringstream& words);
    void ReadDefinition(std::istringstream& words);
    void ReadKind(std::istringstream& words);
    UnitDatum ReadConstant(const std::string& name, const std::string& type, std::istringstream& words);
    void ReadTag(std::istringstream& words);
    void ReadClone(std::istringstream& words);
    void ReadGlobal(std::istringstream& words);
    void ReadFunction(std::istringstream& words);
    void ReadReference(std::istringstream& words);
    void ReadOtherLink(std::istringstream& words);
    bool ReadLink(const std::string& what, std::istringstream& words);
    void CheckFields() const;
    void CheckSubroutine() const;
    std::string NewName(std::istringstream& words);

    const DescriptionText& m_textOf;
    const std::vector<std::string> m_users;  // the units on whose behalf this one is read; none: it is read for itself
    UnitDescription m_unit;
    std::set<std::string> m_names, m_fields;
    std::map<std::string, DatumType> m_clusters;
};

std::string Reader::NewName(std::istringstream& words)
{
    std::string name;
    words >> name;
    bool good = !name.empty() && !std::isdigit(uint8_t(name[0]));
    for (uint8_t letter : name)
        good = good && (std::isalnum(letter) || letter == '_');
    if (!good)
        throw std::runtime_error("\"" + name + "\" is no name: letters, digits and _, as in C");
    if (!m_names.insert(name).second)
        throw std::runtime_error("there are two things called " + name);
    return name;
}

UnitDescription Reader::ReadOther(const std::string& unit)
{
    if (std::ranges::find(m_users, unit) != m_users.end())
        throw std::runtime_error("the terminals of \"" + unit + "\" refer to that unit itself");
    std::vector<std::string> users = m_users;
    users.push_back(unit);
    UnitDescription other = Reader(m_textOf, std::move(users)).Read(m_textOf(unit));
    for (const std::string& declaration : other.declarations)
        if (std::ranges::find(m_unit.declarations, declaration) == m_unit.declarations.end())
            m_unit.declarations.push_back(declaration);
    return other;
}

DatumType Reader::UseDefinition(const std::string& unit)
{
    const TypeDefinition definition = ReadOther(unit).definition;
    if (definition.file.empty())
        throw std::runtime_error("\"" + unit + "\" is no type definition");
    const auto isIt = [&](const TypeDefinition& other) { return other.file == definition.file && other.library == definition.library; };
    if (std::ranges::none_of(m_unit.definitions, isIt))
        m_unit.definitions.push_back(definition);
    return definition.type;
}

DatumType Reader::TypeNamed(const std::string& name)
{
    if (name.ends_with(".ctl"))
        return UseDefinition(name.substr(0, name.size() - 4));
    if (name.ends_with("[]"))
        return ArrayType(TypeNamed(name.substr(0, name.size() - 2)), 1);
    if (name.ends_with("[,]"))
        return ArrayType(TypeNamed(name.substr(0, name.size() - 3)), 2);
    if (name == "Strings")
        return TypeNamed("String[]");
    if (name.ends_with(".unit"))
        return UnitReferenceType(ReadOther(name.substr(0, name.size() - 5)).ConnectorPane());
    const auto cluster = m_clusters.find(name);
    return cluster != m_clusters.end() ? cluster->second : FindDatumType(name);
}

static bool CanBeDrawn(const TDR& type)
{
    if (!type.IsArrayOnly())
        return type.IsBasicNumeric();
    const TDRArray array(type);
    return array.GetNumDims() == 2 ? array.GetEltTD().IsBasicNumeric() : array.GetEltTD().IsAnalogWaveform();
}

void Reader::ReadDatum(DatumUse use, std::istringstream& words, bool isChart)
{
    const bool isTerminal = use == DatumUse::kInput || use == DatumUse::kOutput;
    const std::string name = NewName(words);
    if (!isTerminal && !m_users.empty())
        return;
    std::string type;
    words >> type >> std::ws;
    UnitDatum datum{use, name, TypeNamed(type), {}, isChart};
    std::getline(words, datum.value);
    while (!datum.value.empty() && std::isspace(uint8_t(datum.value.back())))
        datum.value.pop_back();
    if (!datum.value.empty())
        (void)FlatValue(datum.type, datum.value);  // throws for a bad one
    if (isTerminal && !datum.type.IsTerminal())
        throw std::runtime_error("a " + type + " can only be kept");
    if (isChart && !CanBeDrawn(datum.type.td))
        throw std::runtime_error("only numbers, tables of them and arrays of waveforms can be drawn");
    m_unit.data.push_back(std::move(datum));
}

void Reader::ReadNode(std::istringstream& words)
{
    UnitNode node{NewName(words), 0};
    std::string wire;
    if (words >> wire && m_users.empty()) {
        const std::vector<UnitDatum> wires = m_unit.Wires();
        const auto found = std::ranges::find(wires, wire, &UnitDatum::name);
        if (found == wires.end())
            throw std::runtime_error("there is no wire \"" + wire + "\" above");
        node.wire = found - wires.begin() + 1;
    }
    m_unit.nodes.push_back(node);
}

void Reader::ReadCluster(std::istringstream& words)
{
    const std::string name = NewName(words);
    std::vector<std::pair<std::string, DatumType>> fields;
    std::string field, type, declaration = "struct " + name + " { ";
    while (words >> field >> type) {
        fields.emplace_back(field, TypeNamed(type));
        declaration += fields.back().second.cType + " " + field + "; ";
        m_fields.insert(field);
    }
    if (fields.empty())
        throw std::runtime_error("a cluster needs fields, each with its name and type");
    m_clusters.emplace(name, ClusterType(name, fields));
    m_unit.declarations.push_back(declaration + "};\nARRAYS_OF(" + name + ", struct " + name + ")\n");
}

void Reader::ReadDefinition(std::istringstream& words)
{
    std::string type, file;
    if (!(words >> type >> file))
        throw std::runtime_error("a type definition of which type, in which file?");
    m_unit.definition = {file, m_unit.library, DefinedType(TypeNamed(type), m_unit.library, file)};
}

void Reader::ReadCall(std::istringstream& words)
{
    UnitCall call{NewName(words), {}, {}, {}, {}, false, false, false};
    if (!(words >> call.unit))
        throw std::runtime_error("which unit does it call?");
    for (std::string how; words >> how;) {
        if (how != "panel" && how != "inside")
            throw std::runtime_error("call it in which way? panel, inside, or nothing");
        (how == "panel" ? call.opensPanel : call.isInside) = true;
    }
    if (!m_users.empty())
        return;
    const UnitDescription callee = ReadOther(call.unit);
    if (callee.kind == UnitKind::kGlobal)
        throw std::runtime_error("a global unit has no code to call: its values need a line \"global\"");
    call.terminals = callee.Terminals();
    call.library = callee.library;
    call.pane = callee.ConnectorPane();
    call.isSubroutine = callee.isSubroutine;
    m_unit.calls.push_back(std::move(call));
}

void Reader::ReadVariable(std::istringstream& words, UnitVariable::Kind kind)
{
    const std::string name = NewName(words);
    std::string type, library, address;
    if (!(words >> type >> library))
        throw std::runtime_error("of which type, and in which library?");
    words >> address;
    const DatumType itsType = TypeNamed(type);
    if (!itsType.flat || !itsType.IsTerminal())
        throw std::runtime_error("a shared variable is a number or a Boolean");
    const bool isRelative = address == "relative";
    m_unit.variables.push_back({name, itsType, library, isRelative ? "" : address, kind, isRelative});
}

// -- Kinds of units, and what else they refer to

void Reader::ReadKind(std::istringstream& words)
{
    static const std::map<std::string, UnitKind> kKinds = {
        {"global", UnitKind::kGlobal}, {"subsystem", UnitKind::kSubsystem}, {"facade", UnitKind::kFacade}, {"statechart", UnitKind::kStatechart}, {"ladder", UnitKind::kLadder}};
    std::string name, type;
    words >> name;
    const auto found = kKinds.find(name);
    if (found == kKinds.end())
        throw std::runtime_error("which kind? global, subsystem, facade, statechart, ladder");
    m_unit.kind = found->second;
    if (m_unit.kind != UnitKind::kSubsystem || !(words >> type))
        return;
    m_unit.parameter = ReadConstant("parameter", type, words);
}

UnitDatum Reader::ReadConstant(const std::string& name, const std::string& type, std::istringstream& words)
{
    UnitDatum constant{DatumUse::kKeep, name, TypeNamed(type), {}};
    std::getline(words >> std::ws, constant.value);
    (void)FlatValue(constant.type, constant.value);  // throws for a bad one
    return constant;
}

void Reader::ReadTag(std::istringstream& words)
{
    std::string name, type;
    if (!(words >> name >> type))
        throw std::runtime_error("a tag has a name, a type and a value");
    m_unit.tags.push_back(ReadConstant(name, type, words));
}

void Reader::ReadGlobal(std::istringstream& words)
{
    UsedGlobal global{NewName(words), {}, {}, {}, {}};
    if (!(words >> global.unit))
        throw std::runtime_error("which unit holds the values?");
    if (!m_users.empty())
        return;
    const UnitDescription unit = ReadOther(global.unit);
    if (unit.kind != UnitKind::kGlobal)
        throw std::runtime_error("\"" + global.unit + "\" is no global unit");
    global.library = unit.library;
    global.values = unit.Terminals();
    global.pane = unit.ConnectorPane();
    m_unit.globals.push_back(std::move(global));
}

void Reader::ReadFunction(std::istringstream& words)
{
    static constexpr std::string_view kHelpers[] = {"reserve", "release", "stop"};
    OutsideFunction function{NewName(words), {}, {}, {}, {}};
    if (!(words >> function.library >> function.function))
        throw std::runtime_error("which function, of which library?");
    std::string word;
    while (words >> word) {
        const auto helper = std::ranges::find(kHelpers, word);
        if (helper == std::end(kHelpers))
            function.takes.push_back(TypeNamed(word));
        else if (!(words >> function.helpers[helper - kHelpers]))
            throw std::runtime_error("which function does it call to " + word + "?");
    }
    m_unit.functions.push_back(std::move(function));
}

void Reader::ReadReference(std::istringstream& words)
{
    StaticReference reference{NewName(words), {}, {}, {}, false};
    if (!(words >> reference.unit))
        throw std::runtime_error("to which unit?");
    if (std::string how; words >> how) {
        if (how != "call")
            throw std::runtime_error("refer to it for what? call, or nothing");
        reference.calls = true;
    }
    if (!m_users.empty())
        return;
    const UnitDescription unit = ReadOther(reference.unit);
    reference.library = unit.library;
    reference.pane = unit.ConnectorPane();
    m_unit.references.push_back(std::move(reference));
}

void Reader::ReadOtherLink(std::istringstream& words)
{
    OtherLink link;
    if (!(words >> link.kind >> link.target) || link.kind.size() != 4)
        throw std::runtime_error("of which kind, with four letters, and to what?");
    if (!m_users.empty())
        return;
    if (LeadsToUnit(link.kind)) {
        const UnitDescription unit = ReadOther(link.target);
        link.library = unit.library;
        link.pane = unit.ConnectorPane();
    }
    m_unit.otherLinks.push_back(std::move(link));
}

void Reader::ReadClone(std::istringstream& words)
{
    NumberedClone clone;
    if (!(words >> clone.number >> clone.caller >> clone.place))
        throw std::runtime_error("which number, for which unit, and for which of its places?");
    m_unit.clones.push_back(clone);
}

bool Reader::ReadLink(const std::string& what, std::istringstream& words)
{
    static const std::map<std::string, void (Reader::*)(std::istringstream&)> kLines = {
        {"kind", &Reader::ReadKind}, {"global", &Reader::ReadGlobal}, {"function", &Reader::ReadFunction}, {"refer", &Reader::ReadReference}, {"link", &Reader::ReadOtherLink},
        {"tag", &Reader::ReadTag}, {"clone", &Reader::ReadClone}};
    const auto found = kLines.find(what);
    if (found != kLines.end())
        (this->*found->second)(words);
    return found != kLines.end();
}

static Instances ReadInstances(std::istringstream& words)
{
    std::string how;
    words >> how;
    if (!how.empty() && how != "pool")
        throw std::runtime_error("reentrant in which way? pool, or nothing");
    return how.empty() ? Instances::kOneForEachCall : Instances::kPool;
}

static int32_t ReadPriority(std::istringstream& words)
{
    static constexpr std::string_view kNames[] = {"background", "normal", "high", "highest", "critical"};
    std::string name;
    words >> name;
    const auto found = std::ranges::find(kNames, name);
    if (found == std::end(kNames))
        throw std::runtime_error("which priority? background, normal, high, highest, critical");
    return int32_t(found - kNames);
}

void Reader::ReadLine(std::istringstream& words)
{
    std::string what;
    if (!(words >> what))
        return;
    if (what == "input")
        ReadDatum(DatumUse::kInput, words);
    else if (what == "output")
        ReadDatum(DatumUse::kOutput, words);
    else if (what == "keep")
        ReadDatum(DatumUse::kKeep, words);
    else if (what == "chart")
        ReadDatum(DatumUse::kOutput, words, true);
    else if (what == "wire")
        ReadDatum(DatumUse::kWire, words);
    else if (what == "node")
        ReadNode(words);
    else if (what == "probe")
        m_unit.kind = UnitKind::kProbe;
    else if (what == "codeless")
        m_unit.hasCode = false;
    else if (what == "paired")
        m_unit.hasPairedAddresses = true;
    else if (what == "numbered")
        m_unit.hasNumberedCalls = true;
    else if (what == "signature")
        m_unit.hasSignature = true;
    else if (what == "friend")
        words >> m_unit.friends.emplace_back();
    else if (what == "cluster")
        ReadCluster(words);
    else if (what == "clump")
        m_unit.clumps.push_back(NewName(words));
    else if (what == "call")
        ReadCall(words);
    else if (what == "variable")
        ReadVariable(words, UnitVariable::kValue);
    else if (what == "channel")
        ReadVariable(words, UnitVariable::kChannel);
    else if (what == "cell")
        ReadVariable(words, UnitVariable::kCell);
    else if (what == "fifo")
        ReadVariable(words, UnitVariable::kFifo);
    else if (what == "library")
        words >> m_unit.library;
    else if (what == "type")
        ReadDefinition(words);
    else if (what == "class")
        words >> m_unit.classes.emplace_back();
    else if (what == "reentrant")
        m_unit.instances = ReadInstances(words);
    else if (what == "subroutine")
        m_unit.isSubroutine = true;
    else if (what == "priority")
        m_unit.priority = ReadPriority(words);
    else if (!ReadLink(what, words))
        throw std::runtime_error("\"" + what + "\" is not known: input, output, chart, keep, cluster, clump, call, variable, channel, cell, fifo, wire, node, probe, library, class, type, "
                                                 "reentrant, subroutine, priority, kind, numbered, clone, paired, codeless, signature, tag, friend, global, function, refer, link");
}

// The code has kept values by their names alone.
void Reader::CheckFields() const
{
    for (const UnitDatum& kept : m_unit.Kept())
        if (m_fields.contains(kept.name))
            throw std::runtime_error("a field and a kept value are both called " + kept.name);
}

void Reader::CheckSubroutine() const
{
    const bool isPlain = m_unit.clumps.size() == 1 && m_unit.nodes.empty() && m_unit.instances != Instances::kPool;
    if (!isPlain || !std::ranges::all_of(m_unit.calls, [](const UnitCall& call) { return call.isSubroutine && !call.opensPanel; }))
        throw std::runtime_error("a subroutine has one clump, no nodes and no pool, and calls only other subroutines");
}

UnitDescription Reader::Read(const std::string& text)
{
    std::istringstream lines(text);
    std::string line;
    for (int number = 1; std::getline(lines, line); number++) {
        std::istringstream words(line.substr(0, line.find('#')));
        try {
            ReadLine(words);
        } catch (const std::runtime_error& error) {
            throw std::runtime_error("line " + std::to_string(number) + ": " + error.what());
        }
    }
    const bool neverRuns = m_unit.kind == UnitKind::kProbe || m_unit.kind == UnitKind::kGlobal || !m_unit.hasCode;
    if (m_unit.clumps.empty() && !neverRuns)
        throw std::runtime_error("a unit needs a clump: the code that runs");
    CheckFields();
    if (m_unit.isSubroutine)
        CheckSubroutine();
    if (m_unit.kind == UnitKind::kFacade && m_unit.instances == Instances::kOne)
        m_unit.instances = Instances::kOneForEachCall;
    // Methods come last: the linker knows whom the others call.
    std::ranges::stable_partition(m_unit.calls, [](const UnitCall& call) { return !call.IsDispatched(); });
    return std::move(m_unit);
}

}  // namespace

UnitDescription ReadDescription(const std::string& text, const DescriptionText& textOf) { return Reader(textOf, {}).Read(text); }
