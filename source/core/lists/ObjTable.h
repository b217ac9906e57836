// Marks that keep a reference object from being removed while somebody uses it without the mutex of the
// reference objects. The object manager owns the table and registers objects in it; a mark is one word of it.
//
// A refnum of these objects is the object's address, and anybody may send any number as a refnum. So a mark never
// reads the memory that a refnum points to: it finds the slot by the refnum itself, and only a slot that holds
// exactly this address proves that the object is there.
#pragma once
#include "core/MgErr.h"

enum ObjTableFlags : uint32_t {
    kObjTableMarked = 1,
    kObjTableRemoving = 2,  // set before the removal waits for the mark to go: no new mark succeeds
    kObjTableFlags = 3,
};

// Rows of 2^width slots, each 0 or an object's address with flags, or a link between free slots of the row;
// slot 0 of a row heads that chain. An object's number is row * 2^width + slot.
extern uint32_t** gObjTable;        // null before the first object
extern int32_t gObjTableHeightLog2;
extern int32_t gObjTableWidthLog2;  // both are set before the table exists, and fixed then
extern int32_t gUseObjMgrCookieHack;  // 0: look-ups don't try a mark

// How every object of the table begins.
struct ObjTableObject {
    uint32_t number = 0;  // 0: not in the table
};

// For the object manager, when it gives the object a slot.
void ObjTableNoteNumber(const ObjTableObject* object);

// 1: marked by this call, and the object stays until ObjTableUnmark. 0: somebody else holds the mark, the object is
// being removed, or it is none: take the mutex and look the refnum up. Never waits.
// refnum may be any value, also 0.
int32_t ObjTableTryMark(const void* refnum);
void ObjTableUnmark(const ObjTableObject* object);  // only by the holder of the mark
