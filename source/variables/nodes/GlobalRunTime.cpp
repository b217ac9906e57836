#include "variables/nodes/GlobalRunTime.h"
#include "core/DebugStream.h"
#include "core/IUnknown.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "core/threads/ThMutex.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/kinds/containers/TDCluster.h"
#include <algorithm>
#include <memory>

using fq::variable::NodeData;

// -- One variable

namespace {

constexpr int32_t kLeastBytes = 8;  // because some callers copy 8 bytes, whatever the type

class GlobalVariable {
public:
    GlobalVariable(const TDR& type, bool hasTimestamp)
        : m_type(hasTimestamp ? WithTimestamp(type) : type), m_data(OrThrow(DSNewPClr(uint32_t(std::max(m_type.DataSize(), kLeastBytes)))))
    {
        MgErr err = m_type.InflateDefData(m_data, kForNewDatum, kIsClear);
        const char* failed = "GlobalRunTimeInterface::InitConfigVolatileData: Could not inflate default data";
        if (!err && (err = ThMutexCreate(&m_mutex, "shared variable")))
            failed = "GlobalRunTimeInterface::InitConfigVolatileData: Could not create mutex";
        if (err) {
            Dispose();
            throw JQExcept(err, failed, __FILE__, __LINE__);
        }
    }
    ~GlobalVariable() { Dispose(); }
    GlobalVariable(const GlobalVariable&) = delete;
    GlobalVariable& operator=(const GlobalVariable&) = delete;

    void* Data() const { return m_data; }
    ThMutex Mutex() const { return m_mutex; }

private:
    static TDR WithTimestamp(const TDR& type)
    {
        TDWCluster cluster(nullptr);
        cluster << type << GetATime128TD();
        return TDRCluster(cluster);
    }
    void Dispose()
    {
        ThMutexDestroy(m_mutex);
        (void)m_type.DeflateDatum(m_data, 1);
        DSDisposePtr(m_data);
    }

    const TDR m_type;
    void* const m_data;
    ThMutex m_mutex = nullptr;
};

const GlobalVariable& VariableOf(const NodeData* node) { return *static_cast<const GlobalVariable*>(node->record->volatileData); }

}  // namespace

MgErr GlobalRunTimeInterfaceCommon::InitConfigVolatileData(const TDR& type, VariableConfig config, void** volatileData)
{
    *volatileData = new GlobalVariable(type, IsTimestampEnabled(config));
    return kNoErr;
}

MgErr GlobalRunTimeInterfaceCommon::DisposeConfigVolatileData(OrNull<VolatileData> volatileData)
{
    delete static_cast<GlobalVariable*>(volatileData);
    return kNoErr;
}

// -- In place

fq::hyx::Guid GlobalRunTimeInterface::GetID() const { return fq::hyx::Guid(GuidOf("6F4D119C-CAB7-415A-A879-AFA62CFCD56D")); }

MgErr GlobalRunTimeInterface::InitConfigVolatileData(const TDR& type, OrNull<JQContext*> context, const std::string& variablePath, VariableConfig config,
                                                     void** volatileData)
{
    return GlobalRunTimeInterfaceCommon::InitConfigVolatileData(type, config, volatileData);
}

MgErr GlobalRunTimeInterface::DisposeConfigVolatileData(const TDR& type, OrNull<JQContext*> context, const std::string& variablePath, VariableConfig config,
                                                        OrNull<VolatileData> volatileData)
{
    return GlobalRunTimeInterfaceCommon::DisposeConfigVolatileData(volatileData);
}

void* GlobalRunTimeInterface::GetDataPointer(NodeData* node) { return VariableOf(node).Data(); }

MgErr GlobalRunTimeInterface::AcquireLock(NodeData* node)
{
    ThMutexAcquire(VariableOf(node).Mutex());
    return kNoErr;
}

MgErr GlobalRunTimeInterface::ReleaseLock(NodeData* node)
{
    ThMutexRelease(VariableOf(node).Mutex());
    return kNoErr;
}

// -- By copies of 8 bytes

fq::hyx::Guid Global8ByteFlatRunTimeInterface::GetID() const { return fq::hyx::Guid(GuidOf("6F8A21EA-23C9-4E21-BD72-260E03A3802D")); }

MgErr Global8ByteFlatRunTimeInterface::InitConfigVolatileData(const TDR& type, OrNull<JQContext*> context, const std::string& variablePath,
                                                              VariableConfig config, void** volatileData)
{
    if (type.DataShapeOne())
        return kFailureErr;  // two owners of one handle would dispose of it twice
    return GlobalRunTimeInterfaceCommon::InitConfigVolatileData(type, config, volatileData);
}

MgErr Global8ByteFlatRunTimeInterface::DisposeConfigVolatileData(const TDR& type, OrNull<JQContext*> context, const std::string& variablePath,
                                                                 VariableConfig config, OrNull<VolatileData> volatileData)
{
    return GlobalRunTimeInterfaceCommon::DisposeConfigVolatileData(volatileData);
}

int32_t Global8ByteFlatRunTimeInterface::Read(const TDR& type, DSHeader* dataSpace, NodeData* node, void* data, OrNull<ATime128*> time,
                                              Bool32* errorStatus, OrNull<uint8_t*>)
{
    const ThMutexHolder hold(VariableOf(node).Mutex());
    std::copy_n(static_cast<const uint8_t*>(VariableOf(node).Data()), kLeastBytes, static_cast<uint8_t*>(data));
    *errorStatus = 0;
    return kNoErr;
}

int32_t Global8ByteFlatRunTimeInterface::Write(const TDR& type, DSHeader* dataSpace, NodeData* node, const void* data, Bool32* errorStatus,
                                               uint8_t*)
{
    const ThMutexHolder hold(VariableOf(node).Mutex());
    std::copy_n(static_cast<const uint8_t*>(data), kLeastBytes, static_cast<uint8_t*>(VariableOf(node).Data()));
    *errorStatus = 0;
    return kNoErr;
}

uint32_t Global8ByteFlatRunTimeInterface::GetOccurrence(NodeData*)
{
    DBG_REPORT(kDWarn, "Gloabl8ByteFlatRunTimeInterface::GetNewDataNotificationOccurrence: This should never be called");
    return 0;
}
