// Outside code fills the record of a call, and may put a 0 behind each value that it passes; the unit then has its own for the others. Some of
// it doesn't know that. It leaves all marks as it got them, or has the engine write them, and passes every value.
#pragma once
#include "exec/dataspace/DSHeader.h"
#include <algorithm>
#include <span>

// Given: the record as the caller got it.
inline bool MarksNone(std::span<const KQParam> params, std::span<const KQParam> given)
{
    return std::ranges::equal(params, given, {}, &KQParam::size, &KQParam::size);
}

class PassedValues {
public:
    // For the time of the call.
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
    std::span<KQParam> m_params;  // none: he has marked some
    const std::span<const KQParam> m_given;
};
