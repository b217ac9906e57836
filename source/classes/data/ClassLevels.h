// A value of a class has one level of private data for each class in its ancestry.
#pragma once
#include "classes/objects/OMUDClass.h"

struct ClassLevel {
    const OMUDClass* cls;

    const TDR& Type() const { return cls->GetOneLvlTDR(); }
    bool HasData() const { return cls->LevelIndex() >= 0; }
    // Finds this level's data within the data of all levels, which may belong to this class or to a descendant.
    void* In(OrNull<void*> allLevels) const { return allLevels && HasData() ? static_cast<uint8_t*>(allLevels) + cls->OneLvlDataOfst() : nullptr; }
};

inline bool IsUltimateBase(const OMUDClass* cls) { return !cls->GetParentClass(); }
uint32_t NumAncestors(const OMUDClass* cls);  // this is also the number of levels

// Like IsDefaultDefault, but faster, for code that runs for each value it reads. True if the value shares its class's
// default data.
inline bool SharesDefault(const UDClassInstPtr& filledValue) { return filledValue.GetData() == filledValue.GetClass()->GetDefaultData(); }

// Returns the level's data in a value, or null if the level has no data or the value has the default.
const void* ChangedLevelData(const OMUDClass* level, OrNull<const UDClassInstPtr*> value);
