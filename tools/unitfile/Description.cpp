/*
 * Turns the text of a unit's description into a UnitDescription and derives the connector pane and
 * the buffer flags from it. Read takes the text line by line; the first word of a line selects a
 * reader method through kLines, and that method adds what it finds to m_unit. Lines take effect at
 * once, so a type, wire, terminal or kept value must be declared above the line that names it.
 * When a line needs another unit, ReadOther reads that unit's text with a nested Reader whose
 * m_users isn't empty, and many methods then stop early. Checks that depend on several lines
 * follow after the last line. Errors are std::runtime_error and gain line numbers and unit names
 * on their way out.
 */
#include "unitfile/Description.h"
#include "objects/JQObjClasses.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDFunction.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"
#include "unitfile/LinkRecords.h"
#include "unitfile/NumberTypes.h"
#include <algorithm>
#include <cctype>
#include <map>
#include <optional>
#include <set>
#include <sstream>
#include <stdexcept>
#include <string_view>

// Keeps the order of the declarations. Others rely on that: a place in the result of Terminals,
// Kept or Wires serves as the number of the datum.
template <class Choose> static std::vector<UnitDatum> Select(const std::vector<UnitDatum>& data, Choose choose)
{
    std::vector<UnitDatum> selected;
    std::ranges::copy_if(data, std::back_inserter(selected), choose);
    return selected;
}

// These lists are copies, so a change to one of their elements doesn't reach data. Code that wants
// to alter a terminal goes through Reader::TerminalNamed instead. The numbers in sharedInput count
// places in Terminals(), OtherLink::kept counts places in Kept(), and UnitNode::wire counts places
// in Wires(), beginning with 1.
std::vector<UnitDatum> UnitDescription::Terminals() const { return Select(data, [](const UnitDatum& datum) { return datum.IsTerminal(); }); }
std::vector<UnitDatum> UnitDescription::Kept() const { return Select(data, [](const UnitDatum& datum) { return !datum.IsTerminal(); }); }
std::vector<UnitDatum> UnitDescription::Wires() const { return Select(data, [](const UnitDatum& datum) { return datum.use == DatumUse::kWire; }); }

// Finds the input whose value decides which method runs: the first input whose type has the name
// of the unit's library. Outputs of that type don't count. Returns -1 if there is no such input,
// and callers must expect that.
int32_t DispatchTerminal(const std::vector<UnitDatum>& terminals, const std::string& library)
{
    for (size_t i = 0; i < terminals.size(); i++)
        if (terminals[i].use == DatumUse::kInput && terminals[i].type.name == library)
            return i;
    return -1;
}

// Returns whether the terminal has the type of the method's own class, also in classes that inherit the method. This
// is true for the value whose class selects the unit that runs, and for outputs of the same type.
static bool IsOfOwnClass(const std::vector<UnitDatum>& terminals, int32_t dispatched, int32_t i)
{
    // The test for dispatched >= 0 comes before terminals[dispatched], because -1 would be no
    // valid index.
    return i == dispatched || (dispatched >= 0 && terminals[i].use == DatumUse::kOutput && terminals[i].type.name == terminals[dispatched].type.name);
}

// Names can't contain blanks, since CheckName allows just letters, digits and _. Labels can, so
// fill_level gets the label "fill level".
static std::string LabelOf(std::string name)
{
    std::replace(name.begin(), name.end(), '_', ' ');
    return name;
}

TDR TypeWithLabel(const UnitDatum& terminal) { return Labelled(terminal.type, LabelOf(terminal.name)); }

// Tells a caller whether the value that it passes at this terminal may be altered by the called
// unit: either a line "changes" says so, or an output uses the input's memory. The cast makes the
// number comparable with sharedInput, which is signed because a negative number means that nothing
// is shared.
bool UnitCall::LosesBuffer(uint32_t terminal) const
{
    return terminals[terminal].isChanged || std::ranges::find(terminals, int32_t(terminal), &UnitDatum::sharedInput) != terminals.end();
}

// Describes to the engine what a unit does with the memory of a terminal. The flags of an output
// that shares memory also contain the number of the input.
static TerminalFlags BufferFlags(const UnitDatum& terminal)
{
    if (terminal.use == DatumUse::kInput)
        return terminal.isChanged ? kTerminalStomped : kTerminalPlain;
    // The number of the input is simply combined with the flag bits: an output that uses the
    // memory of terminal 3 gets kTerminalOutput | kTerminalInplace | 3. This needs small numbers,
    // and ReadShares refuses those from 32 on.
    return terminal.sharedInput < 0 ? kTerminalOutput : kTerminalOutput | kTerminalInplace | TerminalFlags(terminal.sharedInput);
}

// A reference with the word "call" has the full connector pane in its type, so that the unit can
// be called through it. Without that word the general class of units is enough.
TDR StaticReference::TypeOfUnit() const { return calls ? pane : GetClassTD(kClassUnit); }

// Builds the type from the terminals in the order of their declaration, so moving an "input" or
// "output" line changes the pane. It reads the finished description: library, "changes" and
// "shares" all influence the flags, wherever their lines stand.
TDR UnitDescription::ConnectorPane() const
{
    // A unit with a line "type" stands for that type, so its descriptor takes the place of a
    // function type.
    if (!definition.file.empty())
        return definition.type.td;
    // The terminals of a global unit are its values, which others reach through a line "global".
    // They are no parameters, so its pane stays empty.
    const std::vector<UnitDatum> terminals = kind == UnitKind::kGlobal ? std::vector<UnitDatum>() : Terminals();
    const int32_t dispatched = DispatchTerminal(terminals, library);
    TDWFunction pane(nullptr);
    for (int32_t i = 0; i < int32_t(terminals.size()); i++) {
        pane << TypeWithLabel(terminals[i]);
        const TerminalFlags flags = BufferFlags(terminals[i]);
        // The flags must follow directly after their type, one set for each terminal. The input
        // that selects the method and outputs of the same class are marked for dispatch in
        // addition to their ordinary flags.
        Check(pane.AppendTerminalFlags(IsOfOwnClass(terminals, dispatched, i) ? flags | kTerminalDynamicDispatch : flags));
    }
    return TDRFunction(pane);
}

namespace {

// Reads descriptions of units. For a unit that another one calls or refers to, it keeps only the terminals.
class Reader {
public:
    // The reader stores a reference to textOf and no copy, so the function must live as long as
    // the reader. Nested readers get the same one.
    Reader(const DescriptionText& textOf, std::vector<std::string> users) : m_textOf(textOf), m_users(std::move(users)) {}
    // Can be used once for each Reader, because it moves the result out of m_unit at the end.
    UnitDescription Read(const std::string& text);

private:
    using LineReader = void (*)(Reader& reader, std::istringstream& words);
    // The values are plain function pointers, which works because the lambdas in the table capture
    // nothing. The keys refer to string literals, so they remain valid.
    static const std::map<std::string_view, LineReader> kLines;  // by the first word of the line

