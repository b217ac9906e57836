// Refnums of instrument sessions, for outside code. The first form of each knows types by their descriptors, the second by flat records.
#pragma once
#include "objects/RefObject.h"
#include "server/cinterface/TypeForms.h"

MgErr TSCookieToName(const RefObject* refnum, LStrHandle* name);
MgErr TSNameToCookieTypeDesc(OrNull<LStrHandle> name, TypeDesc type, RefObject** refnum);
MgErr TSNameToCookie(OrNull<LStrHandle> name, TDP type, RefObject** refnum);
MgErr TSSesnToCookieTypeDesc(uint32_t session, TypeDesc type, RefObject** refnum);
MgErr TSSesnToCookie(uint32_t session, TDP type, RefObject** refnum);
MgErr TSCookieToSesnTypeDesc(OrNull<RefObject*> refnum, uint32_t* session, TypeDesc type);
MgErr TSCookieToSesn(OrNull<RefObject*> refnum, uint32_t* session, TDP type);
MgErr TSCleanCookieTypeDesc(TypeDesc type, RefObject* refnum);
MgErr TSCleanCookieTDP(TDP type, RefObject* refnum);
