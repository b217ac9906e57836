// What a program unit has beside its code, as a text that a person writes, with one thing a line.
//
// Terminals and values:
//
//   input  step  I32 1       a terminal that callers and panels set, and its default
//   output total I32
//   keep   count I32         a value that stays from run to run. The code has it as a macro, so nothing else there is called count,
//                            no field or parameter either; headers are included before the unit's own
//   spare  text  String      as keep, but the value isn't saved, and its memory is given back after a run
//   events Door              the record of an event structure, a struct EventNode. Each instance of the unit has its own
//
// Types, which the lines behind them can name:
//
//   cluster Reading level DBL unit String    a type, by the names and types of its fields
//   enum   Mode U16 Off Very_fast            numbers with names, kept in an U8, U16 or U32: Mode_Very_fast in the code, "Very fast" for people
//   quantity Speed DBL km/h                  numbers with a unit of measurement. The values are in its base units, here m/s
//   fixed  Gain signed 16 4                  fixed-point numbers of 16 bits, 4 of them before the point. With "overflow" behind it each one
//                                            also tells whether it was cut to fit
//
// The code, and how it runs:
//
//   clump  Main              a piece of code with a turn of its own; the first one starts the run
//   once   Prepare           a piece of code that runs when the unit gets ready for its first run, and ends as a run does
//   first  Table             "First_Table()" is true once, the first time that the code asks since the unit got ready: for what is computed once
//   reentrant                each place that calls the unit has an instance of it for itself
//   reentrant pool           calls share a few instances
//   subroutine               the caller's thread runs it at once, and nothing else until it has ended. It has one clump, which never
//                            waits, and calls only other subroutines
//   priority critical        of its clumps: background, normal as without this line, high, highest, critical. A critical one
//                            that waits by RealWait(gElement->runner, moment, MilliSecs(), 0) goes on at that moment, and keeps the thread
//   system 2                 the kind of threads that run it, from 0, the main thread, to 5. Without this line: those of its caller
//   option shown closed      its panel opens when the unit is called, and closes after the call. "suspended": each call waits until
//                            somebody lets it go on. "cleared": development hosts show no outputs of the run before. "inlined": callers
//                            have the unit's code in their own, and there is no Call_Add
//   kind   global            the unit holds values that others share: its inputs. It has no code. The other kinds run as any unit does:
//                            facade, whose callers have an instance each, statechart, ladder, and subsystem, which may have a
//                            parameter: "kind subsystem DBL 2.5"
//   probe                    the unit is never run: its first output shows the value of a wire, the second one that as a text
//
// What it calls, and what else it refers to:
//
//   call   Add   sum         a place that calls the unit which sum.unit describes, whose file sum.kq lies beside this one's, or
//                            in its packed library beside it. Behind that may stand:
//          without left count    these terminals stay unwired: inputs have the unit's default. It comes last
//          ready                 the instance of a reentrant unit is made when the caller is loaded
//          skipped               a subroutine that is busy isn't waited for: the call's outputs have their defaults. All of them are
//                                "copied sometimes"
//          panel                 the called unit opens its panel
//          parent                a method calls the one that it overrides: "call Up shape_area parent"
//          inside                the unit lies in this one's file, and calls nobody itself
//   global Limits limits     the values that limits.unit holds, a unit of that kind
//   function Turn rig.out rig_turn I32 DBL     a function of that library beside the unit, and what it takes. Behind that may stand the names
//                            of others that are called when the unit is made ready to run, when it no longer is, and when it is
//                            stopped within a call: "reserve rig_take release rig_give stop rig_halt"
//   refer  Gauge gauge       a reference to the unit of gauge.unit, which is loaded with this one. "refer Gauge gauge call" is one for calls
//   variable Level I32 Tank.jqlib          a shared variable of that library, which all units have that name it
//   variable Own DBL Tank.jqlib relative   one that each unit has for itself, whatever it is called
//   variable Flow DBL Tank.jqlib ADDRESS   the same on the network
//   channel  Heat DBL Tank.jqlib ADDRESS   the same for a channel of the I/O scan, such as \\localhost\Mod1\AI0; those of other
//                                          machines come by a FIFO
//   cell     Rate DBL Tank.jqlib           one of time-critical loops, which keeps the last value
//   fifo     Rate DBL Tank.jqlib           one that keeps four values; with an ADDRESS, those of the network
//   link   KQFl table.txt    a record of that kind that the code doesn't use; LinkRecords.h has them all
//   link   DSSC runs.out own the linker writes the address of that script server into the kept U32 "own", which stands above; DSCN: that of
//                            the code of a code-interface node
//
// How callers and panels hand over the values of terminals that stand above:
//
//   changes  data            the unit changes that input where its caller has it: "Place_data()" is the address. A kept value
//                            that a caller passes is changed
//   shares   sorted data     that output lies where the caller has that input: "Set_sorted(*Place_data());" after it has been changed
//   copied   total           callers and panels get that output once the run has ended, as the engine copies it
//   copied   total sometimes the same of one that not every run sets
//   local    left            the code also reads that input from its panel, by "Local_left()", and finds there what a caller gave
//   synchronous total        a call waits until the panel has shown what the one before it gave
//   panel    speed always    between code and panel, in one or more words:
//          always            the panel has each value of that output, also while no viewer shows it
//          view              "Get_speeds()" gives a struct DBLView* in place of the array: its items, and size and stride of each dimension
//          hooks             "int ToPanel_speed(struct DSHeader*, double*)" and "FromPanel_speed" in the code change the value on its way
//          own               "int Copy_speed(struct DSHeader*, void* element, const double* from, double* to)" there copies it
//          kept              a suspended call that is tried again has its caller's value, unless somebody has set another one since. Without it,
//                            the call has what the panel shows
//          apart             its values lie apart from each other
//          saves WHICH       the file has its default as its value, as without this, or as "transfer", "panel", "all" or "nothing". Only with
//                            "all" the unit begins with it, too
//
// For those who watch the unit:
//
//   chart  speed DBL         an output that also draws its last values: "Draw_speed(1.5);"
//   chart  speeds DBL[,]     the same with several plots: each row of the value has a number for each of them
//   chart  waves Waveform[]  the same of waveforms: each value has one for each plot
//   wire   total I32         a value that a node brings, and probes show
//   node   Sum   total       a place where a clump can be stopped: "return At_Sum(Next);" before it, "return After_Sum(Next);"
//                            behind it, both with a Next that looks at IsStopped. The wire may lack. Then each call is a node, too
//   measure Sum              "Begin_Sum(); ... End_Sum();" counts how often the code between them runs, and how long
//
// Its file:
//
//   library Pump.jqclass     the library beside the unit that lists it. Or Drives.jqlibp, a packed one that holds the unit, or
//                            Drives.jqlibp:Gears.jqlib, one in that; or Lift.jqsc, the file of a statechart, which holds it, too
//   file   circle/area.kq    where programs have the unit's file, beside its library: methods of sister classes have the same name, so
//                            they lie in folders. Without the line it has the name of the description
//   class  Pump.jqclass      a class beside the unit whose data it uses. Or Drives.jqlibp:Pump.jqclass, one in a packed library
//   friend Tank.jqlib        a library whose members may use what the unit's own library keeps to itself
//   type   I32 speed.ctl     the unit is a type definition, whose file will be called so. Its code is never run
//   tag    Author String Ada a value that the unit carries along
//   signature                the file has the signature of its code
//   numbered                 the file has numbers for its places that call, from 2 on where there are no nodes
//   clone  7 tallies 2       the instance for the place with that number in tallies.unit, whose file is so, is number 7
//   paired                   the engine writes addresses into the code in pairs of halves (codeblock/PairedHalves.h)
//   codeless                 the file has no code, as some that statecharts are drawn in
//   numbers                  the tables that the engine and the linker write are described as numbers, as some compilers do
//
// A clump calls by "return Call_Add(1, 2, Next);": Next goes on when the other unit is done, and finds its outputs as
// Add_total. Texts and arrays go by their address, as in "Call_Tell(&word, Next)", and are read until Next: they are kept values, no
// variables of the function.
//
// A global unit's value is read by Read_Limits_top(), and written by Write_Limits_top(5); of texts and arrays both take the address of a
// kept value, into or from which they copy.
//
// "return Call_Turn(90, 1.5, Next);" calls an outside function, which gives an I32: Next finds it as Turn_result, and in Turn_error the
// code of an error, 0 for none. Texts and arrays are passed as they are.
//
// Gauge is a reference's number, for "CallUnit(Gauge, TERMINALS(&level), Next)" (References.h) and the engine's routines.
//
// A shared variable is a number or a Boolean. Read_Level() gives its value, Write_Level(5) sets it, and Level_error has the code
// of the last of the two, 0 for none. "return Watch_Flow(500, Next);" goes on when a variable on the network has a new
// value; one clump of the unit may do so. An empty FIFO gives 0.
//
// A unit in the library of a class with an input of that class is a method: the value there says which class's unit runs.
//
// "#" starts a comment, but in quotes: keep colour String "#ff0000". Types, all of which but those of the first two lines and of numbers begin empty:
//
//   I8 U8 I16 U16 I32 U32 I64 U64 SGL DBL EXT Boolean String
//   ComplexSGL ComplexDBL ComplexEXT   with a default as "1.5 -2"
//   Path Variant TimeStamp Error Waveform DigitalTable DigitalWaveform
//   StringLog UserEvent                a datalog of strings, an event with a text
//   Connection UDPSocket File Occurrence    references to these
//   Queue<Reading> Notifier<I32> DataValue<DBL[]> UserEvent<I32> FIFO<DBL>    references to what holds such values
//   VISA IVI VariableRef StreamRef     refnums of sessions, which can only be kept
//   Pump.jqclass                       a value of a class, by its file's name
//   pace.ctl                           what the type definition in pace.unit says. The unit needs that one's file, too
//   sum.unit                           a reference to a unit with the terminals of that one
//   Reading Mode Speed Gain            after a line "cluster Reading level DBL unit String", or one of the others for types
//   DBL[] Reading[,] DBL[,,]           arrays of one to three dimensions, of any type but arrays
//   DBL[4] I32[2,3] String:8           arrays and texts that are always so long
//
// UnitCode.h has the structs of these types.
//
// Callers from outside know the terminal "error_code" as "error code".
//
// An output takes over the handles in what "Set_total(value);" gives it: kept values lose them, and what "Get_..." gave is copied. Services that take data of any type find
// that of a terminal or kept value in the data space's typeMap, at TypeOf_count.
#pragma once
#include "unitfile/DatumTypes.h"
#include <functional>
#include <optional>
#include <set>
#include <string>
#include <vector>

