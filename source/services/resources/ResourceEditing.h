// Reads and writes whole resource files as lists, for programs that edit them. External code calls these functions by name.
#pragma once
#include "files/resources/ResourceManager.h"
#include "platform/OutsideApi.h"
#include "text/strings/LString.h"

using ExtendedList = struct ResourceRecords**;  // a list that grows; null is an empty list

struct ResourceRecord {
    _ResourceType type;
    int32_t id;
    LStrHandle name;  // null if it has none
    LStrHandle data;
};

struct ResourceRecords {
    int32_t count;
    ResourceRecord records[1];
};
static_assert(sizeof(ResourceRecord) == 16);

extern "C" {

// Appends the file's resources to *list, which may be null. The file may lie in a packed library. After an error the list
// holds what was read before it.
OUTSIDE_API MgErr REdLoadResFile(ConstPath path, ExtendedList* list, ResOpenMode openMode);
// Creates a file from the list. After an error there is no new file. Returns kExistsErr if the path exists.
OUTSIDE_API MgErr REdSaveResFile(ConstPath path, OrNull<ResourceRecords**> list, QuadChar fileCode);

}
