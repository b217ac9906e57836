// What a program unit has beside its code, as a text that a person writes, with one thing a line:
//
//   input  step  I32 1       a terminal that callers and panels set, and its default
//   output total I32
//   keep   count I32         a value that stays from run to run
//   clump  Main              a piece of code with a turn of its own; the first one starts the run
//   reentrant                each place that calls the unit has an instance of it for itself
//   reentrant pool           calls share a few instances
//   library Pump.jqclass     the library beside the unit that lists it
//   class   Pump.jqclass     a class beside the unit whose data it uses
//   variable Level I32 Tank.jqlib          a shared variable of that library, which all units have that name it
//   variable Flow DBL Tank.jqlib ADDRESS   the same on the network
//   call   Add   sum         a place that calls the unit which sum.unit describes, whose file sum.kq lies beside this one's
//
// A clump calls by "return Call_Add(1, 2, Next);": Next goes on when the other unit is done, and finds its outputs as
// Add_total. Each place has one call at a time, so clumps that run side by side need places of their own.
//
// A shared variable is a number or a Boolean. Read_Level() gives its value, Write_Level(5) sets it, and Level_error has the code
// of the last of the two, 0 for none. "return WaitFor(Watch_Flow(), 500, Next);" goes on when a variable on the network has a
// new value; one clump of the unit may do so.
//
// A unit in the library of a class with an input of that class is a method: the value there says which class's unit runs.
//
// "#" starts a comment. Types: I8 U8 I16 U16 I32 U32 I64 U64 SGL DBL Boolean String Strings Path, StringLog for a datalog of
// strings, UserEvent, and the file names of classes. Services that take data of any type find that of a kept value in the data space's
// typeMap, at TypeOf_count.
#pragma once
#include <functional>
#include <string>
#include <vector>

enum class DatumUse { kInput, kOutput, kKeep };

struct UnitDatum {
    DatumUse use;
    std::string name;
    std::string type;
    std::string value;  // empty: the type's own default
};

struct UnitCall {
    std::string name;
    std::string unit;                  // the name of its description, without ".unit"
    std::vector<UnitDatum> terminals;  // of that unit
    std::string library;               // the same

    bool IsDispatched() const;
};

// The input whose class says which unit runs; -1: the unit is no method.
int32_t DispatchTerminal(const std::vector<UnitDatum>& terminals, const std::string& library);
inline bool UnitCall::IsDispatched() const { return DispatchTerminal(terminals, library) >= 0; }

struct UnitVariable {
    std::string name;
    std::string type;
    std::string library;
    std::string address;  // empty: it lives in the engine
};

enum class Instances { kOne, kOneForEachCall, kPool };

struct UnitDescription {
    std::vector<UnitDatum> data;  // terminals in the order of the connector pane
    std::vector<std::string> clumps;
    std::vector<UnitCall> calls;
    std::vector<UnitVariable> variables;
    Instances instances = Instances::kOne;
    std::string library;  // empty: it belongs to none
    std::vector<std::string> classes;

    std::vector<UnitDatum> Terminals() const;
    std::vector<UnitDatum> Kept() const;
};

// Gives the text of another description by its name.
using DescriptionText = std::function<std::string(const std::string& unit)>;

// Throws std::runtime_error, which says the line and what is wrong with it.
UnitDescription ReadDescription(const std::string& text, const DescriptionText& textOf);