enum class DatumUse { kInput, kOutput, kKeep, kSpare, kEvents, kWire };

// How the panel and the code hand a terminal's value to each other.
struct PanelWays {
    bool isAlwaysShown = false;
    bool isView = false;       // the code has an array by a view of it
    bool hasHooks = false;     // the code changes the value on its way
    bool isCopiedByCode = false;
    bool isKept = false;       // in a suspended call that is tried again, unless somebody has set another one
    bool isApart = false;      // the value and the panel's have entries of the type map for themselves
    enum Saved { kValue, kTransfer, kPanel, kAll, kNothing } saved = kValue;  // of the three values of its record, in the file

    bool GoesByProcedures() const { return isAlwaysShown || hasHooks; }
};

struct UnitDatum {
    DatumUse use;
    std::string name;
    DatumType type;
    std::string value;           // empty: the type's own default
    bool isChart = false;        // an output that also draws its last values
    bool isChanged = false;      // an input that the unit changes
    int32_t sharedInput = -1;    // whose buffer the output lies in, as a terminal; -1: it has its own
    bool isCopiedOut = false;    // by the engine, after the run
    bool isConditional = false;  // the same, of an output that not every run sets
    bool isLocal = false;        // the code also reads the input from its panel
    bool isSynchronous = false;  // the next call waits for the panel
    PanelWays panel = {};

