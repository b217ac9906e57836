/*
 * Sets up what a run-time interface keeps for one variable, and releases it with the last
 * reference. The constructor calls InitConfigVolatileData, and the destructor passes the same
 * type, context, path and configuration to DisposeConfigVolatileData. Records copy the instance's
 * pointers and hold a reference to it, which keeps them valid. A record's name can change later,
 * so it is guarded by gRecordNames.
 */
#include "variables/links/VariableInstance.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/threads/Lock.h"
#include "variables/nodes/InterfaceRegistry.h"

namespace fq::variable {

// -- Instances

static bool CanRead(const IVariableRunTimeBase& interface, const VariableLinkerInfo& info)
{
    const bool isSound = info.IsReadableBy(interface);
    if (!isSound)
        DBG_REPORT(kDWarn, "A shared variable's configuration has " << info.configType.DataSize() << " bytes that its run time can't read");
    return isSound;
}

VariableInstance::VariableInstance(const VariableLinkerInfo& info, OrNull<JQContext*> context, const std::string& variablePath)
    : m_interface(VariableRunTimeInterfaceRegistry::lookup(info.runTimeInterfaceId)), m_variableType(info.variableType),
      m_configData(info.configData), m_context(context), m_path(variablePath)
{
    // This check must come before InitConfigVolatileData, which gets the configuration as a bare
    // pointer without its type.
    if (m_interface && (!m_variableType || !CanRead(*m_interface, info)))
        m_interface = nullptr;
    if (!m_interface)
        return;
    const MgErr err = m_interface->InitConfigVolatileData(m_variableType, m_context, m_path, GetConfig(), &m_volatileData);
    // A constructor that throws runs no destructor, so DisposeConfigVolatileData is only called
    // after a successful initialization.
    if (err)
        throw JQExcept(err, "VRTILO::Load: calling InitConfigVolatileData", __FILE__, __LINE__);
}

VariableInstance::~VariableInstance()
{
    // Volatile data exists only if there was an interface to create it, so m_interface needs no
    // check.
    if (m_volatileData)
        (void)m_interface->DisposeConfigVolatileData(m_variableType, m_context, m_path, GetConfig(), m_volatileData);
}

// -- The records that data spaces have of instances

static constinit Lock<"gRecordNames"> gRecordNames;  // clumps that report an error read a name while the linker changes it

static VariableRunTimeKind KindOf(OrNull<const IVariableRunTimeBase*> interface)
{
    return interface ? interface->GetKind() : fq::variable::VariableRunTimeKind(-1);
}

// kind is computed from the member interface, which therefore has to be declared before it.
VariableRunTimeRecord::VariableRunTimeRecord(const SmartPtr<VariableInstance>& itsInstance, const std::string& variablePath)
    : interface(itsInstance->GetInterface()), kind(KindOf(interface)), config(itsInstance->GetConfig()),
      volatileData(itsInstance->GetVolatileData()), m_instance(itsInstance), m_name(variablePath)
{
}

VariableRunTimeRecord::VariableRunTimeRecord(const VariableRunTimeRecord& other, IVariableRunTimeBase* itsInterface, VariableConfig itsConfig,
                                             VolatileData itsVolatileData)
    : interface(itsInterface), kind(KindOf(interface)), config(itsConfig), volatileData(itsVolatileData), m_instance(other.m_instance),
      m_name(other.GetName())
{
}

VariableRunTimeRecord::~VariableRunTimeRecord() = default;

std::string VariableRunTimeRecord::GetName() const
{
    const std::lock_guard hold(gRecordNames);
    return m_name;
}

void VariableRunTimeRecord::SetName(const std::string& variablePath)
{
    // The copy is made before the lock is taken, and the old text is freed after it is released,
    // because hold is destroyed before copy.
    std::string copy = variablePath;
    const std::lock_guard hold(gRecordNames);
    m_name.swap(copy);
}

}  // namespace fq::variable