    UnitDescription ReadOther(const std::string& unit);
    DatumType TypeNamed(const std::string& name);
    DatumType UseDefinition(const std::string& unit);
    void ReadLine(std::istringstream& words);
    void ReadDatum(DatumUse use, std::istringstream& words, bool isChart = false);
    void ReadPanel(std::istringstream& words);
    void ReadClump(std::istringstream& words);
    void ReadEvents(std::istringstream& words);
    void ReadNode(std::istringstream& words);
    void ReadCall(std::istringstream& words);
    // The returned reference points into m_unit.data and becomes invalid when another datum is
    // appended. Without a use it accepts inputs and outputs.
    UnitDatum& TerminalNamed(std::istringstream& words, std::optional<DatumUse> use = {});
    void ReadShares(std::istringstream& words);
    void ReadCopied(std::istringstream& words);
    void ReadLocal(std::istringstream& words);
    void ReadVariable(std::istringstream& words, UnitVariable::Kind kind);
    void Declare(const DatumType& type);
    void DeclareAll(const std::vector<UnitDatum>& terminals);
    void AddType(DatumType type, const std::string& declaration);
    void ReadCluster(std::istringstream& words);
    void ReadEnum(std::istringstream& words);
    void ReadQuantity(std::istringstream& words);
    void ReadSession(std::istringstream& words);
    void ReadFixedPoint(std::istringstream& words);
    void ReadDefinition(std::istringstream& words);
    void ReadKind(std::istringstream& words);
    UnitDatum ReadConstant(const std::string& name, const std::string& type, std::istringstream& words);
    void ReadTag(std::istringstream& words);
    void ReadClone(std::istringstream& words);
    void ReadGlobal(std::istringstream& words);
    void ReadFunction(std::istringstream& words);
    void ReadReference(std::istringstream& words);
    void ReadOtherLink(std::istringstream& words);
    void CheckFields() const;
    void CheckPanelWays() const;
    void CheckSubroutine() const;
    std::string NewName(std::istringstream& words);

