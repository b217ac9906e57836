// Makes the descriptors that are read from a file or a peer, by their type code.
#pragma once
#include "types/core/descriptors/TDR.h"

// There is one factory object for each kind. It has no state, so any thread may use it.
class TDTypeFactory {
public:
    // Returns a new writable descriptor without label and typedef; its ConstructTD then reads the rest. Returns null
    // and sets `err` if the descriptor can't be made. The reader must be positioned behind the type code.
    // That may be any number that a file contains.
    virtual TDImpPtr CreateNewInstance(TDDataReader* reader, int16_t typeCode, MgErr& err) = 0;  // leaves `err` unchanged on success
    // Returns a descriptor that can interpret records of this kind without reading them first. Returns null if
    // records of the kind are not cached.
    virtual TDImpPtr CreateUnflattenHandler(int16_t typeCode);

protected:
    ~TDTypeFactory() = default;
};

// The factory class that most kinds use. Imp needs a constructor without arguments, or one that reads the kind's
// parts: Imp(TDDataReader*, int16_t typeCode). GetTD is the accessor of the kind's plain descriptor, if it has one.
//
//   using TDBooleanFactory = TDFactoryOf<TDBooleanImp, GetBoolTD>;
template <class Imp, const TDR& (*... GetTD)()> class TDFactoryOf final : public TDTypeFactory {
public:
    TDImpPtr CreateNewInstance(TDDataReader* reader, int16_t typeCode, MgErr& err) override
    {
        if constexpr (std::constructible_from<Imp, TDDataReader*, int16_t>)
            return new Imp(reader, typeCode);
        else
            return new Imp;
    }
    TDImpPtr CreateUnflattenHandler(int16_t typeCode) override
    {
        if constexpr (sizeof...(GetTD) == 1)
            return (GetTD(), ...).GetTDImpPtr();
        else
            return nullptr;
    }
};

constexpr int32_t kTypeFactories = 256;
extern TDTypeFactory* gTypeFactories[kTypeFactories];  // indexed by type code; null for an unknown code

// Registers a factory for a type code, which is a TDTypeCode. It replaces an earlier factory for that code.
void RegisterTypeFactory(uint16_t typeCode, TDTypeFactory* factoryToKeep);
// Called when the type manager starts and stops. Each kind has its lines in the table of TDTypeFactories.cpp.
void RegisterTypeFactories();
void ClearTypeFactories();

// Returns the built-in descriptor for a type code without further parts. The code may have its attribute bit set.
// Returns the null descriptor, and reports it, if the code has no built-in descriptor.
const TDImpPtr& MakeDefault(TDTypeCode typeCode);
