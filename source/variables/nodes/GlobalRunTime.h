// Variables that only this engine has: one datum in memory, and a lock. They need no module.
#pragma once
#include "variables/nodes/RunTimeInterface.h"

// The common part of the two interfaces for such variables.
class GlobalRunTimeInterfaceCommon {
public:
    // Returns the first byte of the configuration.
    static bool IsTimestampEnabled(VariableConfig config) { return *static_cast<const uint8_t*>(config); }
    static bool HaveSameDatum(VariableConfig config, VariableConfig other) { return IsTimestampEnabled(config) == IsTimestampEnabled(other); }
    static MgErr InitConfigVolatileData(const TDR& type, VariableConfig config, void** volatileData);  // throws JQExcept or std::bad_alloc
    static MgErr DisposeConfigVolatileData(OrNull<VolatileData> volatileData);
};

// Lets compiled code access the datum in place: the value, or the cluster of value and time stamp.
class GlobalRunTimeInterface final : public fq::variable::IVariableRunTimeDataPointer {
public:
    fq::hyx::Guid GetID() const override;
    uint32_t GetConfigSize() const override { return 1; }
    bool HaveSameDatum(VariableConfig config, VariableConfig other) const override
    {
        return GlobalRunTimeInterfaceCommon::HaveSameDatum(config, other);
    }
    MgErr InitConfigVolatileData(const TDR& type, OrNull<JQContext*> context, const std::string& variablePath, VariableConfig config,
                                 void** volatileData) override;
    MgErr DisposeConfigVolatileData(const TDR& type, OrNull<JQContext*> context, const std::string& variablePath, VariableConfig config,
                                    OrNull<VolatileData> volatileData) override;
    MgErr Reserve(const TDR& type, DSHeader* dataSpace, fq::variable::NodeData* node) override { return kNoErr; }
    MgErr Unreserve(const TDR& type, DSHeader* dataSpace, fq::variable::NodeData* node) override { return kNoErr; }
    bool ShouldPreventReadDataModification() override { return false; }
    void* GetDataPointer(fq::variable::NodeData* node) override;
    MgErr AcquireLock(fq::variable::NodeData* node) override;
    MgErr ReleaseLock(fq::variable::NodeData* node) override;
    bool IsTimestampEnabled(VariableConfig config) override { return GlobalRunTimeInterfaceCommon::IsTimestampEnabled(config); }
};

// Copies flat values of up to 8 bytes. Reading and writing always transfer 8 bytes.
class Global8ByteFlatRunTimeInterface final : public fq::variable::IVariableRunTimeProcs {
public:
    fq::hyx::Guid GetID() const override;
    uint32_t GetConfigSize() const override { return 1; }
    bool HaveSameDatum(VariableConfig config, VariableConfig other) const override
    {
        return GlobalRunTimeInterfaceCommon::HaveSameDatum(config, other);
    }
    // Returns kFailureErr if the type contains handles.
    MgErr InitConfigVolatileData(const TDR& type, OrNull<JQContext*> context, const std::string& variablePath, VariableConfig config,
                                 void** volatileData) override;
    MgErr DisposeConfigVolatileData(const TDR& type, OrNull<JQContext*> context, const std::string& variablePath, VariableConfig config,
                                    OrNull<VolatileData> volatileData) override;
    MgErr Reserve(const TDR& type, DSHeader* dataSpace, fq::variable::NodeData* node) override { return kNoErr; }
    MgErr Unreserve(const TDR& type, DSHeader* dataSpace, fq::variable::NodeData* node) override { return kNoErr; }
    bool ShouldPreventReadDataModification() override { return false; }
    int32_t Read(const TDR& type, DSHeader* dataSpace, fq::variable::NodeData* node, void* data, OrNull<ATime128*> time, Bool32* errorStatus,
                 OrNull<uint8_t*> waitFlag) override;
    int32_t Write(const TDR& type, DSHeader* dataSpace, fq::variable::NodeData* node, const void* data, Bool32* errorStatus,
                  uint8_t* unused) override;
    bool AddErrorStringToErrorCluster(fq::variable::NodeData* node, int32_t code, std::string* source) override { return false; }
    bool CanGenerateError() override { return false; }
    bool MightWaitOnFirstCall() override { return false; }
    uint32_t GetOccurrence(fq::variable::NodeData* node) override;
};
