// Marks that keep a reference object from being removed while a thread uses it without holding the mutex of the
// reference objects. The object manager owns the table and registers objects in it. Each object has one word there,
// which holds its mark.
//
// A refnum of such an object is the object's address, but callers may pass any number. So a mark never reads the
// memory at that address: it searches the table for the address, and the object exists only if a slot holds exactly
// this address.
#pragma once
#include "core/MgErr.h"

enum ObjTableFlags : uint32_t {
    kObjTableMarked = 1,
    kObjTableRemoving = 2,  // set before the removal waits until the mark is cleared; no new mark succeeds
    kObjTableFlags = 3,
};

// Rows of 2^width slots. A slot is 0, an object's address with flags, or a link to the next free slot of the row;
// slot 0 of a row is the head of these links. An object's number is row * 2^width + slot.
extern uint32_t** gObjTable;        // null until the first object exists
extern int32_t gObjTableHeightLog2;
extern int32_t gObjTableWidthLog2;  // both must be set before the table exists, and can't change afterwards
extern int32_t gUseObjMgrCookieHack;  // 0: look-ups take the mutex without trying a mark

// Every object in the table begins with this.
struct ObjTableObject {
    uint32_t number = 0;  // 0: not in the table
};

// The object manager calls this when it gives the object a slot.
void ObjTableNoteNumber(const ObjTableObject* object);

// Tries to mark the object; never waits. Returns 1 if this call marked it: the object then exists until
// ObjTableUnmark. Returns 0 if another thread holds the mark, the object is being removed, or refnum is invalid: take
// the mutex then and look the refnum up. refnum may be any value, also 0.
int32_t ObjTableTryMark(const void* refnum);
void ObjTableUnmark(const ObjTableObject* object);  // only the thread that holds the mark may call this
