// Makes the descriptors that are read from a file or a peer, by their type code.
#pragma once
#include "types/core/descriptors/TDR.h"

// One object a kind, without state: any thread may use it.
class TDTypeFactory {
public:
    // A new writable descriptor without label and typedef, whose ConstructTD reads the rest; null when it
    // cannot be made. The reader stands behind the type code.
    virtual TDImpPtr CreateNewInstance(TDDataReader* reader, FileTypeCode typeCode, MgErr& err) = 0;  // err stays unless it fails
    // A descriptor that can interpret a record of the kind without reading it. Null: such records are not cached.
    virtual TDImpPtr CreateUnflattenHandler(FileTypeCode typeCode);

protected:
    ~TDTypeFactory() = default;
};

// The factory of most kinds. Imp has a constructor without arguments, or one that reads the kind's parts:
// Imp(TDDataReader*, int16_t typeCode). GetTD is the accessor of the kind's plain descriptor, if it has one.
//
//   using TDBooleanFactory = TDFactoryOf<TDBooleanImp, GetBoolTD>;
template <class Imp, const TDR& (*... GetTD)()> class TDFactoryOf final : public TDTypeFactory {
public:
    TDImpPtr CreateNewInstance(TDDataReader* reader, FileTypeCode typeCode, MgErr& err) override
    {
        if constexpr (std::constructible_from<Imp, TDDataReader*, int16_t>)
            return new Imp(reader, typeCode);
        else
            return new Imp;
    }
    TDImpPtr CreateUnflattenHandler(FileTypeCode typeCode) override
    {
        if constexpr (sizeof...(GetTD) == 1)
            return (GetTD(), ...).GetTDImpPtr();
        else
            return nullptr;
    }
};

constexpr int32_t kTypeFactories = 256;
extern TDTypeFactory* gTypeFactories[kTypeFactories];  // by type code; null: unknown

// The last registration of a code wins.
void RegisterTypeFactory(uint16_t typeCode, TDTypeFactory* factoryToKeep);  // a TDTypeCode
// The type manager's start and stop. Every kind has its lines in the table of TDTypeFactories.cpp.
void RegisterTypeFactories();
void ClearTypeFactories();

// The built-in descriptor of a bare type code, attribute or not; the null one, reported, for codes without.
const TDImpPtr& MakeDefault(TDTypeCode typeCode);
