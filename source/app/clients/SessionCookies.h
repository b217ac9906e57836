// Refnums of instrument sessions, for outside code. The first form of each knows types by their descriptors, the second by flat records.
#pragma once
#include "objects/RefObject.h"
#include "server/cinterface/TypeForms.h"

MgErr TSCookieToName(OrNull<const RefObject*> refnum, OrNull<LStrHandle*> name);
MgErr TSNameToCookieTypeDesc(OrNull<LStrHandle> name, OrNull<TypeDesc> type, OrNull<RefObject**> refnum);
MgErr TSNameToCookie(OrNull<LStrHandle> name, OrNull<TDP> type, OrNull<RefObject**> refnum);
MgErr TSSesnToCookieTypeDesc(uint32_t session, OrNull<TypeDesc> type, OrNull<RefObject**> refnum);
MgErr TSSesnToCookie(uint32_t session, OrNull<TDP> type, OrNull<RefObject**> refnum);
MgErr TSCookieToSesnTypeDesc(OrNull<RefObject*> refnum, OrNull<uint32_t*> session, OrNull<TypeDesc> type);
MgErr TSCookieToSesn(OrNull<RefObject*> refnum, OrNull<uint32_t*> session, OrNull<TDP> type);
MgErr TSCleanCookieTypeDesc(OrNull<TypeDesc> type, OrNull<RefObject*> refnum);
MgErr TSCleanCookieTDP(OrNull<TDP> type, OrNull<RefObject*> refnum);
