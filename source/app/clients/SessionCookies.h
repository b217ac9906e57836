// Refnums of instrument sessions, for outside code. The first form of each knows types by their descriptors, the second by flat records.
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
