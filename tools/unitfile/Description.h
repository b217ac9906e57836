// Describes everything that a program unit has apart from its code. A description is a text that a person writes, with one item on
// each line.
//
// Terminals and values:
//
//   input  step  I32 1       a terminal that callers and panels set, with its default value. If it holds no texts or arrays, the code can also
//                            set it on the panel, with "Reset_step(0);"
//   output total I32         a terminal that the code sets
//   keep   count I32         a value that is kept from run to run. In the code it is a macro, so don't use the name "count" for anything
//                            else there, including fields and parameters, and include other headers before the unit's own
//   spare  text  String      like keep, but the file has no value for it: it is 0 or empty when the unit is loaded. With the setting
//                            AnxiousMemoryDeallocation, texts and arrays are empty again after each call; numbers are kept
//   events Door              the record of an event structure, a struct EventNode. Each instance of the unit has its own
//
// Types, which later lines can use by their names. A unit that exchanges such values with others defines the same types as they do:
//
//   cluster Reading level DBL unit String    a cluster, with the names and types of its fields
//   enum   Mode U16 Off Very_fast            named numbers, stored as U8, U16 or U32. The code calls them Mode_Off and Mode_Very_fast;
//                                            people see "Off" and "Very fast"
//   quantity Speed DBL km/h                  numbers with a unit of measurement. The code and defaults have them in base units, here m/s
//   fixed  Gain signed 16 4                  fixed-point numbers of 16 bits, 4 of them before the point. If the line ends with "overflow",
//                                            each number also tells whether it was cut to fit. AddValue and TakeValue don't know them:
//                                            copy "gain / 4096.0" to a kept DBL, with 4096 for 12 bits behind the point
//   session Image images.out image_names     references to sessions of that library, of which panels get copies. Its function
//                                            image_names(index, &text) tells which of its functions copies a session, and the like
//
// The code, and how it runs:
//
//   clump  Main              a part of the code that the engine schedules by itself. The first clump starts the run
//   once   Prepare           code that runs each time that the unit is made ready to run, before all its clumps. It ends in the same way
//                            as a run. In a subroutine it must not wait, nor return itself until something happens: the engine can't stop it
//   first  Table             "First_Table()" returns true only the first time that it is called after the unit was made ready. Use it for
//                            values that are computed once
//   reentrant                every place that calls the unit has its own instance
//   reentrant pool           all calls share a few instances. Units that call themselves need this, also if they do so by way of others
//   subroutine               runs at once on the caller's thread, which does nothing else until the unit has ended. A subroutine has one
//                            clump, never waits, and calls only other subroutines
//   priority critical        priority of the unit's clumps: background, normal (the default), high, highest or critical. A critical clump
//                            can keep its thread while it waits for a moment:
//                            return RealWait(gElement->runner, due, MilliSecs(), 0) ? Next : WaitFor(0, due - MilliSecs(), Next);
//   system 2                 the group of threads that runs the unit, from 0, the main thread, to 5. The default is the caller's group
//   option shown closed      the unit's panel opens when the unit is called, and closes after the call. Other options:
//                            "suspended": each call waits until a user lets it continue
//                            "cleared": development hosts don't show the outputs of the previous run
//                            "inlined": callers contain a copy of the unit's code, so they have no Call_Add for it
//   kind   global            the unit has no code. Its inputs are values that other units share. The remaining kinds run like any unit:
//                            facade, of which each caller has an instance; statechart; ladder; and subsystem, which may have a
//                            parameter: "kind subsystem DBL 2.5"
//   probe                    the unit is never run. Its first output shows the value of a wire, its second output shows it as a text
//
// What the unit calls and refers to:
//
//   call   Add   sum         a place that calls the unit described by sum.unit. That unit's file, sum.kq, must be in the same folder as
//                            this unit's file, or in its own packed library in that folder. These words may follow:
//          ready                 if the called unit is reentrant, its instance is created when the caller is loaded
//          skipped               if the called unit is a subroutine and busy, the call doesn't wait, and its outputs have their defaults.
//                                All these outputs must be "copied sometimes"
//          panel                 the called unit opens its panel
//          parent                for a method that calls the method it overrides: "call Up shape_area parent"
//          copied                the call is part of the code of an inlined unit, which alone names the called unit
//          inside                the called unit is stored in this unit's file. It must not call other units
//          without left count    these terminals aren't wired; inputs have the called unit's defaults. Must come last
//   global Limits limits     the values of the global unit described by limits.unit
//   function Turn rig.out rig_turn I32 DBL     the function rig_turn in the library rig.out beside the unit, with the types of its
//                            parameters. Helper functions may follow, which are called when the unit is made ready to run, when it no longer
//                            is, and when it is stopped during a call: "reserve rig_take release rig_give stop rig_halt". The library may also
//                            be named rig.*, without the ending that libraries have on this machine
//   refer  Gauge gauge       a reference to the unit described by gauge.unit, which is loaded with this one. To call the unit by this
//                            reference, write "refer Gauge gauge call"
//   variable Level I32 Tank.jqlib          a shared variable in that library. All units that name it use the same one
//   variable Own DBL Tank.jqlib relative   a variable that each unit has for itself. Its name begins with the unit's
//   variable Flow DBL Tank.jqlib ADDRESS   a shared variable on the network
//   channel  Heat DBL Tank.jqlib ADDRESS   a channel of the I/O scan, such as \\localhost\Mod1\AI0. Values from other machines arrive
//                                          through a FIFO
//   cell     Rate DBL Tank.jqlib           a variable for time-critical loops, which holds the last value
//   fifo     Rate DBL Tank.jqlib           a variable that holds up to four values; with an ADDRESS, values from the network
//   link   KQFl table.txt    a record of that kind which the code doesn't use; LinkRecords.h lists all kinds
//   link   DSSC runs.out own the linker writes the address of that script server into the kept U32 "own", which must be declared on an
//                            earlier line. With DSCN it writes the address of the code of a code-interface node
//
// How callers and panels exchange terminal values with the code. The terminals must be declared on earlier lines:
//
//   changes  data            the unit changes this input in the caller's memory, at the address "Place_data()". If the caller passes a
//                            kept value, that value changes
//   shares   sorted data     the output "sorted" uses the memory of the caller's input "data". After changing the input, call
//                            "Set_sorted(*Place_data());"
//   copied   total           the engine copies this output to callers and panels when the run has ended
//   copied   total sometimes the same, for an output that some runs don't set
//   local    left            the code can also read this input from its panel, with "Local_left()", which includes a caller's value
//   synchronous total        a call waits until the panel has shown the value of the previous call
//   panel    speed always    how the panel and the code exchange this value, in one or more words:
//          always            the panel receives every value of this output, even while no viewer shows it
//          view              "Get_speeds()" returns a struct DBLView* instead of the array: the items, and size and stride of each dimension.
//                            Only one clump may read it while clients set it
//          hooks             the functions "int ToPanel_speed(struct DSHeader*, double*)" and "FromPanel_speed" in the code may change
//                            the value on its way to and from the panel. FromPanel_speed may run at each "Get_speed()", and in several
//                            clumps at the same time, so it must not change kept texts or arrays, nor count
//          own               the function "int Copy_speed(struct DSHeader*, void* element, const double* from, double* to)" in the code
//                            copies the value
//          kept              when a suspended call is repeated, it uses the caller's value again, unless a user has set another value since.
//                            Without this word it uses the value on the panel
//          apart             the code's value and the panel's value are stored separately
//          saves WHICH       which values the file contains: "transfer", "panel", "all" or "nothing". Without this word it contains the
//                            default as the code's value. Only with "all" the unit also starts with the saved value
//
// For watching the unit while it runs:
//
//   chart  speed DBL         an output that also draws a chart of its last values: "Draw_speed(1.5);"
//   chart  speeds DBL[,]     a chart with several plots. Each row of the value has one number for each plot
//   chart  waves Waveform[]  a chart of waveforms. Each value has one waveform for each plot. "chart wave Waveform" has one plot
//   wire   total I32         a value that a node produces and that probes can show
//   node   Sum   total       a place where a clump can be stopped. Write "return At_Sum(Next);" before the node and "return After_Sum(Next);"
//                            after it; Next must check IsStopped. The wire may be omitted. If a unit has nodes, its calls are nodes too
//   measure Sum              "Begin_Sum(); ... End_Sum();" measures how often the code between them runs, and how long it takes
//
// The unit's file:
//
//   library Pump.jqclass     the library that the unit belongs to, in the same folder. May also be Drives.jqlibp, a packed library that
//                            contains the unit; Drives.jqlibp:Gears.jqlib, a library in a packed one; or Lift.jqsc, a statechart's file that
//                            contains the unit
//   file   circle/area.kq    the path of the unit's file, relative to its library. Methods of related classes have the same name, so they
//                            must be in different folders. The default is the name of the description. A path such as <kqlib>/sums/add.kq
//                            leads to one of the engine's own folders
//   class  Pump.jqclass      a class whose data the unit uses, in the same folder; or Drives.jqlibp:Pump.jqclass, a class in a packed library
//   friend Tank.jqlib        a library that has the unit as a friend, and lets it use members that are kept from others
//   type   I32 speed.ctl     the unit is a type definition with this file name. Its code never runs
//   tag    Author String Ada a named value stored with the unit
//   signature                the file contains a signature of the unit's code
//   numbered                 the file contains a number for each place that calls another unit, starting at 2 if the unit has no nodes
//   clone  7 tallies 2       the unit's instance for place number 2 in the unit of tallies.unit has number 7. That unit must be "numbered"
//   paired                   addresses in the code are written as pairs of halves; see codeblock/PairedHalves.h
//   codeless                 the file contains no code, as for some units in which statecharts are drawn
//   numbers                  the tables that the engine and the linker fill are declared as numbers, as some compilers do
//   written entire           how the code uses the engine, in one or more words. No result depends on it:
//          entire            the first clump runs in the unit's own queue element, as a subroutine does, and not in one of its clumps
//          told              the engine hears of each stage of each call, also if no tool watches the unit
//          plain             the code has no short cuts from clump to clump: it asks the engine each time
//          entering          calls pass through the called unit's entry record
//
// To call a unit, a clump returns "Call_Add(1, 2, Next)". Next runs when the called unit has ended, and reads its outputs, such as
// Add_total. Pass texts, arrays, and clusters that the unit changes by address, as in "Call_Tell(&word, Next)". They are read until Next
// runs, so they must be kept values and not variables of the function.
//
// Read a value of a global unit with Read_Limits_top(), and write it with Write_Limits_top(5). For texts and arrays, pass the address of a
// kept value to both functions; they copy the value.
//
// To call an outside function, return "Call_Turn(90, 1.5, Next)". The function must return an I32, which Next reads as Turn_result.
// Turn_error is an error code, or 0. Each clump that calls has its own, and others read those of the last call. Texts and arrays are passed
// without a copy.
//
// A reference such as Gauge is a number. Pass it to "CallUnit(Gauge, TERMINALS(&level), Next)" (see References.h) and to routines of the
// engine.
//
// A shared variable is a number or a Boolean. Read_Level() returns its value and Write_Level(5) sets it. Level_error is the error code of
// the last of these calls, or 0. "return Watch_Flow(500, Next);" waits up to 500 ms for a new value of a variable on the network; only one
// clump of the unit may do so. Reading an empty FIFO gives 0. Writing to a full one has no effect, and gives error 115.
//
// A unit that belongs to the library of a class and has an input of that class is a method. The class of the input's value decides which
// class's method runs.
//
// A "#" after a blank starts a comment, except between quotes: keep colour String "#ff0000". These are the types. Only numbers and the types in the first
// two lines can have a default value; all others are empty at first:
//
//   I8 U8 I16 U16 I32 U32 I64 U64 SGL DBL EXT Boolean String
//   ComplexSGL ComplexDBL ComplexEXT   with a default such as "1.5 -2"
//   Path Variant TimeStamp Error Waveform DigitalTable DigitalWaveform
//   StringLog UserEvent                a datalog of strings, and an event with a text
//   Connection UDPSocket File Occurrence    references to these
//   Queue<Reading> Notifier<I32> DataValue<DBL[]> UserEvent<I32> FIFO<DBL>    references to objects that hold values of the given type
//   VISA IVI VariableRef StreamRef     refnums of sessions. The default of an input is a session's name, such as ASRL1::INSTR
//   Pump.jqclass                       a value of the class with this file name
//   pace.ctl                           the type defined in pace.unit. The unit needs that unit's file too
//   sum.unit                           a reference to any unit with the same terminals as sum.unit
//   Reading Mode Speed Gain            types declared on earlier lines with "cluster", "enum", "quantity", "fixed" or "session"
//   DBL[] Reading[,] DBL[,,]           arrays of one to three dimensions, of any type except arrays
//   DBL[4] I32[2,3] String:8           arrays and texts of a fixed size
//
// UnitCode.h has the C structs for these types.
//
// In the names of terminals, outside callers see a space for each underscore: "error_code" is "error code".
//
// An output takes over the handles in the value passed to "Set_total(value);". If the value was a kept value, its handles become null; if it
// came from a "Get_..." function, it is copied. So are arrays of a fixed size, such as a DBL[4]. Some services take data of any type and
// need a type number. For a terminal or kept value called count this is TypeOf_count, an index in the data space's typeMap.
#pragma once
#include "unitfile/DatumTypes.h"
#include <functional>
#include <optional>
#include <set>
#include <string>
#include <vector>

