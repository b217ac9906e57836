#include "core/DebugStream.h"
#include "types/core/TDTypeFactory.h"
#include <algorithm>
#include <initializer_list>

TDTypeFactory* gTypeFactories[kTypeFactories];

struct FactoryLine {
    uint16_t typeCode;
    TDTypeFactory* factory;
};

// Each kind adds a line for every type code that it reads: {kTCInt8, &gInt8Factory},
static constexpr std::initializer_list<FactoryLine> kFactories = {
};

TDImpPtr TDTypeFactory::CreateUnflattenHandler(int16_t) { return nullptr; }

void RegisterTypeFactory(uint16_t typeCode, TDTypeFactory* factory)
{
    if (typeCode >= kTypeFactories) {
        DBG_REPORT(kDWarn, "Registering an invalid type factory");
        return;
    }
    if (gTypeFactories[typeCode])
        DBG_REPORT(kDWarn, "Reregistering a type factory");
    gTypeFactories[typeCode] = factory;
}

void RegisterTypeFactories()
{
    for (const FactoryLine& line : kFactories)
        RegisterTypeFactory(line.typeCode, line.factory);
}

void ClearTypeFactories() { std::fill(std::begin(gTypeFactories), std::end(gTypeFactories), nullptr); }
