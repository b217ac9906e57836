#include "unitfile/Description.h"
#include "unitfile/DatumTypes.h"
#include <cctype>
#include <set>
#include <sstream>
#include <stdexcept>

static std::vector<UnitDatum> Select(const std::vector<UnitDatum>& data, bool kept)
{
    std::vector<UnitDatum> selected;
    for (const UnitDatum& datum : data)
        if ((datum.use == DatumUse::kKeep) == kept)
            selected.push_back(datum);
    return selected;
}

std::vector<UnitDatum> UnitDescription::Terminals() const { return Select(data, false); }
std::vector<UnitDatum> UnitDescription::Kept() const { return Select(data, true); }

int32_t DispatchTerminal(const std::vector<UnitDatum>& terminals, const std::string& library)
{
    for (size_t i = 0; i < terminals.size(); i++)
        if (terminals[i].use == DatumUse::kInput && terminals[i].type == library)
            return i;
    return -1;
}

namespace {

class Reader {
public:
    explicit Reader(const DescriptionText& textOf) : m_textOf(textOf) {}
    UnitDescription Read(const std::string& text);

private:
    void ReadLine(std::istringstream& words);
    void ReadDatum(DatumUse use, std::istringstream& words);
    void ReadCall(std::istringstream& words);
    void ReadVariable(std::istringstream& words);
    std::string NewName(std::istringstream& words);

    const DescriptionText& m_textOf;  // empty: only this unit's own terminals matter
    UnitDescription m_unit;
    std::set<std::string> m_names;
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

void Reader::ReadDatum(DatumUse use, std::istringstream& words)
{
    UnitDatum datum{use, NewName(words), {}, {}};
    words >> datum.type >> std::ws;
    std::getline(words, datum.value);
    while (!datum.value.empty() && std::isspace(uint8_t(datum.value.back())))
        datum.value.pop_back();
    (void)FlatValue(FindDatumType(datum.type), datum.value);  // throws for a bad one
    m_unit.data.push_back(std::move(datum));
}

void Reader::ReadCall(std::istringstream& words)
{
    UnitCall call{NewName(words), {}, {}, {}};
    if (!(words >> call.unit))
        throw std::runtime_error("which unit does it call?");
    if (m_textOf) {
        const UnitDescription callee = ReadDescription(m_textOf(call.unit), {});
        call.terminals = callee.Terminals();
        call.library = callee.library;
    }
    m_unit.calls.push_back(std::move(call));
}

void Reader::ReadVariable(std::istringstream& words)
{
    UnitVariable variable{NewName(words), {}, {}, {}};
    if (!(words >> variable.type >> variable.library))
        throw std::runtime_error("of which type, and in which library?");
    if (!FindDatumType(variable.type).flat)
        throw std::runtime_error("a shared variable is a number or a Boolean");
    words >> variable.address;
    m_unit.variables.push_back(std::move(variable));
}

static Instances ReadInstances(std::istringstream& words)
{
    std::string how;
    words >> how;
    if (!how.empty() && how != "pool")
        throw std::runtime_error("reentrant in which way? pool, or nothing");
    return how.empty() ? Instances::kOneForEachCall : Instances::kPool;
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
    else if (what == "clump")
        m_unit.clumps.push_back(NewName(words));
    else if (what == "call")
        ReadCall(words);
    else if (what == "variable")
        ReadVariable(words);
    else if (what == "library")
        words >> m_unit.library;
    else if (what == "class")
        words >> m_unit.classes.emplace_back();
    else if (what == "reentrant")
        m_unit.instances = ReadInstances(words);
    else
        throw std::runtime_error("\"" + what + "\" is not known: input, output, keep, clump, call, variable, library, class, reentrant");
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
    if (m_unit.clumps.empty())
        throw std::runtime_error("a unit needs a clump: the code that runs");
    return std::move(m_unit);
}

}  // namespace

UnitDescription ReadDescription(const std::string& text, const DescriptionText& textOf) { return Reader(textOf).Read(text); }
