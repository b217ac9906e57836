// The common base of all data objects. The interface is the first base class, so an object's address is also that of
// its interface.
#pragma once
#include "core/DebugStream.h"
#include "core/memory/Counted.h"
#include "data/interfaces/JQDataInterface.h"
#include <type_traits>

MgErr DataObjectEquals(IJQData* object, IJQData* other, Bool32* equal);
// Creates an object for an element of an array or a field of a cluster. If the part already is an array object,
// returns that object.
[[nodiscard]] MgErr ObjectOfPart(const TDR& type, void* datum, bool makeCopy, IJQData** object);
// Replaces a datum by a copy of the value and releases the old datum. Returns kArgErr if the value has another type.
[[nodiscard]] MgErr StoreValue(const TDR& type, void* datum, IJQData* value);
// Returns whether the object owns its datum, which the caller may then take over. Returns false for objects from
// outside code.
bool OwnsDatum(IJQData* object);
// QueryInterface returns the address of a bool for this identifier.
inline constexpr _GUID kOwnershipInside = GuidOf("D94A6F0E-17B3-4E5D-A2C8-6B0F3E81C5D7");

template <class I, const _GUID& kInterfaceId, const _GUID& kClassId>
class CJQDataImpl : public CountedObject<I>, public JQDataInterfaceBase {
public:
    int32_t QueryInterface(const _GUID& id, void** object) override
    {
        if (!object)
            return kBadArgumentResult;
        if (id == IID_JQDataInterfaceBase)
            return *object = static_cast<JQDataInterfaceBase*>(this), 0;
        if (id == kOwnershipInside)
            return *object = &m_ownsData, 0;
        if (id != kInterfaceId && id != kClassId && id != IID_IUnknown && id != IID_IJQData)
            return kNoInterfaceResult;
        *object = static_cast<I*>(this);
        return this->AddRef(), 0;
    }

    MgErr GetType(IJQTypeDescriptor** type) override
    {
        if (!type)
            return kArgErr;
        m_typeDesc->AddRef();
        *type = m_typeDesc;
        return kNoErr;
    }
    MgErr Equals(IJQData* other, Bool32* equal) override { return DataObjectEquals(this, other, equal); }
    MgErr Copy(IJQData** copy) override { return JQDataInterfaceFactory(m_typeDesc, GetInternalDataPtr(false), kCopyDatum, true, copy); }

    MgErr SetInternalDataPtr(void* datumToKeep) override
    {
        DBG_REPORT(kDWarn, "Invalid call to SetInternalDataPtr for non-pointer interface");
        return kArgErr;
    }

protected:
    CJQDataImpl(IJQTypeDescriptor* typeDesc, bool ownsData)
        : CountedObject<I>(CountedObject<I>::kOfItsMaker), m_ownsData(ownsData), m_typeDesc(typeDesc)
    {
        m_typeDesc->AddRef();
    }
    ~CJQDataImpl() override
    {
        if (const uint32_t left = uint32_t(this->RefCount()))
            DBG_REPORT(kDWarnInternal, "CJQDataImpl::~CJQDataImpl : Reference Count was not zero (count = " << left << ")");
        m_typeDesc->Release();
    }

    bool m_ownsData;  // the destructor disposes of the datum
    IJQTypeDescriptor* const m_typeDesc;
};

// Stores the datum of an object, a V: in the object itself (Stored is V), or elsewhere (Stored is V*).
template <class V, class Stored> class DatumPlace {
public:
    static constexpr bool kRefers = std::is_same_v<Stored, V*>;
    static_assert(kRefers || std::is_same_v<Stored, V>);

    explicit DatumPlace(OrNull<void*> datum) : m_data(From(datum)) {}  // null only if Stored is V*
    V* Get()
    {
        if constexpr (kRefers)
            return m_data;
        else
            return &m_data;
    }
    void Set(void* datum) requires kRefers { m_data = static_cast<V*>(datum); }

private:
    static Stored From(OrNull<void*> datum)
    {
        if constexpr (kRefers)
            return static_cast<V*>(datum);
        else
            return *static_cast<V*>(datum);
    }

    Stored m_data;
};