enum class DatumUse { kInput, kOutput, kKeep, kSpare, kEvents, kWire };

// How the panel and the code exchange a terminal's value.
struct PanelWays {
    bool isAlwaysShown = false;
    bool isView = false;       // the code receives a view of the array, not the array
    bool hasHooks = false;     // functions in the code may change the value on its way
    bool isCopiedByCode = false;
    bool isKept = false;       // a repeated suspended call uses the caller's value again, unless a user has set another one
    bool isApart = false;      // the code's value and the panel's value have separate entries in the type map
    // which of the values in the terminal's record the file contains
    enum Saved { kValue, kTransfer, kPanel, kAll, kNothing } saved = kValue;

    bool GoesByProcedures() const { return isAlwaysShown || hasHooks; }
};

struct UnitDatum {
    DatumUse use;
    std::string name;
    DatumType type;
    std::string value;           // empty for the type's default value
    bool isChart = false;        // an output that also draws its last values
    bool isChanged = false;      // an input that the unit changes
    // Index of the input whose memory this output shares; -1 if it has its own.
    int32_t sharedInput = -1;
    bool isCopiedOut = false;    // the engine copies the output to callers and panels after the run
    bool isConditional = false;  // like isCopiedOut, but some runs don't set the output
    bool isLocal = false;        // the code also reads the input from its panel
    bool isSynchronous = false;  // the next call waits until the panel has shown the value
    PanelWays panel = {};

