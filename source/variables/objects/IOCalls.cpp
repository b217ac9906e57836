#include "variables/objects/IOCalls.h"
#include "variables/addresses/URL.h"
#include "variables/objects/CallbackStatus.h"

using namespace fq::variable;
using namespace fq::variable::dynamic;

// -- Variables

// Calls `call` with the I/O variable and its address, in the form that the module for the scan reads. Raises kBadObjRefErr for other
// objects.
template <class Call> static MgErr WithIOVariable(uint32_t refnum, Call call)
{
    return StatusOf([&](JQStatus& status) {
        const auto object = FindObject(refnum, kBadObjRefErr, status);
        IVariable* const variable = object ? object->asVariable(status) : nullptr;
        IIOVariable* const found = variable ? variable->asIOVariable() : nullptr;
        const auto* const url = found ? dynamic_cast<const WSQ_URL*>(found->url(status)) : nullptr;
        if (url)
            call(*found, url->kavloURLWStr(true).c_str(), status);
        else
            status.raise(kBadObjRefErr);
    });
}

MgErr fq_variable_dynamic_IOVariable_Force(uint32_t refnum, JqVariant** value)
{
    return WithIOVariable(refnum, [&](IIOVariable& variable, const char16_t* address, JQStatus& status) {
        if (value)
            variable.ForceVariable(address, value, status);
        else
            status.raise(kArgErr);
    });
}

MgErr fq_variable_dynamic_IOVariable_Unforce(uint32_t refnum)
{
    return WithIOVariable(refnum, [](IIOVariable& variable, const char16_t* address, JQStatus& status) { variable.UnforceVariable(address, status); });
}

// -- Engines

// Calls the operation of the engine behind the refnum.
template <auto operation, class... Args> static MgErr CallIOEngine(uint32_t refnum, Args... args)
{
    return StatusOf([&](JQStatus& status) {
        const auto engine = gEngineRefnumMap.Find(refnum);
        IIOVariableEngine* const found = engine ? engine->asIOVariableEngine() : nullptr;
        if (found)
            (found->*operation)(args..., status);
        else
            status.raise(kBadObjRefErr);
    });
}

MgErr fq_variable_dynamic_IOEngine_GetFaultListTimeCritical(uint32_t refnum, OrNull<uint8_t**> list, OrNull<uint32_t*> count)
{
    return CallIOEngine<&IIOVariableEngine::GetFaultList>(refnum, false, &list, count);
}

MgErr fq_variable_dynamic_IOEngine_SyncToIOScan(uint32_t refnum, uint64_t* value) { return CallIOEngine<&IIOVariableEngine::SyncToIOScan>(refnum, value); }
MgErr fq_variable_dynamic_IOEngine_ClearFaultConfig(uint32_t refnum, int32_t code) { return CallIOEngine<&IIOVariableEngine::ClearFaultConfig>(refnum, code); }

MgErr fq_variable_dynamic_IOEngine_AddFaultConfig(uint32_t refnum, void* config)
{
    return CallIOEngine<&IIOVariableEngine::AddFaultConfig>(refnum, config);
}

MgErr fq_variable_dynamic_IOEngine_ClearAllFaults(uint32_t refnum) { return CallIOEngine<&IIOVariableEngine::ClearAllFaults>(refnum); }
MgErr fq_variable_dynamic_IOEngine_ClearFault(uint32_t refnum, int32_t code) { return CallIOEngine<&IIOVariableEngine::ClearFault>(refnum, code); }
MgErr fq_variable_dynamic_IOEngine_ClearForcing(uint32_t refnum) { return CallIOEngine<&IIOVariableEngine::ClearForcing>(refnum); }
MgErr fq_variable_dynamic_IOEngine_RefreshAutoPublished(uint32_t refnum) { return CallIOEngine<&IIOVariableEngine::RefreshAutoPublished>(refnum); }

MgErr fq_variable_dynamic_IOEngine_SetFault(uint32_t refnum, int32_t code, OrNull<const uint8_t*> flag)
{
    return CallIOEngine<&IIOVariableEngine::SetFault>(refnum, code, flag ? *flag : uint8_t(0));
}