    const DescriptionText& m_textOf;
    const std::vector<std::string> m_users;  // the chain of units that refer to this one; empty for the unit that the tool makes
    // The result, which grows with each line that is read. Its options and lists can be incomplete
    // until Read has reached the end of the text.
    UnitDescription m_unit;
    // m_names has the names that NewName accepted; data, types, calls, clumps and others share it.
    // m_fields has the names of cluster fields, which may repeat between clusters and are compared
    // with the kept values at the end.
    std::set<std::string> m_names, m_fields;
    std::map<std::string, DatumType> m_ownTypes;  // types that the description defines
};

// Names end up in C code, so they must be valid there. A digit may come first if the caller puts
// something in front of the name, as ReadEnum does.
static void CheckName(const std::string& name, bool mayBeginWithDigit = false)
{
    // The test for an empty name comes first because name[0] would then be no letter. The
    // conversions to uint8_t are needed because the functions of cctype have undefined behaviour
    // for negative values, which a char beyond ASCII can have.
    bool good = !name.empty() && (mayBeginWithDigit || !std::isdigit(uint8_t(name[0])));
    for (uint8_t letter : name)
        good = good && (std::isalnum(letter) || letter == '_');
    if (!good)
        throw std::runtime_error("\"" + name + "\" can't be a name. Names consist of letters, digits and _, and begin with a letter");
}

// Reads the next word as a name that this description hasn't used yet. If the word is missing,
// name stays empty and CheckName throws. Nested readers register names as well, even for lines
// that they otherwise skip, so duplicates are found there too.
std::string Reader::NewName(std::istringstream& words)
{
    std::string name;
    words >> name;
    CheckName(name);
    if (!m_names.insert(name).second)
        throw std::runtime_error("the name " + name + " is already used in this file");
    return name;
}

// Reads the description of another unit with a reader of its own, and reads it anew at each use.
// The chain of users stops endless recursion: if a has a terminal of type b.unit and b one of type
// a.unit, the reader for b has the chain a, b and throws at a. Calls don't form such a circle,
// because ReadCall leaves before it gets here when m_users isn't empty.
UnitDescription Reader::ReadOther(const std::string& unit)
{
    if (std::ranges::find(m_users, unit) != m_users.end())
        throw std::runtime_error("the terminals of \"" + unit + "\" refer to that unit itself");
    std::vector<std::string> users = m_users;
    users.push_back(unit);
    // This stands outside the try block, so that an error from fetching the text isn't reported as
    // one within that text.
    const std::string text = m_textOf(unit);
    try {
        return Reader(m_textOf, std::move(users)).Read(text);
    } catch (const std::runtime_error& error) {
        throw std::runtime_error(unit + ".unit, " + error.what());
    }
}

// The descriptors are compared too because equal declarations don't prove equal types. For a
// quantity AddType writes just the name and the C type, so two quantities with different units of
// measure could have the same text.
static bool IsSame(const DatumType& a, const DatumType& b)
{
    return a.declaration == b.declaration && a.origin == b.origin && !a.td.CmpTD(b.td, kCmpInnerLabels | kCmpNoTypedefs);
}

// Makes a type known to the unit's code, behind those that it consists of. Several units may define the same one.
void Reader::Declare(const DatumType& type)
{
    // Parts come first because C must know a struct before another one contains it. The parts are
    // visited even if the type itself needs no declaration: for an array of clusters, this is how
    // the cluster gets declared.
    for (const std::vector<DatumType>* const parts : {&type.fields, &type.elements})
        for (const DatumType& part : *parts)
            Declare(part);
    // Searched after the recursion, because declaring the parts can enlarge m_unit.types and would
    // invalidate an earlier iterator.
    const auto known = std::ranges::find(m_unit.types, type.name, &DatumType::name);
    // An empty declaration means that C knows the type already. A type that is known and the same
    // is left alone, so repeated use declares it once.
    if (type.declaration.empty() || (known != m_unit.types.end() && IsSame(*known, type)))
        return;
    if (known != m_unit.types.end()) {
        // Sorting the two names makes the message independent of which type came first. It also
        // puts the empty name, which stands for the unit that the tool makes, into first, so just
        // that one needs the words "this file".
        const auto [first, second] = std::minmax(known->unit, type.unit);
        throw std::runtime_error("the type " + type.name + " isn't the same in " + (first.empty() ? "this file" : first + ".unit") + " and " + second + ".unit. Change or rename one");
    }
    m_unit.types.push_back(type);
}

void Reader::DeclareAll(const std::vector<UnitDatum>& terminals)
{
    for (const UnitDatum& terminal : terminals)
        Declare(terminal.type);
}

// Takes over a type that another description defines with its line "type". Besides the type
// itself, the unit keeps a record of the file that defines it.
DatumType Reader::UseDefinition(const std::string& unit)
{
    const TypeDefinition definition = ReadOther(unit).definition;
    if (definition.file.empty())
        throw std::runtime_error(unit + ".unit defines no type: it has no line \"type\"");
    // File and library together identify a definition. Using speed.ctl in three lines therefore
    // leaves one entry.
    const auto isIt = [&](const TypeDefinition& other) { return other.file == definition.file && other.library == definition.library; };
    if (std::ranges::none_of(m_unit.definitions, isIt))
        m_unit.definitions.push_back(definition);
    Declare(definition.type);
    return definition.type;
}

// Resolves a type name from the outside inwards, and calls itself for what is left. The last
// characters decide first: "Queue<DBL>[]" is an array of references, but "Queue<DBL[]>" is a
// reference to a queue of arrays. The word comes from an extraction with >>, so a type name can't
// contain blanks.
DatumType Reader::TypeNamed(const std::string& name)
{
    const auto upTo = [&](size_t place) { return name.substr(0, place); };
    // Returns what stands between the bracket at place and the last character. For "DBL[2,3]" the
    // size is 8 and place is 3, so it takes 3 characters from position 4: "2,3".
    const auto between = [&](size_t place) { return name.substr(place + 1, name.size() - place - 2); };
    if (name.ends_with(".ctl"))
        return UseDefinition(upTo(name.size() - 4));
    // The last bracket belongs to the outermost array, so rfind splits "DBL[2][]" into the element
    // "DBL[2]" and the empty sizes.
    if (const size_t bracket = name.rfind('['); name.ends_with("]") && bracket != name.npos)
        return ArrayType(TypeNamed(upTo(bracket)), between(bracket));
    // Here the first bracket is the outermost one: "Queue<Queue<DBL>>" becomes the kind "Queue"
    // and the element "Queue<DBL>".
    if (const size_t bracket = name.find('<'); name.ends_with(">") && bracket != name.npos)
        return ReferenceType(upTo(bracket), TypeNamed(between(bracket)));
    if (name.starts_with("String:"))
        return TextType(name.substr(7));
    if (name == "Strings")  // older descriptions use this name
        return TypeNamed("String[]");
    if (name.ends_with(".unit")) {
        // The type of such a reference contains the other unit's pane, so that unit is read, and
        // the types of its terminals are declared for the code that calls through the reference.
        const UnitDescription unit = ReadOther(upTo(name.size() - 5));
        DeclareAll(unit.Terminals());
        return UnitReferenceType(unit.ConnectorPane());
    }
    // Types of this description are searched before the general ones. A type is found here from
    // the line after its own on.
    const auto own = m_ownTypes.find(name);
    return own != m_ownTypes.end() ? own->second : FindDatumType(name);
}

// Decides by the number of dimensions what the elements must be: in two dimensions numbers,
// otherwise waveforms. So a chart accepts a number and a table of numbers, but not a list of
// numbers.
static bool CanBeDrawn(const TDR& type)
{
    if (!type.IsArrayOnly())
        return type.IsBasicNumeric() || type.IsAnalogWaveform();
    const TDRArray array(type);
    return array.GetNumDims() == 2 ? array.GetEltTD().IsBasicNumeric() : array.GetEltTD().IsAnalogWaveform();
}

// Returns the line without its comment. In quotes and within a word a "#" begins none.
static std::string WithoutComment(const std::string& line)
{
    // A quote just switches the state, and there is no way to escape one. For keep a String "x #
    // y" # note, the first # is within quotes and stays, and the line is cut before the second.
    // After a quote that isn't closed, the rest of the line stays.
    bool isQuoted = false;
    for (size_t i = 0; i < line.size(); i++)
        if (line[i] == '"')
            isQuoted = !isQuoted;
        else if (line[i] == '#' && !isQuoted && (i == 0 || std::isspace(uint8_t(line[i - 1]))))
            return line.substr(0, i);
    return line;
}

// "keep colour String #ff0000" would have a comment and an empty text.
static void RefuseHiddenText(const std::string& line, const std::string& code)
{
    // If a comment was cut off, code.size() is the position of its #, and the character behind it
    // tells the two cases apart: a letter or digit looks like a text such as #ff0000, a blank like
    // a comment. Without a comment both sizes are equal and the result is false.
    const bool isHidden = line.size() > code.size() + 1 && std::isalnum(uint8_t(line[code.size() + 1]));
    // If code has nothing but blanks, find_last_not_of returns npos, and adding 1 gives 0. The
    // part to test is then empty, and a line with just a comment passes.
    const size_t end = code.find_last_not_of(" \t") + 1;
    if (isHidden && code.substr(0, end).ends_with(" String"))
        throw std::runtime_error("put quotes around a text that begins with #. If this is a comment, write a blank after the #");
}

// Texts may have quotes around them, and some need them.
static std::string Unquoted(const std::string& text)
{
    // The size must be more than 1, because a single quote character would otherwise count as both
    // the opening and the closing one.
    const bool isQuoted = text.size() > 1 && text.starts_with('"') && text.ends_with('"');
    return isQuoted ? text.substr(1, text.size() - 2) : text;
}

// Reads a line of the form NAME TYPE VALUE, where the value is the rest of the line and may be
// missing. An empty value isn't checked, since the type's default applies to data without one.
void Reader::ReadDatum(DatumUse use, std::istringstream& words, bool isChart)
{
    const bool isTerminal = use == DatumUse::kInput || use == DatumUse::kOutput;
    const std::string name = NewName(words);
    // For another unit just the terminals matter. Leaving before the type is looked up also means
    // that units or type files that its inner data mention aren't read.
    if (!isTerminal && !m_users.empty())
        return;
    std::string type;
    if (!(words >> type))
        throw std::runtime_error("the type of " + name + " is missing");
    // Skips the blanks before the value, because getline would take them as part of it. If nothing
    // follows, getline fails and the value stays empty.
    words >> std::ws;
    UnitDatum datum{use, name, TypeNamed(type), {}, isChart};
    std::getline(words, datum.value);
    // Removes the blanks before a comment and the carriage return of a Windows line end. This must
    // happen before Unquoted, which looks for a quote at the very end. A text that shall end with
    // blanks needs quotes.
    while (!datum.value.empty() && std::isspace(uint8_t(datum.value.back())))
        datum.value.pop_back();
    if (datum.type.td.IsString())
        datum.value = Unquoted(datum.value);
    if (!datum.value.empty())
        (void)FlatValue(datum.type, datum.value);  // throws if the value doesn't fit the type
    if (isChart && !CanBeDrawn(datum.type.td))
        throw std::runtime_error("a chart can't draw this type: only numbers, waveforms, arrays of waveforms, and arrays of numbers in two dimensions");
    m_unit.data.push_back(std::move(datum));
}

// The position in kNames becomes the enumerator, so the order must be that of PanelWays::Saved.
// "panel", for example, has position 2.
static PanelWays::Saved ReadSaved(std::istringstream& words)
{
    static constexpr std::string_view kNames[] = {"value", "transfer", "panel", "all", "nothing"};
    std::string name;
    words >> name;
    const auto found = std::ranges::find(kNames, name);
    if (found == std::end(kNames))
        throw std::runtime_error("\"saves\" needs one of the words transfer, panel, all, nothing");
    return PanelWays::Saved(found - kNames);
}

// Runs after the last line, because lines "changes" and "shares" may come behind the line "panel"
// and can forbid a view afterwards. The index i is the number that sharedInput uses, which is why
// it counts terminals and not all data.
void Reader::CheckPanelWays() const
{
    const std::vector<UnitDatum> terminals = m_unit.Terminals();
    for (int32_t i = 0; i < int32_t(terminals.size()); i++) {
        const UnitDatum& terminal = terminals[i];
        const bool isChanged = terminal.isChanged || std::ranges::find(terminals, i, &UnitDatum::sharedInput) != terminals.end();
        if (terminal.panel.isView && (terminal.use != DatumUse::kInput || !terminal.type.td.IsArrayOnly() || isChanged))
            throw std::runtime_error(terminal.name + " can't have the word \"view\": only input arrays that the unit doesn't change can");
        if (terminal.panel.isApart && terminal.panel.saved != PanelWays::kValue)
            throw std::runtime_error(terminal.name + " can't have both \"apart\" and \"saves\"");
    }
}

void Reader::ReadPanel(std::istringstream& words)
{
    // The map below has pointers to the flags of this terminal. They remain valid because nothing
    // in this method appends to m_unit.data.
    PanelWays& panel = TerminalNamed(words).panel;
    const std::map<std::string, bool*> ways = {{"always", &panel.isAlwaysShown}, {"view", &panel.isView},
                                               {"hooks", &panel.hasHooks}, {"own", &panel.isCopiedByCode}, {"kept", &panel.isKept}, {"apart", &panel.isApart}};
    // "saves" takes the next word from the same stream as its argument. The other words just set a
    // flag, so their order doesn't matter, and several "panel" lines for one terminal add up.
    for (std::string way; words >> way;)
        if (way == "saves")
            panel.saved = ReadSaved(words);
        else if (const auto found = ways.find(way); found != ways.end())
            *found->second = true;
        else
            throw std::runtime_error("\"panel\" needs a terminal and some of the words always, view, hooks, own, kept, apart, saves WHICH");
}

// An event structure needs a record that lives with the unit's data. For another unit it suffices
// to register the name, as the record is no terminal.
void Reader::ReadEvents(std::istringstream& words)
{
    const std::string name = NewName(words);
    if (m_users.empty())
        m_unit.data.push_back({DatumUse::kEvents, name, EventNodeType(), {}});
}

void Reader::ReadNode(std::istringstream& words)
{
    UnitNode node{NewName(words), 0};
    std::string wire;
    // A nested reader skips lines "wire", so it has no wires to search and must not try.
    if (words >> wire && m_users.empty()) {
        const std::vector<UnitDatum> wires = m_unit.Wires();
        const auto found = std::ranges::find(wires, wire, &UnitDatum::name);
        if (found == wires.end())
            throw std::runtime_error("no earlier line declares a wire \"" + wire + "\"");
        // Counts from 1, because 0 means that the node has no wire. The second wire of the
        // description gives 2.
        node.wire = found - wires.begin() + 1;
    }
    m_unit.nodes.push_back(node);
}

// Completes a type that a line defines and makes it known twice: in m_unit.types for the C code,
// and in m_ownTypes for later lines. A type with an array name that UnitCode.h has already is
// refused, since ARRAYS_OF would define that name again.
void Reader::AddType(DatumType type, const std::string& declaration)
{
    if (HasArrayInC(type.name))
        throw std::runtime_error("all units already have a type " + type.name + ". Rename this one");
    // Declaration and unit must be set before Declare is called: it ignores types without a
    // declaration, and names the unit if two types differ.
    type.declaration = declaration + "ARRAYS_OF(" + type.name + ", " + type.cType + ")\n";
    type.unit = m_users.empty() ? "" : m_users.back();
    Declare(type);
    m_ownTypes.emplace(type.name, type);
}

// Fields become members of a struct in C under their own names, so a keyword such as "default"
// would break the unit's code.
static void CheckField(const std::string& name)
{
    static const std::set<std::string_view> kWordsOfC = {
        "auto", "break", "case", "char", "const", "continue", "default", "do", "double", "else", "enum", "extern", "float", "for", "goto", "if", "inline", "int",
        "long", "register", "return", "short", "signed", "sizeof", "static", "struct", "switch", "typedef", "union", "unsigned", "void", "volatile", "while"};
    CheckName(name);
    if (kWordsOfC.contains(name))
        throw std::runtime_error(name + " is a word of C, so the field needs another name");
}

// Reads pairs of name and type, and builds the C struct along with the list of fields, in the same
// order. The cluster gets known after its fields are resolved, so it can't contain itself.
void Reader::ReadCluster(std::istringstream& words)
{
    const std::string name = NewName(words);
    std::vector<std::pair<std::string, DatumType>> fields;
    std::string field, type, declaration = "struct " + name + " { ";
    while (words >> field) {
        if (!(words >> type))
            throw std::runtime_error("the type of the field " + field + " is missing");
        CheckField(field);
        fields.emplace_back(field, TypeNamed(type));
        declaration += fields.back().second.cType + " " + field + "; ";
        m_fields.insert(field);
    }
    if (fields.empty())
        throw std::runtime_error("a cluster needs fields, each with its name and type: cluster Reading level DBL name String");
    AddType(ClusterType(name, fields), declaration + "};\n");
}

// The first word after the name is the number type, the others are the items. "enum Mode I32 Off
// 2" declares enum { Mode_Off, Mode_2, }, so C numbers the items from 0 in the order of the line.
void Reader::ReadEnum(std::istringstream& words)
{
    const std::string name = NewName(words);
    std::string number, item, declaration = "enum { ";
    std::vector<std::string> items;
    for (words >> number; words >> item; items.push_back(item)) {
        // An item may begin with a digit because the type's name precedes it in C.
        CheckName(item, true);
        declaration += name + "_" + item + ", ";
    }
    AddType(EnumType(name, TypeNamed(number), items), declaration + "};\n");
}

void Reader::ReadQuantity(std::istringstream& words)
{
    const std::string name = NewName(words);
    std::string number, unit;
    words >> number >> std::ws;
    // The unit of measure is the rest of the line, so it may contain blanks.
    std::getline(words, unit);
    // For an empty or blank text, find_last_not_of returns npos, npos + 1 is 0, and the text is
    // erased completely.
    unit.erase(unit.find_last_not_of(" \t\r") + 1);
    AddType(QuantityType(name, TypeNamed(number), unit), {});
}

// For "fixed Gain signed 16 4", the word has 16 bits, 4 of them before the point and so 12 behind
// it.
void Reader::ReadFixedPoint(std::istringstream& words)
{
    const std::string name = NewName(words);
    std::string sign, overflow;
    int32_t wordLength = 0, integerWordLength = 0;
    if (!(words >> sign >> wordLength >> integerWordLength) || (sign != "signed" && sign != "unsigned"))
        throw std::runtime_error("write \"signed\" or \"unsigned\", the number of bits, and how many of them are before the point: fixed Gain signed 16 4");
    // If no word follows, the extraction fails and overflow stays empty. The call below derives
    // its last argument from that.
    if (words >> overflow && overflow != "overflow")
        throw std::runtime_error("only the word \"overflow\" may follow the numbers of bits");
    AddType(FixedPointType(name, sign == "signed", wordLength, integerWordLength, !overflow.empty()), {});
}

void Reader::ReadSession(std::istringstream& words)
{
    const std::string name = NewName(words);
    std::string library, function;
    if (!(words >> library >> function))
        throw std::runtime_error("the library, or its function that names the others, is missing: session Image images.out image_names");
    AddType(SessionType(name, library, function), {});
}

void Reader::ReadDefinition(std::istringstream& words)
{
    std::string type, file;
    if (!(words >> type >> file))
        throw std::runtime_error("the type or its file is missing: type I32 speed.ctl");
    // Takes the library that is known at this moment, so a line "library" must come before the
    // line "type".
    m_unit.definition = {file, m_unit.library, DefinedType(TypeNamed(type), m_unit.library, file)};
}

// -- How values are handed over

UnitDatum& Reader::TerminalNamed(std::istringstream& words, std::optional<DatumUse> use)
{
    std::string name;
    words >> name;
    // Kept values and wires don't match even if the name does, so lines such as "shares" can't
    // refer to them.
    const auto isIt = [&](const UnitDatum& datum) { return datum.name == name && datum.IsTerminal() && (!use || datum.use == *use); };
    const auto found = std::ranges::find_if(m_unit.data, isIt);
    if (found == m_unit.data.end())
        throw std::runtime_error("no earlier line declares an " + std::string(!use ? "input or output" : *use == DatumUse::kInput ? "input" : "output") + " \"" + name + "\"");
    return *found;
}

// Lets an output use the memory of an input. An input can serve one output at most, and both need
// the same type.
void Reader::ReadShares(std::istringstream& words)
{
    // BufferFlags combines the number with other bits, so 0 to 31 are possible.
    constexpr int32_t kMostShared = 32;
    UnitDatum& output = TerminalNamed(words, DatumUse::kOutput);
    const UnitDatum& input = TerminalNamed(words, DatumUse::kInput);
    // Counts the terminals before the input, which gives its place in Terminals(). After "input
    // a", "keep b", "input c", the number of c is 1, because b doesn't count. The cast gives both
    // pointers the same type, as count_if requires. Both must point into m_unit.data.
    const int32_t number = std::count_if(static_cast<const UnitDatum*>(m_unit.data.data()), &input, [](const UnitDatum& datum) { return datum.IsTerminal(); });
    if (output.type.name != input.type.name || output.isCopiedOut)
        throw std::runtime_error(output.name + " can't use the memory of " + input.name + ": they need the same type, and the output no line \"copied\"");
    if (number >= kMostShared || std::ranges::find(m_unit.data, number, &UnitDatum::sharedInput) != m_unit.data.end())
        throw std::runtime_error(input.name + " can't be shared: another output uses its memory, or it isn't among the first 32 terminals");
    output.sharedInput = number;
}

// An output is either copied or uses an input's memory. This method and ReadShares both test for
// the other case, so the order of the two lines doesn't matter. "sometimes" sets isConditional,
// which CheckCall demands from the outputs of a skipped call.
void Reader::ReadCopied(std::istringstream& words)
{
    UnitDatum& output = TerminalNamed(words, DatumUse::kOutput);
    if (output.sharedInput >= 0)
        throw std::runtime_error(output.name + " can't be copied, because it uses the memory of an input");
    output.isCopiedOut = true;
    std::string how;
    words >> how;
    if (!how.empty() && how != "sometimes")
        throw std::runtime_error("only the word \"sometimes\" may follow here");
    output.isConditional = !how.empty();
}

void Reader::ReadLocal(std::istringstream& words)
{
    UnitDatum& input = TerminalNamed(words, DatumUse::kInput);
    // A type that contains handles is refused, even if the value itself is small.
    if (!input.type.flat)
        throw std::runtime_error("\"local\" is only for numbers and Booleans");
    input.isLocal = true;
}

// Reads the words behind the called unit's name. They are checked in nested readers too, since
// ReadCall leaves after this.
static void ReadWaysToCall(UnitCall* call, std::istringstream& words)
{
    for (std::string how; words >> how;)
        if (how == "panel")
            call->opensPanel = true;
        else if (how == "inside")
            call->isInside = true;
        else if (how == "parent")
            call->callsParent = true;
        else if (how == "ready")
            call->isReady = true;
        else if (how == "skipped")
            call->isSkipped = true;
        else if (how == "copied")
            call->isCopied = true;
        else if (how == "without")
            for (std::string terminal; words >> terminal;)
                call->unwired.insert(terminal);
        else
            throw std::runtime_error("\"" + how + "\" is unknown here. After the unit's name may come the words panel, inside, parent, ready, skipped, copied, and in the end without TERMINAL...");
}

// Compares the words of the call with what the called unit offers. It needs terminals, library and
// isSubroutine of the call, so it must run after ReadCall has copied them.
static void CheckCall(const UnitCall& call)
{
    for (const std::string& name : call.unwired)
        if (std::ranges::find(call.terminals, name, &UnitDatum::name) == call.terminals.end())
            throw std::runtime_error("\"" + call.unit + "\" has no terminal \"" + name + "\"");
    if (call.IsDispatched() && !call.IsWired(DispatchTerminal(call.terminals, call.library)))
        throw std::runtime_error("the input of the class can't be left out, because its value decides which method runs");
    // A skipped call writes no outputs, so each output must be one that may remain as it was.
    // Inputs don't matter here, and a subroutine without outputs passes.
    const auto keepsDefault = [](const UnitDatum& terminal) { return terminal.use == DatumUse::kInput || terminal.isConditional; };
    if (call.isSkipped && !(call.isSubroutine && std::ranges::all_of(call.terminals, keepsDefault)))
        throw std::runtime_error("\"skipped\" is only for subroutines whose outputs are all \"copied sometimes\"");
}

void Reader::ReadCall(std::istringstream& words)
{
    UnitCall call{.name = NewName(words)};
    if (!(words >> call.unit))
        throw std::runtime_error("the called unit is missing: call Add adder");
    ReadWaysToCall(&call, words);
    // What another unit calls doesn't change its terminals. Leaving here keeps the reading from
    // spreading over the whole tree of calls, and lets units call each other or themselves.
    if (!m_users.empty())
        return;
    const UnitDescription callee = ReadOther(call.unit);
    if (callee.kind == UnitKind::kGlobal)
        throw std::runtime_error("a global unit can't be called. Use its values by a line \"global\"");
    // Without a line "file" the name is derived: the unit "adder" is in adder.kq.
    call.file = callee.file.empty() ? call.unit + ".kq" : callee.file;
    call.terminals = callee.Terminals();
    for (const UnitDatum& terminal : call.terminals)
        if (!call.unwired.contains(terminal.name) || !terminal.type.flat)  // the header has a table of all types with handles
            Declare(terminal.type);
    call.library = callee.library;
    // The pane is taken from the complete description of the called unit, so its flags already
    // reflect that unit's lines "changes" and "shares".
    call.pane = callee.ConnectorPane();
    call.isSubroutine = callee.isSubroutine;
    call.isInlined = callee.options.isInlined;
    CheckCall(call);
    m_unit.calls.push_back(std::move(call));
}

void Reader::ReadVariable(std::istringstream& words, UnitVariable::Kind kind)
{
    const std::string name = NewName(words);
    std::string type, library, address;
    if (!(words >> type >> library))
        throw std::runtime_error("the type or the library is missing: variable Level I32 Tank.jqlib");
    // The address may be missing and is then empty. The word "relative" in its place is no address
    // but sets a flag.
    words >> address;
    const DatumType itsType = TypeNamed(type);
    // The test for references stands on its own, because a value without handles and of at most 8
    // bytes need not be a number.
    if (!itsType.flat || itsType.td.IsRefnumTag() || itsType.Size() > 8)
        throw std::runtime_error("a shared variable must be a number or a Boolean");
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
        throw std::runtime_error("\"kind\" needs one of the words global, subsystem, facade, statechart, ladder");
    m_unit.kind = found->second;
    // A subsystem may have a parameter, as in "kind subsystem DBL 1.5". It is optional, so a
    // missing type ends the line without an error.
    if (m_unit.kind != UnitKind::kSubsystem || !(words >> type))
        return;
    m_unit.parameter = ReadConstant("parameter", type, words);
}

// Makes a datum that isn't entered in m_unit.data: the caller stores it as a parameter or a tag.
// Its name doesn't pass through NewName, so it needn't be unique or valid in C.
UnitDatum Reader::ReadConstant(const std::string& name, const std::string& type, std::istringstream& words)
{
    UnitDatum constant{DatumUse::kKeep, name, TypeNamed(type), {}};
    std::getline(words >> std::ws, constant.value);
    (void)FlatValue(constant.type, constant.value);  // throws if the value doesn't fit the type
    return constant;
}

void Reader::ReadTag(std::istringstream& words)
{
    std::string name, type;
    if (!(words >> name >> type))
        throw std::runtime_error("a tag needs a name, a type and a value: tag Author String Ada");
    m_unit.tags.push_back(ReadConstant(name, type, words));
}

// The counterpart of ReadCall for units of the kind "global": each of the two refuses what the
// other accepts. The values are the other unit's terminals, and their types are declared because
// this unit's code uses them.
void Reader::ReadGlobal(std::istringstream& words)
{
    UsedGlobal global{NewName(words), {}, {}, {}, {}};
    if (!(words >> global.unit))
        throw std::runtime_error("the unit with the values is missing: global Limits limits");
    if (!m_users.empty())
        return;
    const UnitDescription unit = ReadOther(global.unit);
    if (unit.kind != UnitKind::kGlobal)
        throw std::runtime_error(global.unit + ".unit is no global unit: it has no line \"kind global\"");
    global.library = unit.library;
    global.values = unit.Terminals();
    DeclareAll(global.values);
    global.pane = unit.ConnectorPane();
    m_unit.globals.push_back(std::move(global));
}

// Passes the type through, so that the check can stand within an expression.
static DatumType TakenType(const DatumType& type)
{
    if (type.Size() > 8)
        throw std::runtime_error("functions can't take a parameter of type " + type.name + ": it has more than 8 bytes");
    return type;
}

// Words behind the function are types of its parameters, in their order, except for the three
// helper words, which take the next word as a function name. "I32 reserve rig_begin DBL" gives the
// parameters I32 and DBL, and helpers[0] is "rig_begin".
void Reader::ReadFunction(std::istringstream& words)
{
    static constexpr std::string_view kHelpers[] = {"reserve", "release", "stop"};
    OutsideFunction function{NewName(words), {}, {}, {}, {}};
    if (!(words >> function.library >> function.function))
        throw std::runtime_error("the library or its function is missing: function Turn rig.out rig_turn I32 DBL");
    std::string word;
    while (words >> word) {
        const auto helper = std::ranges::find(kHelpers, word);
        // The position in kHelpers is the index in helpers: 0 for reserve, 1 for release, 2 for
        // stop.
        if (helper == std::end(kHelpers))
            function.takes.push_back(TakenType(TypeNamed(word)));
        else if (!(words >> function.helpers[helper - kHelpers]))
            throw std::runtime_error("the name of a function is missing after \"" + word + "\"");
    }
    m_unit.functions.push_back(std::move(function));
}

void Reader::ReadReference(std::istringstream& words)
{
    StaticReference reference{NewName(words), {}, {}, {}, false};
    if (!(words >> reference.unit))
        throw std::runtime_error("the unit is missing: refer Gauge gauge");
    if (std::string how; words >> how) {
        if (how != "call")
            throw std::runtime_error("only the word \"call\" may follow the unit's name");
        reference.calls = true;
    }
    if (!m_users.empty())
        return;
    const UnitDescription unit = ReadOther(reference.unit);
    // Just a reference that is called needs the types of the terminals in C. Other references
    // leave them out and so can't cause a conflict between types of the same name.
    if (reference.calls)
        DeclareAll(unit.Terminals());
    reference.library = unit.library;
    reference.pane = unit.ConnectorPane();
    m_unit.references.push_back(std::move(reference));
}

void Reader::ReadOtherLink(std::istringstream& words)
{
    OtherLink link;
    if (!(words >> link.kind >> link.target) || link.kind.size() != 4)
        throw std::runtime_error("\"link\" needs a kind with four letters, and what it refers to: link KQFl table.txt");
    // Means that the link belongs to no kept value.
    link.kept = -1;
    if (IsOfDataSpace(link.kind)) {
        std::string name;
        words >> name;
        // The place counts all data that are no terminals, so wires, spare values and event
        // records before the value count as well.
        const std::vector<UnitDatum> kept = m_unit.Kept();
        const auto found = std::ranges::find(kept, name, &UnitDatum::name);
        if (found == kept.end())
            throw std::runtime_error("the third word must be a kept value of an earlier line");
        link.kept = int32_t(found - kept.begin());
    } else if (LeadsToUnit(link.kind) && m_users.empty()) {
        const UnitDescription unit = ReadOther(link.target);
        link.library = unit.library;
        link.pane = link.kind == "KQPR" ? TypeWithRun(unit.ConnectorPane()) : unit.ConnectorPane();
    }
    if (!m_users.empty())
        return;
    m_unit.otherLinks.push_back(std::move(link));
}

void Reader::ReadClone(std::istringstream& words)
{
    NumberedClone clone;
    if (!(words >> clone.number >> clone.caller >> clone.place))
        throw std::runtime_error("\"clone\" needs a number, the calling unit, and the number of the place there: clone 7 tallies 2");
    m_unit.clones.push_back(clone);
}

// -- How it runs

static Instances ReadInstances(std::istringstream& words)
{
    std::string how;
    words >> how;
    if (!how.empty() && how != "pool")
        throw std::runtime_error("only the word \"pool\" may follow \"reentrant\"");
    return how.empty() ? Instances::kOneForEachCall : Instances::kPool;
}

// The position is the priority's number, from 0 for background to 4 for critical. ReadClump uses
// the same words to recognise a priority in the wrong line.
static constexpr std::string_view kPriorities[] = {"background", "normal", "high", "highest", "critical"};

static int32_t ReadPriority(std::istringstream& words)
{
    std::string name;
    words >> name;
    const auto found = std::ranges::find(kPriorities, name);
    if (found == std::end(kPriorities))
        throw std::runtime_error("\"priority\" needs one of the words background, normal, high, highest, critical");
    return int32_t(found - kPriorities);
}

// The order of these lines is the order of the clumps in the unit. A priority behind the name is
// refused and not ignored, because it would seem to apply to this clump alone.
void Reader::ReadClump(std::istringstream& words)
{
    m_unit.clumps.push_back(NewName(words));
    for (std::string word; words >> word;)
        if (std::ranges::find(kPriorities, word) != std::end(kPriorities))
            throw std::runtime_error("all clumps of a unit have the same priority. Write it in a line of its own: priority " + word);
}

// Flags are set and not cleared here, so several "option" lines add up.
static void ReadOptions(UnitOptions* options, std::istringstream& words)
{
    const std::pair<std::string_view, bool*> all[] = {{"shown", &options->isShown}, {"closed", &options->isClosed}, {"suspended", &options->isSuspended},
                                                      {"cleared", &options->isCleared}, {"inlined", &options->isInlined}};
    for (std::string name; words >> name;) {
        const auto found = std::ranges::find(all, name, &std::pair<std::string_view, bool*>::first);
        if (found == std::end(all))
            throw std::runtime_error("there is no option \"" + name + "\", only shown, closed, suspended, cleared, inlined");
        *found->second = true;
    }
}

// Returns a set of bits, one for each word: "told plain" has the positions 1 and 2 and gives 2 | 4
// = 6. The table combines the results of several "written" lines.
static uint32_t ReadWaysOfCode(std::istringstream& words)
{
    static constexpr std::string_view kWays[] = {"entire", "told", "plain", "entering"};  // in the order of WayOfCode in UnitCode.h
    uint32_t ways = 0;
    for (std::string name; words >> name;) {
        const auto found = std::ranges::find(kWays, name);
        if (found == std::end(kWays))
            throw std::runtime_error("\"written\" needs some of the words entire, told, plain, entering");
        ways |= 1u << (found - kWays);
    }
    return ways;
}

static int32_t ReadSystem(std::istringstream& words)
{
    int32_t system = -1;
    // The stream's state must be tested as well as the range, because extracting a word that is no
    // number stores 0, which would pass as a valid system.
    if (!(words >> system) || system < 0 || system > 5)
        throw std::runtime_error("\"system\" needs a number from 0 to 5");
    return system;
}

// -- All lines

const std::map<std::string_view, Reader::LineReader> Reader::kLines = {
    {"input", [](Reader& reader, std::istringstream& words) { reader.ReadDatum(DatumUse::kInput, words); }},
    {"output", [](Reader& reader, std::istringstream& words) { reader.ReadDatum(DatumUse::kOutput, words); }},
    {"keep", [](Reader& reader, std::istringstream& words) { reader.ReadDatum(DatumUse::kKeep, words); }},
    {"spare", [](Reader& reader, std::istringstream& words) { reader.ReadDatum(DatumUse::kSpare, words); }},
    {"chart", [](Reader& reader, std::istringstream& words) { reader.ReadDatum(DatumUse::kOutput, words, true); }},
    {"wire", [](Reader& reader, std::istringstream& words) { reader.ReadDatum(DatumUse::kWire, words); }},
    {"events", [](Reader& reader, std::istringstream& words) { reader.ReadEvents(words); }},

    {"cluster", [](Reader& reader, std::istringstream& words) { reader.ReadCluster(words); }},
    {"enum", [](Reader& reader, std::istringstream& words) { reader.ReadEnum(words); }},
    {"quantity", [](Reader& reader, std::istringstream& words) { reader.ReadQuantity(words); }},
    {"fixed", [](Reader& reader, std::istringstream& words) { reader.ReadFixedPoint(words); }},
    {"session", [](Reader& reader, std::istringstream& words) { reader.ReadSession(words); }},
    {"type", [](Reader& reader, std::istringstream& words) { reader.ReadDefinition(words); }},

    {"clump", [](Reader& reader, std::istringstream& words) { reader.ReadClump(words); }},
    {"once", [](Reader& reader, std::istringstream& words) { reader.m_unit.once = reader.NewName(words); }},
    {"first", [](Reader& reader, std::istringstream& words) { reader.m_unit.firsts.push_back(reader.NewName(words)); }},
    {"measure", [](Reader& reader, std::istringstream& words) { reader.m_unit.measured.push_back(reader.NewName(words)); }},
    {"node", [](Reader& reader, std::istringstream& words) { reader.ReadNode(words); }},

    {"reentrant", [](Reader& reader, std::istringstream& words) { reader.m_unit.instances = ReadInstances(words); }},
    {"subroutine", [](Reader& reader, std::istringstream&) { reader.m_unit.isSubroutine = true; }},
    {"priority", [](Reader& reader, std::istringstream& words) { reader.m_unit.priority = ReadPriority(words); }},
    {"system", [](Reader& reader, std::istringstream& words) { reader.m_unit.options.system = ReadSystem(words); }},
    {"option", [](Reader& reader, std::istringstream& words) { ReadOptions(&reader.m_unit.options, words); }},
    {"kind", [](Reader& reader, std::istringstream& words) { reader.ReadKind(words); }},
    {"probe", [](Reader& reader, std::istringstream&) { reader.m_unit.kind = UnitKind::kProbe; }},

    {"call", [](Reader& reader, std::istringstream& words) { reader.ReadCall(words); }},
    {"global", [](Reader& reader, std::istringstream& words) { reader.ReadGlobal(words); }},
    {"function", [](Reader& reader, std::istringstream& words) { reader.ReadFunction(words); }},
    {"refer", [](Reader& reader, std::istringstream& words) { reader.ReadReference(words); }},
    {"variable", [](Reader& reader, std::istringstream& words) { reader.ReadVariable(words, UnitVariable::kValue); }},
    {"channel", [](Reader& reader, std::istringstream& words) { reader.ReadVariable(words, UnitVariable::kChannel); }},
    {"cell", [](Reader& reader, std::istringstream& words) { reader.ReadVariable(words, UnitVariable::kCell); }},
    {"fifo", [](Reader& reader, std::istringstream& words) { reader.ReadVariable(words, UnitVariable::kFifo); }},
    {"link", [](Reader& reader, std::istringstream& words) { reader.ReadOtherLink(words); }},

    {"changes", [](Reader& reader, std::istringstream& words) { reader.TerminalNamed(words, DatumUse::kInput).isChanged = true; }},
    {"shares", [](Reader& reader, std::istringstream& words) { reader.ReadShares(words); }},
    {"copied", [](Reader& reader, std::istringstream& words) { reader.ReadCopied(words); }},
    {"local", [](Reader& reader, std::istringstream& words) { reader.ReadLocal(words); }},
    {"synchronous", [](Reader& reader, std::istringstream& words) { reader.TerminalNamed(words).isSynchronous = true; }},
    {"panel", [](Reader& reader, std::istringstream& words) { reader.ReadPanel(words); }},

    {"library", [](Reader& reader, std::istringstream& words) { words >> reader.m_unit.library; }},
    {"file", [](Reader& reader, std::istringstream& words) { words >> reader.m_unit.file; }},
    {"class", [](Reader& reader, std::istringstream& words) { words >> reader.m_unit.classes.emplace_back(); }},
    {"friend", [](Reader& reader, std::istringstream& words) { words >> reader.m_unit.friends.emplace_back(); }},
    {"tag", [](Reader& reader, std::istringstream& words) { reader.ReadTag(words); }},
    {"signature", [](Reader& reader, std::istringstream&) { reader.m_unit.hasSignature = true; }},
    {"numbered", [](Reader& reader, std::istringstream&) { reader.m_unit.hasNumberedCalls = true; }},
    {"clone", [](Reader& reader, std::istringstream& words) { reader.ReadClone(words); }},
    {"paired", [](Reader& reader, std::istringstream&) { reader.m_unit.hasPairedAddresses = true; }},
    {"codeless", [](Reader& reader, std::istringstream&) { reader.m_unit.hasCode = false; }},
    {"numbers", [](Reader& reader, std::istringstream&) { reader.m_unit.hasNumbers = true; }},
    {"written", [](Reader& reader, std::istringstream& words) { reader.m_unit.waysOfCode |= ReadWaysOfCode(words); }},
};

// Blank lines, and those that have just a comment, contain no first word and are skipped.
// Otherwise the stream goes on to the chosen method, placed behind that word.
void Reader::ReadLine(std::istringstream& words)
{
    std::string what, all;
    if (!(words >> what))
        return;
    if (const auto line = kLines.find(what); line != kLines.end())
        return line->second(*this, words);
    // The map is sorted, so the message lists the words alphabetically.
    for (const auto& [name, read] : kLines)
        all += (all.empty() ? "" : ", ") + std::string(name);
    throw std::runtime_error("a line can't begin with \"" + what + "\". It begins with one of these words: " + all);
}

// Kept values are macros in the unit's code, so no field of a cluster may have the name of one.
void Reader::CheckFields() const
{
    // Collects all clashes before throwing, so that one run shows the complete list.
    std::string names;
    for (const UnitDatum& kept : m_unit.Kept())
        if (m_fields.contains(kept.name))
            names += (names.empty() ? "\"" : ", \"") + kept.name + "\"";
    if (!names.empty())
        throw std::runtime_error("a field of a cluster and a kept value have the same name: " + names + ". Rename either");
}

// In a nested reader the list of calls is empty, because ReadCall leaves early. There, just the
// clumps, nodes and instances are tested.
void Reader::CheckSubroutine() const
{
    const bool isPlain = m_unit.clumps.size() == 1 && m_unit.nodes.empty() && m_unit.instances != Instances::kPool;
    if (!isPlain || !std::ranges::all_of(m_unit.calls, [](const UnitCall& call) { return call.isSubroutine && !call.opensPanel; }))
        throw std::runtime_error("a subroutine must have one clump, no nodes and no pool, and may call only other subroutines");
}

// Reads all lines, then makes the checks that need the complete unit, and last adjusts what
// depends on several lines.
UnitDescription Reader::Read(const std::string& text)
{
    // Without removing it, these three bytes would stick to the first word, and kLines wouldn't
    // find it.
    constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";  // some editors write it in front of a text
    std::istringstream lines(text.starts_with(kByteOrderMark) ? text.substr(kByteOrderMark.size()) : text);
    std::string line;
    for (int number = 1; std::getline(lines, line); number++) {
        const std::string code = WithoutComment(line);
        // Each line has a stream of its own, so a method that reads until the stream ends can't
        // run into the next line. A carriage return at the end counts as a blank for >>.
        std::istringstream words(code);
        try {
            RefuseHiddenText(line, code);
            ReadLine(words);
        } catch (const std::runtime_error& error) {
            throw std::runtime_error("line " + std::to_string(number) + ": " + error.what());
        }
    }
    // These units need no clump, since no code of theirs begins a run. The rule holds for units
    // read through ReadOther too.
    const bool neverRuns = m_unit.kind == UnitKind::kProbe || m_unit.kind == UnitKind::kGlobal || !m_unit.hasCode;
    if (m_unit.clumps.empty() && !neverRuns)
        throw std::runtime_error("the line \"clump Main\" is missing, which names the function that begins the run");
    CheckFields();
    CheckPanelWays();
    // Waits for the last line because clumps, nodes, calls and "reentrant" may stand behind
    // "subroutine".
    if (m_unit.isSubroutine)
        CheckSubroutine();
    // A facade can't stay with a single instance. If the description asked for a pool, that choice
    // remains.
    if (m_unit.kind == UnitKind::kFacade && m_unit.instances == Instances::kOne)
        m_unit.instances = Instances::kOneForEachCall;
    // Calls of methods come last, because the linker's table of called units has only the other calls.
    std::ranges::stable_partition(m_unit.calls, [](const UnitCall& call) { return !call.IsDispatched(); });
    // m_unit is a member, so a plain return would copy it. The reader is used up afterwards.
    return std::move(m_unit);
}

}  // namespace

// The empty list of users marks this unit as the one that the tool makes, for which the data,
// calls and references are read in full. textOf is needed just during the call. kLines is filled
// when the program starts, so initializers of static objects in other files must not call this.
UnitDescription ReadDescription(const std::string& text, const DescriptionText& textOf) { return Reader(textOf, {}).Read(text); }
