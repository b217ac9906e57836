// The parameters of a method call. Parameter 0 receives the method's result. A parameter that the
// caller has left out has no place, and the method uses its default.
#pragma once
#include "server/properties/ValueCell.h"
#include "server/ServerCalls.h"
#include <string>

class MethodCall {
public:
    MethodCall(const JQMethCallRec& call, MethodOutcome* outcome)
        : caller(call.caller), errorText(outcome->errorText), mayWait(outcome->mayWait), async(&outcome->async), m_count(call.count), m_parameters(call.parameters) {}

    void* Place(int32_t parameter) const { return parameter < m_count ? m_parameters[parameter].data : nullptr; }
    bool Has(int32_t parameter) const { return Place(parameter) != nullptr; }
    JqVariant** VariantPlace(int32_t parameter) const { return static_cast<JqVariant**>(Place(parameter)); }
    ValueCell Cell(int32_t parameter) const { return ValueCell(Place(parameter)); }  // call only if Has(parameter)

    template <class T> T Value(int32_t parameter, T otherwise = {}) const { return Has(parameter) ? *static_cast<T*>(Place(parameter)) : otherwise; }
    bool Flag(int32_t parameter, bool otherwise = false) const { return Value<uint8_t>(parameter, otherwise) != 0; }
    std::string Text(int32_t parameter) const { return Has(parameter) ? std::string(Cell(parameter).Text()) : std::string(); }
    PathRef PathValue(int32_t parameter) const { return Has(parameter) ? Cell(parameter).PathValue() : PathRef(); }

    // The Give functions do nothing if the parameter has no place.
    template <class T> void Give(int32_t parameter, T value) const
    {
        if (Has(parameter))
            *static_cast<T*>(Place(parameter)) = value;
    }
    void GiveFlag(int32_t parameter, bool value) const { Give(parameter, uint8_t(value)); }
    void GiveText(int32_t parameter, std::string_view text) const
    {
        if (Has(parameter))
            Cell(parameter).PutText(text);
    }

    const Caller caller;
    const PStr errorText;
    const bool mayWait;          // the caller can take an answer that comes later
    MethAsyncRef** const async;  // set it and return kInProgressErr if the answer comes later

private:
    const int32_t m_count;
    JQObjParamRec* const m_parameters;
};
