// What the engine knows of a property or method stands in one row, in the file that does its work: of which type it is, what happens,
// and who may use it. Each such file ends in its table, in the order of the numbers. Whatever has no row is refused.
#pragma once
#include "core/Flags.h"
#include "server/properties/ValueCell.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/descriptors/StaticTD.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/texts/TDPath.h"
#include "types/kinds/texts/TDString.h"
#include <algorithm>
#include <concepts>
#include <initializer_list>
#include <span>

enum MemberFlags : uint32_t {
    kMemberPlain = 0,
    kRunsWithoutReservation = 0x1,  // writing it, or calling it, doesn't reserve the unit
    kNotOnThisTarget = 0x2,
    kLocalOnly = 0x8,               // refused to clients elsewhere
    kOnlyFromHosts = 0x10,          // from elsewhere written, or called, only by machines that may be development hosts
    kNeedsRootLevel = 0x20,         // waits until the main loop is in no other one
    kForControlKQ = 0x40,           // these three: also of units of that kind
    kForGlobalKQ = 0x80,
    kHandsOutRefs = 0x400,          // to this client, whose connection releases them in the end
    kMoreFromHosts = 0x800,         // such machines may call it for more than others
    kForPolyKQ = 0x1000,
    kAlwaysPosted = 0x2000,         // never on the thread of the connections
    kRunsUnit = 0x400000,
    kIsSerialized = 0x20000000,     // waits while another one such runs

    kReserves = kForControlKQ | kForGlobalKQ | kForPolyKQ,
    kOfRunning = kRunsWithoutReservation,  // there is nothing to run in a control or a global unit
    kUsual = kReserves | kOfRunning,
};
FLAGS(MemberFlags)

// Why nothing is done, and the error that says so.
enum Reason : int16_t {
    kIsDone = -1,
    kIgnored = kNoErr,                 // nothing happens, and nobody minds
    kNoSubsystem = kFailureErr,
    kNoService = kNotSupportedErr,     // what would do it is missing here
    kNoPanel = kWrongStateErr,
    kWhileEdited = kNotOnTargetErr,    // systems in which programs are written can, in a unit that is being edited
    kNowhere = kNoPropertyErr,         // no system can
    kFixed = kReadOnlyErr,             // can only be read
    kNoMethod = kNoMethodErr,          // no system can call that
    kElsewhere = kNotInThisSystemErr,  // systems in which programs are written can
    kNoneOfThese = kNotImplementedErr,
};

using MemberType = const TDR& (*)();

// A function, or the reason why there is none. Null is neither, so that a forgotten column doesn't compile.
template <class Function> struct Work {
    constexpr Work(Reason reason) : why(reason) {}
    template <std::convertible_to<Function> Does> constexpr Work(Does work) : does(work) {}
    Work(std::nullptr_t) = delete;

    Function does = nullptr;
    Reason why = kIsDone;
};

// -- Properties

struct PropertyFacts {
    bool Exists() const { return notRead != kNowhere || notWritten != kNowhere; }
    // Null: any, or the value doesn't matter.
    const TDR& TypeFor(bool reads) const { return type && (reads ? notRead : notWritten) == kIsDone ? type() : GNullTD(); }

    uint32_t number;
    MemberType type;  // GNullTD: any. Null: there is no row
    MemberFlags flags;
    Reason notRead, notWritten;
    const char* name = "";
};

// Functions throw JQExcept with the error. The names are for those who read the tables, and for explanations of errors.
template <class... Owner> struct Property : PropertyFacts {
    using Function = void (*)(Owner..., ValueCell value);
    constexpr Property(uint32_t property, const char* nameOrNone, OrNull<MemberType> itsType, Work<Function> reads, Work<Function> writes,
                       MemberFlags itsFlags = kUsual)
        : PropertyFacts{property, itsType, itsFlags, reads.why, writes.why, nameOrNone}, read(reads.does), write(writes.does)
    {
    }

    Function read, write;
};

// -- Methods

template <MemberType kType> struct Output {};
template <MemberType kType> inline constexpr Output<kType> Out;

struct MethodParameter {
    constexpr MethodParameter(MemberType itsType) : type(itsType), isOutput(false) {}
    template <MemberType kType> constexpr MethodParameter(Output<kType>) : type(kType), isOutput(true) {}

    MemberType type;
    bool isOutput;
};

// What a method gives, then its parameters. GNullTD: nothing.
template <auto... kTypes> inline constexpr MethodParameter Takes[] = {kTypes...};

struct MethodFacts {
    const TDR& TypeOf(int32_t parameter) const { return size_t(parameter) < types.size() ? types[size_t(parameter)].type() : GNullTD(); }
    bool IsOutput(int32_t parameter) const { return parameter == 0 || (size_t(parameter) < types.size() && types[size_t(parameter)].isOutput); }

    uint32_t number;
    std::span<const MethodParameter> types;  // empty: there is no row
    MemberFlags flags;
    Reason notCalled;
    const char* name = "";
};

template <class Call> struct Method : MethodFacts {
    using Function = MgErr (*)(const Call& call);  // these may throw
    constexpr Method(uint32_t method, const char* nameOrNone, std::span<const MethodParameter> typesOrNone, Work<Function> calls,
                     MemberFlags itsFlags = kUsual)
        : MethodFacts{method, typesOrNone, itsFlags, calls.why, nameOrNone}, call(calls.does)
    {
    }

    Function call;
};

template <class Call> MgErr GiveOne(const Call& call)
{
    call.Give(0, 1u);
    return kNoErr;
}

// -- Tables

template <class Row> const Row* FindRow(std::initializer_list<std::span<const Row>> sortedTables, uint32_t member)
{
    for (const std::span<const Row> table : sortedTables)
        if (const auto found = std::ranges::lower_bound(table, member, {}, &Row::number); found != table.end() && found->number == member)
            return &*found;
    return nullptr;
}
