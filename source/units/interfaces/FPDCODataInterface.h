// The values of a unit's terminals and panel objects, by index: the present value, the default and the previous value.
// Main thread.
#pragma once
#include "components/Forward.h"
#include "core/memory/Counted.h"
#include "core/memory/CountedPtr.h"
#include "types/core/descriptors/TDR.h"
#include <vector>

// The values of one object. CountedPtr counts its users.
class FPDCOData : public RefCounted<FPDCOData> {
public:
    explicit FPDCOData(OrNull<Gexon*> owner) : m_owner(owner) {}
    FPDCOData(const FPDCOData&) = delete;
    FPDCOData& operator=(const FPDCOData&) = delete;

    // `operate` and `defaultData` are data of that type. If a context is given, the stored type belongs to it.
    [[nodiscard]] MgErr Init(const TDR& type, const void* operate, const void* defaultData, OrNull<JQContext*> context);

    void* Operate() const { return m_operate; }
    void* Default() const { return m_default; }
    void* Old() const { return m_old; }
    TDR& Type() { return m_type; }
    Gexon* Owner() const { return m_owner; }

private:
    friend RefCounted;
    ~FPDCOData();
    MgErr MakeData();

    void* m_operate = nullptr;
    void* m_default = nullptr;
    void* m_old = nullptr;
    TDR m_type;
    Gexon* m_owner;
};

class FPDCODataInterface {
public:
    FPDCODataInterface() = default;
    // Copies the records for a clone, into the clone's context if one is given. Throws JQExcept or std::bad_alloc.
    FPDCODataInterface(const FPDCODataInterface& source, OrNull<JQContext*> context, OrNull<Gexon*> owner);
    FPDCODataInterface& operator=(const FPDCODataInterface&) = delete;

    // Makes one record for each panel object of the data space. Stops at the first error and returns it; the later
    // slots are null.
    [[nodiscard]] MgErr Init(DataSpace* dataSpace);
    void Clear();

    // These return null if there is no such object.
    FPDCOData* GetData(int32_t element) const;
    void* GetOperateDataPtr(int32_t element) const;
    void* GetDefaultDataPtr(int32_t element) const;
    void* GetOldDataPtr(int32_t element) const;
    TDR* GetOpDataTDR(int32_t element) const;
    int32_t NumDCOs() const { return int32_t(m_data.size()); }

    // These throw std::bad_alloc.
    void AddDCO(int32_t element, FPDCOData* data);   // an index behind the end adds empty slots up to it
    void InsertDCO(int32_t position, FPDCOData* data);  // inserts before that position
    void RemoveDCO(int32_t element);  // later objects move down
    void ClearDCO(int32_t element);
    bool GetIsDSInSync() const { return m_inSync; }

private:
    FPDCOData* DataFor(const char* operation, int32_t element) const;

    std::vector<CountedPtr<FPDCOData>> m_data;
    bool m_inSync = false;
};
