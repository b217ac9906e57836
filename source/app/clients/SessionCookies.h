// Converts between refnums of instrument sessions and their names or numbers, for outside code. Functions
// that take a TypeDesc are for code that knows types by descriptors, those that take a TDP for code that
// knows them as flat records.
#pragma once
#include "objects/RefObject.h"
#include "server/cinterface/TypeForms.h"

MgErr TSCookieToName(OrNull<const RefObject*> refnum, LStrHandle* name);
MgErr TSNameToCookieTypeDesc(OrNull<LStrHandle> name, TypeDesc refnumType, RefObject** refnum);
MgErr TSNameToCookie(OrNull<LStrHandle> name, TDP refnumType, RefObject** refnum);
MgErr TSSesnToCookieTypeDesc(uint32_t session, TypeDesc refnumType, RefObject** refnum);
MgErr TSSesnToCookie(uint32_t session, TDP refnumType, RefObject** refnum);
MgErr TSCookieToSesnTypeDesc(OrNull<RefObject*> refnum, uint32_t* session, TypeDesc refnumType);
MgErr TSCookieToSesn(OrNull<RefObject*> refnum, uint32_t* session, TDP refnumType);
MgErr TSCleanCookieTypeDesc(TypeDesc refnumType, RefObject* refnum);
MgErr TSCleanCookieTDP(TDP refnumType, RefObject* refnum);
