// The classes of the application's own objects: what they are called, which descends from which, and which properties and
// methods belong to each. Constant, so anybody may ask at any time.
#pragma once
#include "types/kinds/refnums/RefnumServices.h"

struct JQObjMembers {  // the ids of a class's own properties or methods follow each other
    uint32_t first;
    uint32_t count;

    constexpr bool Has(uint32_t member) const { return member - first < count; }
};

struct JQObjClassRec {
    int16_t classId;      // as OM ids and saved files have it
    int16_t parentId;     // 0: none
    const char* name;
    int16_t typeNumber;   // of its refnums, in the catalogue of types
    JQObjMembers properties;
    JQObjMembers methods;
};
constexpr int32_t gNumJQObjs = 126;
extern const JQObjClassRec gJQObjs[gNumJQObjs];

int32_t GetObjInfoTableIdx(int32_t classId);  // its place in gJQObjs; -1: no class has that id
bool JQObjClassInherits(int32_t classId, int32_t baseId);  // also from itself
bool JQClassHasSubType(int32_t classId);  // whether its refnums can differ within the class
const TDR& GetClassTD(int32_t classId);   // of its refnums; the null type without such a class

// The class that has a property or method: the class itself or its nearest ancestor. Null: none has it.
const JQObjClassRec* FindPropertyOwner(int32_t classId, uint32_t property);
const JQObjClassRec* FindMethodOwner(int32_t classId, uint32_t method);

struct JQObjInfoRec {
    int16_t classId;
    int16_t second;       // these three are for panels
    uint16_t third;
    uint32_t isControl;
    uint32_t classNumber;
};
const JQObjInfoRec* GetJQObjInfo(int16_t classId);  // null: an unknown kind of object
bool IsControlClass(int16_t classId);

// Classes that exist but are not offered here.
class OMPrivateObjectManager;  // of a development system
inline constinit OMPrivateObjectManager* gOMPrivateObjectManager = nullptr;
inline constinit bool gPluginDDOHack = false;  // refuses the container of plug-in controls, too
bool IsRefusedClass(int32_t classId);
bool IsClassHobbled(const TDROMId& id);
inline bool IsScriptingClass(const TDROMId& id) { return false; }
inline int32_t GetScriptingAvailability() { return 2; }

IJQObjectManagerForTDCore* GetJQObjectManagerForTDCore();  // what the types ask of these