    bool IsTerminal() const { return use == DatumUse::kInput || use == DatumUse::kOutput; }
};

// Callers from outside of compiled code find terminals by their labels.
TDR TypeWithLabel(const UnitDatum& terminal);

// A place in the code where a clump can be stopped.
struct UnitNode {
    std::string name;
    uint32_t wire;  // that it brings a value on; 0: none
};

struct UnitCall {
    std::string name;
    std::string unit = {};             // the name of its description, without ".unit"
    std::string file = {};             // where programs have it
    std::vector<UnitDatum> terminals = {};  // of that unit
    std::string library = {};          // the same
    TDR pane = {};                     // the same
    bool isSubroutine = false;         // the same
    bool isInlined = false;            // the same: the caller has its code
    bool isInside = false;             // the caller's file has the unit
    bool opensPanel = false;
    bool callsParent = false;          // the method of that very class, whatever the value's class is
    bool isReady = false;              // its clone is made beforehand
    bool isSkipped = false;            // while the unit is busy
    std::set<std::string> unwired = {};

    std::string FileName() const { return file.substr(file.rfind('/') + 1); }
    bool IsMethod() const;
    bool IsDispatched() const { return IsMethod() && !callsParent; }
    bool IsWired(uint32_t terminal) const { return !unwired.contains(terminals[terminal].name); }
    bool LosesBuffer(uint32_t terminal) const;  // the unit changes that input's, or puts an output there
};

