// Whole resource files as lists, for programs that edit them. External code calls these by name.
#pragma once
#include "files/resources/ResourceManager.h"
#include "platform/OutsideApi.h"
#include "text/strings/LString.h"

using ExtendedList = struct ResourceRecords**;  // null, or a list that grows

struct ResourceRecord {
    _ResourceType type;
    int32_t id;
    LStrHandle name;  // null: it has none
    LStrHandle data;
};

struct ResourceRecords {
    int32_t count;
    ResourceRecord records[1];
};
static_assert(sizeof(ResourceRecord) == 16);

extern "C" {

// Behind what the list has already; null is an empty one. The file may lie in a packed library. After an error the list has what
// was read until then.
OUTSIDE_API MgErr REdLoadResFile(ConstPath path, ExtendedList* list, ResOpenMode openMode);
// Makes a new file, or, after an error, none.
OUTSIDE_API MgErr REdSaveResFile(ConstPath path, OrNull<ResourceRecords**> list, QuadChar fileCode);  // kExistsErr: there is something at that path

}
