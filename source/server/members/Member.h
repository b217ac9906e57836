// Each property or method that the engine knows has one row, in the file that implements it. The
// row gives its type, its functions, and who may use it. Each such file ends in its table, sorted
// by number. Requests for numbers without a row are refused.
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
    kRunsWithoutReservation = 0x1,  // writing or calling it doesn't reserve the unit
    kNotOnThisTarget = 0x2,
    kLocalOnly = 0x8,               // refused to clients on other machines
    kOnlyFromHosts = 0x10,          // clients on other machines may write or call it only if they may be development hosts
    kNeedsRootLevel = 0x20,         // waits until the main loop isn't nested
    kForControlKQ = 0x40,           // also available for control units
    kForGlobalKQ = 0x80,            // also available for global units
    kHandsOutRefs = 0x400,          // the client gets references, which its connection releases when it closes
    kMoreFromHosts = 0x800,         // clients that may be development hosts can do more with it than others
    kForPolyKQ = 0x1000,            // also available for polymorphic units
    kAlwaysPosted = 0x2000,         // never runs on the connections' thread
    kRunsUnit = 0x400000,
    kIsSerialized = 0x20000000,     // waits while another member with this flag runs

    kReserves = kForControlKQ | kForGlobalKQ | kForPolyKQ,
    kOfRunning = kRunsWithoutReservation,  // not for control units and global units, which can't run
    kUsual = kReserves | kOfRunning,
};
FLAGS(MemberFlags)

// Why a request isn't carried out, with the error that is returned for it.
enum Reason : int16_t {
    kIsDone = -1,
    kIgnored = kNoErr,                 // nothing happens, without an error
    kNoSubsystem = kFailureErr,
    kNoService = kNotSupportedErr,     // the service that would do it is missing here
    kNoPanel = kWrongStateErr,
    kWhileEdited = kNotOnTargetErr,    // only possible in systems in which programs are written, while the unit is edited
    kNowhere = kNoPropertyErr,         // not possible in any system
    kFixed = kReadOnlyErr,             // can only be read
    kNoMethod = kNoMethodErr,          // no system can call it
    kElsewhere = kNotInThisSystemErr,  // only possible in systems in which programs are written
    kNoneOfThese = kNotImplementedErr,
};

using MemberType = const TDR& (*)();

// A function, or the reason why there is none. Null isn't allowed, so a forgotten column doesn't
// compile.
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
    // Returns null if any type is allowed, or if the value doesn't matter.
    const TDR& TypeFor(bool reads) const { return type && (reads ? notRead : notWritten) == kIsDone ? type() : GNullTD(); }

    uint32_t number;
    MemberType type;  // GNullTD accepts any type; null if there is no such property
    MemberFlags flags;
    Reason notRead, notWritten;
    const char* name = "";
};

// The functions throw JQExcept with the error. The names serve readers of the tables, and
// explanations of errors.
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

// The type of a method's result, then those of its parameters. GNullTD means that there is no
// result.
template <auto... kTypes> inline constexpr MethodParameter Takes[] = {kTypes...};

struct MethodFacts {
    const TDR& TypeOf(int32_t parameter) const { return size_t(parameter) < types.size() ? types[size_t(parameter)].type() : GNullTD(); }
    bool IsOutput(int32_t parameter) const { return parameter == 0 || (size_t(parameter) < types.size() && types[size_t(parameter)].isOutput); }

    uint32_t number;
    std::span<const MethodParameter> types;  // empty if there is no row
    MemberFlags flags;
    Reason notCalled;
    const char* name = "";
};

template <class Call> struct Method : MethodFacts {
    using Function = MgErr (*)(const Call& call);  // may throw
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
