// Registers classes that each implement many kinds of methods, with one table row for each kind. The class needs a
// constructor that takes the kind's number, no arguments ({}) and the record's flags, and a function Read that
// reads the rest of the record.
#pragma once
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "objects/remote/RMethod.h"
#include <span>

namespace fq::jq::remoteobject {

// flags: RMethodFlags, as a stream contains them.
template <class Method, auto kID> MgErr MakeFromStream(uint32_t flags, BinDataReader& reader, CountedPtr<RMethod>* method)
{
    return CodeOf([&] {
        const CountedPtr made = new Method(kID, {}, RMethodFlags(flags));
        OrThrow(made->Read(reader));
        *method = made.Get();
    });
}

template <class Method, auto kID> MgErr ExecuteFromStream(uint32_t flags, BinDataReader& reader, OrNull<RemoteObj*> obj, CallReturned* result)
{
    return CodeOf([&] {
        const CountedPtr method = new Method(kID, {}, RMethodFlags(flags));
        OrThrow(method->Read(reader));
        if (obj)
            method->Execute(obj);
    });
}

template <class Method, auto... kIDs> [[nodiscard]] MgErr RegisterMethodKinds()
{
    static constexpr struct {
        uint32_t id;
        RMethodDeSerializers::QueryUnFlattenProc make;
        RMethodDeSerializers::DeSerializeAndExecuteProc execute;
    } kKinds[] = {{uint32_t(kIDs), MakeFromStream<Method, kIDs>, ExecuteFromStream<Method, kIDs>}...};
    MgErr err = kNoErr;
    for (const auto& kind : kKinds) {
        err = err ? err : RMethodDeSerializers::RegisterQueryUnFlattenProc(kind.id, kind.make);
        err = err ? err : RMethodDeSerializers::RegisterDeSerializeAndExecuteProc(kind.id, kind.execute);
    }
    return err;
}

// Prints a text with values. In the pattern, $0 stands for the first word, #0 for the first word as an unsigned
// number, and $s for the size.
inline void PrintPattern(DebugStream& text, const char* pattern, std::span<const int32_t> words, uint32_t size = 0)
{
    for (const char* at = pattern; *at; at++) {
        if (*at != '$' && *at != '#')
            text << *at;
        else if (const char what = *++at; what == 's')
            text << size;
        else if (at[-1] == '#')
            text << uint32_t(words[what - '0']);
        else
            text << words[what - '0'];
    }
}

}  // namespace fq::jq::remoteobject
