// The values that outside code passes in a call record. It may set the size behind each value that
// it passes to 0; for the other values the unit then uses its own. Some outside code doesn't know
// that: it changes no size, or has the engine set them, and passes all values.
#pragma once
#include "exec/dataspace/DSHeader.h"
#include <algorithm>
#include <span>

// Returns whether the caller has changed no size. `given` is the record as the caller received it.
inline bool MarksNone(std::span<const KQParam> params, std::span<const KQParam> given)
{
    return std::ranges::equal(params, given, {}, &KQParam::size, &KQParam::size);
}

class PassedValues {
public:
    // Create one for the time of the call.
    PassedValues(KQParamTable* table, std::span<const KQParam> given) : m_params(table->Params(), given.size()), m_given(given)
    {
        if (!MarksNone(m_params, m_given))
            m_params = {};
        for (KQParam& param : m_params)
            param.size = 0;
    }
    ~PassedValues()
    {
        for (size_t i = 0; i < m_params.size(); i++)
            m_params[i].size = m_given[i].size;
    }
    PassedValues(const PassedValues&) = delete;
    PassedValues& operator=(const PassedValues&) = delete;

private:
    std::span<KQParam> m_params;  // empty if the caller has marked the values that it passes
    const std::span<const KQParam> m_given;
};