    // Whether callers give the input by the address of their own value.
    bool IsGivenByAddress() const { return !type.flat || (isChanged && !type.fields.empty()); }
    bool IsTerminal() const { return use == DatumUse::kInput || use == DatumUse::kOutput; }
    // Only the engine can make the reference to a session from its name, so the unit's data also contain the default of such an output.
    bool HasSessionAsDefault() const { return use == DatumUse::kOutput && type.td.IsRefnumTag() && !value.empty(); }
};

// Returns the terminal's type with the terminal's name as its label. Callers outside compiled code find
// terminals by these labels.
TDR TypeWithLabel(const UnitDatum& terminal);

// A place in the code where a clump can be stopped.
struct UnitNode {
    std::string name;
    uint32_t wire;  // number of the wire on which the node produces a value; 0 if none
};

struct UnitCall {
    std::string name;
    std::string unit = {};             // name of the called unit's description, without ".unit"
    std::string file = {};             // path of the called unit's file
    std::vector<UnitDatum> terminals = {};  // terminals of the called unit
    std::string library = {};          // library of the called unit
    TDR pane = {};                     // connector pane of the called unit
    bool isSubroutine = false;         // the called unit is a subroutine
    bool isInlined = false;            // the caller contains a copy of the called unit's code
    bool isInside = false;             // the called unit is stored in the caller's file
    bool opensPanel = false;
    // Calls the method of exactly this class, whatever the class of the value is.
    bool callsParent = false;
    bool isReady = false;              // its instance is created when the caller is loaded
    bool isSkipped = false;            // the call is skipped if the unit is busy
    bool isCopied = false;             // the call came with the code of an inlined unit
    std::set<std::string> unwired = {};

