// Implements ICallbackModule with a table of exactly count routines. Define a module like this:
//     class MathCallbacks : public gencode::CallbackModule_T<MathCallbacks, 5, 2> {
//     public:
//         using CallbackModule_T::CallbackModule_T;
//         static constexpr const char* M_name = "MathCallbacks";
//     };
#pragma once
#include "gencode/GencodeCallbacksRegistry.h"
#include <cstring>

namespace gencode {

template <class Table, short categoryID, short count> class CallbackModule_T : public ICallbackModule {
public:
    explicit CallbackModule_T(const RTRoutine (&routinesToKeep)[count]) : m_routines(routinesToKeep) {}

    short CategoryID() const override { return categoryID; }
    short NumCallbacks() const override { return count; }
    const char* CategoryName() const override { return Table::M_name; }
    int32_t GetCallbackInfoLevel() const override { return 1; }
    RTRoutine GetCallback(short index) const override { return index >= 0 && index < count ? m_routines[index] : nullptr; }
    const char* GetCallbackName(short index) const override { return nullptr; }
    int32_t GetCallbackArgCount(short index) const override { return -1; }

    short FindCallback(RTRoutine routine) const override
    {
        for (short n = 0; n < count; n++)
            if (m_routines[n] == routine)
                return n;
        return -1;
    }

    short FindCallbackByName(const char* name) const override { return FindCallbackByNameWithinRange(name, 0, count); }

    short FindCallbackByNameWithinRange(const char* name, short first, short last) const override
    {
        for (int n = first; n <= last && n < count; n++) {
            const char* own = GetCallbackName(short(n));
            if (own && std::strcmp(own, name) == 0)
                return short(n);
        }
        return -1;
    }

private:
    const RTRoutine* m_routines;
};

}  // namespace gencode
