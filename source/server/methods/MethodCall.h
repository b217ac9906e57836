// The parameters of a method as the caller gave them: 0 takes what the method gives. What he left out has no place, and counts as
// the method's default.
#pragma once
#include "server/properties/ValueCell.h"
#include "server/ServerCalls.h"
#include <string>

class MethodCall {
public:
    MethodCall(const JQMethCallRec& call, MethodOutcome* outcome)
        : caller(call.caller), errorText(outcome->errorText), mayWait(outcome->mayWait), async(&outcome->async), m_count(call.count), m_parameters(call.parameters) {}

    void* Place(int32_t i) const { return i < m_count ? m_parameters[i].data : nullptr; }
    bool Has(int32_t i) const { return Place(i) != nullptr; }
    JqVariant** VariantPlace(int32_t i) const { return static_cast<JqVariant**>(Place(i)); }
    ValueCell Cell(int32_t i) const { return ValueCell(Place(i)); }  // Has(i)

    template <class T> T Value(int32_t i, T otherwise = {}) const { return Has(i) ? *static_cast<T*>(Place(i)) : otherwise; }
    bool Flag(int32_t i, bool otherwise = false) const { return Value<uint8_t>(i, otherwise) != 0; }
    std::string Text(int32_t i) const { return Has(i) ? std::string(Cell(i).Text()) : std::string(); }
    PathRef PathValue(int32_t i) const { return Has(i) ? Cell(i).PathValue() : PathRef(); }

    // Nothing happens where there is no place.
    template <class T> void Give(int32_t i, T value) const
    {
        if (Has(i))
            *static_cast<T*>(Place(i)) = value;
    }
    void GiveFlag(int32_t i, bool value) const { Give(i, uint8_t(value)); }
    void GiveText(int32_t i, std::string_view text) const
    {
        if (Has(i))
            Cell(i).PutText(text);
    }

    const Caller caller;
    const PStr errorText;
    const bool mayWait;          // he takes an answer that comes later
    MethAsyncRef** const async;  // with kInProgressErr it takes the answer that comes later

private:
    const int32_t m_count;
    JQObjParamRec* const m_parameters;
};
