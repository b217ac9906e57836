// The levels of private data in a class's values.
#pragma once
#include "classes/objects/OMUDClass.h"

struct ClassLevel {
    const OMUDClass* cls;

    const TDR& Type() const { return cls->GetOneLvlTDR(); }
    bool HasData() const { return cls->LevelIndex() >= 0; }
    // In the data of all levels, of this class or a descendant.
    void* In(OrNull<void*> allLevels) const { return allLevels && HasData() ? static_cast<uint8_t*>(allLevels) + cls->OneLvlDataOfst() : nullptr; }
};

inline bool IsUltimateBase(const OMUDClass* cls) { return !cls->GetParentClass(); }
uint32_t NumAncestors(const OMUDClass* cls);  // also that of its levels

// As IsDefaultDefault, where that is asked for each value that is read: it has no data of its own.
inline bool SharesDefault(const UDClassInstPtr& filledValue) { return filledValue.GetData() == filledValue.GetClass()->GetDefaultData(); }

// The level's data in a value. Null: the level has none, or they are what the class has by default.
const void* ChangedLevelData(const OMUDClass* level, OrNull<const UDClassInstPtr*> value);