    std::string FileName() const { return file.substr(file.rfind('/') + 1); }
    bool IsMethod() const;
    bool IsDispatched() const { return IsMethod() && !callsParent; }
    bool IsWired(uint32_t terminal) const { return !unwired.contains(terminals[terminal].name); }
    // Returns whether the called unit changes this input, or shares its memory with an output.
    bool LosesBuffer(uint32_t terminal) const;
};

// Returns the index of the input whose class decides which unit runs, or -1 if the unit isn't a method.
int32_t DispatchTerminal(const std::vector<UnitDatum>& terminals, const std::string& library);
inline bool UnitCall::IsMethod() const { return DispatchTerminal(terminals, library) >= 0; }

struct UnitVariable {
    std::string name;
    DatumType type;
    std::string library;
    std::string address;  // empty if the variable is stored in the engine
    enum Kind { kValue, kChannel, kCell, kFifo } kind;
    bool isRelative = false;  // its name begins with the name of the unit
};

// A global unit whose values the code reads and writes.
struct UsedGlobal {
    std::string name;
    std::string unit;               // name of its description, without ".unit"
    std::string library;            // library of the global unit
    std::vector<UnitDatum> values;  // values of the global unit
    TDR pane;                       // connector pane of the global unit
};

struct OutsideFunction {
    std::string name;
    std::string library, function;  // names by which outside code knows them
    std::vector<DatumType> takes;
    std::string helpers[3];         // called when the unit is reserved, released and stopped; empty if there is none
};