// The input whose class says which unit runs; -1: the unit is no method.
int32_t DispatchTerminal(const std::vector<UnitDatum>& terminals, const std::string& library);
inline bool UnitCall::IsMethod() const { return DispatchTerminal(terminals, library) >= 0; }

struct UnitVariable {
    std::string name;
    DatumType type;
    std::string library;
    std::string address;  // empty: it lives in the engine
    enum Kind { kValue, kChannel, kCell, kFifo } kind;
    bool isRelative = false;  // its name begins with the unit's
};

// The values of a global unit, which the code reads and writes.
struct UsedGlobal {
    std::string name;
    std::string unit;               // the name of its description, without ".unit"
    std::string library;            // the same
    std::vector<UnitDatum> values;  // the same
    TDR pane;                       // the same
};

struct OutsideFunction {
    std::string name;
    std::string library, function;  // as outside code knows them
    std::vector<DatumType> takes;
    std::string helpers[3];         // called when the unit is reserved, released and stopped; empty: there is none
};

struct StaticReference {
    std::string name;
    std::string unit;     // the name of its description, without ".unit"
    std::string library;  // the same
    TDR pane;             // the same
    bool calls;

    TDR TypeOfUnit() const;  // that the unit must have: its terminals, or what references to it are
};

// A record that the unit's file has beside what its code needs.
struct OtherLink {
    std::string kind;
    std::string target;   // a unit's description, a file or a name, as the kind has it
    int32_t kept;         // the value into which the linker writes, of a record of the data space; -1: the record is the unit's
    std::string library;  // of a unit
    TDR pane;             // the same
};

struct NumberedClone {
    int32_t number;
    std::string caller;  // the name of its description, without ".unit"
    int32_t place;
};

struct TypeDefinition {
    std::string file;     // empty: there is none
    std::string library;  // the same
    DatumType type;       // knows where it comes from
};

// What people set in the unit's properties.
struct UnitOptions {
    bool isShown = false, isClosed = false, isSuspended = false, isCleared = false, isInlined = false;
    int32_t system = -1;  // as its caller
};

enum class Instances { kOne, kOneForEachCall, kPool };

// The numbers that files have for them.
enum class UnitKind { kProbe = 1, kStandard = 2, kGlobal = 4, kControl = 6, kSubsystem = 10, kFacade = 12, kStatechart = 14, kLadder = 15 };

struct UnitDescription {
    std::vector<UnitDatum> data;  // terminals in the order of the connector pane
    std::vector<std::string> clumps;
    std::vector<UnitCall> calls;
    std::vector<UnitVariable> variables;
    std::vector<UnitNode> nodes;
    std::vector<UsedGlobal> globals;
    std::vector<OutsideFunction> functions;
    std::vector<StaticReference> references;
    std::vector<OtherLink> otherLinks;
    UnitKind kind = UnitKind::kStandard;
    std::optional<UnitDatum> parameter;  // of a subsystem
    bool isInside = false;  // the file of the one that calls it
    bool hasCode = true, hasPairedAddresses = false, hasSignature = false;
    bool hasNumberedCalls = false;
    bool hasNumbers = false;  // what the engine and the linker write is described as numbers
    std::vector<NumberedClone> clones;
    std::vector<UnitDatum> tags;
    std::vector<std::string> friends;  // libraries
    bool isSubroutine = false;
    Instances instances = Instances::kOne;
    int32_t priority = 1;  // 0 to 4
    UnitOptions options;
    std::string once;      // code that runs before the first run; empty: there is none
    std::vector<std::string> firsts, measured;
    std::string library;  // empty: it belongs to none
    std::string file;     // empty: it is called as the description
    std::vector<std::string> classes;
    TypeDefinition definition;                // that the unit is
    std::vector<TypeDefinition> definitions;  // that it uses
    std::vector<std::string> declarations;  // in C, of the clusters that its data and calls have

    std::vector<UnitDatum> Terminals() const;
    std::vector<UnitDatum> Kept() const;   // also the values on wires
    std::vector<UnitDatum> Wires() const;  // number 1 and so on
    // Nodes count from 2, since 1 is the unit as a whole; the calls come behind them.
    int32_t NodeNumber(uint32_t node) const { return 2 + int32_t(node); }
    int32_t CallNumber(uint32_t call) const { return NodeNumber(nodes.size() + call); }
    TDR ConnectorPane() const;
};

// Gives the text of another description by its name.
using DescriptionText = std::function<std::string(const std::string& unit)>;

// Throws std::runtime_error, which says the line and what is wrong with it.
UnitDescription ReadDescription(const std::string& text, const DescriptionText& textOf);
