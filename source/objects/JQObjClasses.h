// Classes of the application's own objects: their names and parents, and the properties and methods of each. The
// data are constant, so any thread may read them at any time.
#pragma once
#include "types/kinds/refnums/RefnumServices.h"

struct JQObjMembers {  // ids of a class's own properties or methods; they are consecutive
    uint32_t first;
    uint32_t count;

    constexpr bool Has(uint32_t member) const { return member - first < count; }
};

struct JQObjClassRec {
    int16_t classId;      // as in OM ids and saved files
    int16_t parentId;     // 0 if it has none
    const char* name;
    int16_t typeNumber;   // type of the class's refnums, as numbered in the catalogue of types
    JQObjMembers properties;
    JQObjMembers methods;
};
constexpr int32_t gNumJQObjs = 126;
extern const JQObjClassRec gJQObjs[gNumJQObjs];

int32_t GetObjInfoTableIdx(int32_t classId);  // index in gJQObjs; -1 if no class has that id
bool JQObjClassInherits(int32_t classId, int32_t baseId);  // also true if both are the same class
bool JQClassHasSubType(int32_t classId);  // true if refnums of the class can have different types
const TDR& GetClassTD(int32_t classId);   // type of the class's refnums; the null type if there is no such class

// Return the class that defines the property or method: the class itself or its nearest ancestor. Null if there is
// none.
const JQObjClassRec* FindPropertyOwner(int32_t classId, uint32_t property);
const JQObjClassRec* FindMethodOwner(int32_t classId, uint32_t method);

struct JQObjInfoRec {
    int16_t classId;
    int16_t second;       // this field and the next two are for panels
    uint16_t third;
    uint32_t isControl;
    uint32_t classNumber;
};
const JQObjInfoRec* GetJQObjInfo(int16_t classId);  // null for an unknown kind of object
bool IsControlClass(int16_t classId);

// Classes that exist, but that this engine doesn't offer.
class OMPrivateObjectManager;  // only exists in a development system
inline constinit OMPrivateObjectManager* gOMPrivateObjectManager = nullptr;
inline constinit bool gPluginDDOHack = false;  // if set, containers of plug-in controls are refused, too
bool IsRefusedClass(int32_t classId);
bool IsClassHobbled(const TDROMId& id);
inline bool IsScriptingClass(const TDROMId& id) { return false; }
inline int32_t GetScriptingAvailability() { return 2; }

IJQObjectManagerForTDCore* GetJQObjectManagerForTDCore();  // answers the type system's questions about these classes