struct StaticReference {
    std::string name;
    std::string unit;     // name of the unit's description, without ".unit"
    std::string library;  // library of that unit
    TDR pane;             // connector pane of that unit
    bool calls;

    // Returns the type that the unit must have: its connector pane, or the type of references to it.
    TDR TypeOfUnit() const;
};

// A record in the unit's file that the code doesn't need.
struct OtherLink {
    std::string kind;
    std::string target;   // a description, a file or another name, depending on kind
    // For a record of the data space, the index of the kept value into which the linker writes. -1 if the
    // record belongs to the unit.
    int32_t kept;
    std::string library;  // library of the target, if that is a unit
    TDR pane;             // connector pane of the target, if that is a unit
};

struct NumberedClone {
    int32_t number;
    std::string caller;  // name of the caller's description, without ".unit"
    int32_t place;
};

struct TypeDefinition {
    std::string file;     // empty if there is no type definition
    std::string library;  // library of the type definition
    DatumType type;       // contains a reference to the file that defines it
};

// Options that a user sets in the unit's properties.
struct UnitOptions {
    bool isShown = false, isClosed = false, isSuspended = false, isCleared = false, isInlined = false;
    int32_t system = -1;  // -1 for the caller's
};

enum class Instances { kOne, kOneForEachCall, kPool };

// The values are those used in files.
enum class UnitKind { kProbe = 1, kStandard = 2, kGlobal = 4, kControl = 6, kSubsystem = 10, kFacade = 12, kStatechart = 14, kLadder = 15 };

struct UnitDescription {
    std::vector<UnitDatum> data;  // terminals are in the order of the connector pane
    std::vector<std::string> clumps;
    std::vector<UnitCall> calls;
    std::vector<UnitVariable> variables;
    std::vector<UnitNode> nodes;
    std::vector<UsedGlobal> globals;
    std::vector<OutsideFunction> functions;
    std::vector<StaticReference> references;
    std::vector<OtherLink> otherLinks;
    UnitKind kind = UnitKind::kStandard;
    std::optional<UnitDatum> parameter;  // only for subsystems
    bool isInside = false;  // stored in the file of the unit that calls it
    bool hasCode = true, hasPairedAddresses = false, hasSignature = false;
    bool hasNumberedCalls = false;
    bool hasNumbers = false;  // tables that the engine and the linker fill are declared as numbers
    uint32_t waysOfCode = 0;  // WayOfCode values of UnitCode.h, added up
    std::vector<NumberedClone> clones;
    std::vector<UnitDatum> tags;
    std::vector<std::string> friends;  // names of libraries
    bool isSubroutine = false;
    Instances instances = Instances::kOne;
    int32_t priority = 1;  // 0 to 4
    UnitOptions options;
    std::string once;      // code that runs before the first run; empty if there is none
    std::vector<std::string> firsts, measured;
    std::string library;  // empty if the unit belongs to no library
    std::string file;     // empty if the file has the name of the description
    std::vector<std::string> classes;
    TypeDefinition definition;                // set if the unit is a type definition
    std::vector<TypeDefinition> definitions;  // type definitions that the unit uses
    std::vector<DatumType> types;  // types that the code can use by name: the unit's own, and those of the values that it exchanges with other units

    std::vector<UnitDatum> Terminals() const;
    std::vector<UnitDatum> Kept() const;   // includes the values on wires
    std::vector<UnitDatum> Wires() const;  // their numbers start at 1
    // Return the debugger's number of a node or a call. 1 is the unit as a whole, nodes start at 2, and calls
    // follow the nodes.
    int32_t NodeNumber(uint32_t node) const { return 2 + int32_t(node); }
    int32_t CallNumber(uint32_t call) const { return NodeNumber(nodes.size() + call); }
    TDR ConnectorPane() const;
    // Returns whether the unit's own queue element runs all of its code.
    bool IsWithoutClumps() const { return waysOfCode & 1 && clumps.size() == 1; }
};

// Returns the text of another description, given its name.
using DescriptionText = std::function<std::string(const std::string& unit)>;

// Reads a description. Throws std::runtime_error with the line and the reason if it is invalid.
UnitDescription ReadDescription(const std::string& text, const DescriptionText& textOf);
