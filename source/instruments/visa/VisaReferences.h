// Converts names and session numbers to the refnums of VISA and IVI sessions, and back. Call without gRefObjMutex, which these
// functions lock themselves.
#pragma once
#include "objects/RefObject.h"
#include "platform/OutsideApi.h"

extern "C" {

// Assigns an open session to the refnum with that name and type. If the name already has an IVI session, the new one gets a refnum of
// its own. Returns kArgErr without a session, or without both a type and a refnum. After kMemErr nothing has changed.
MgErr VNewSesn(OrNull<LStrHandle> name, uint32_t session, RefObject** refnumInOut, OrNull<const DSTM*> map, int32_t typeIndex);
// Takes the session off the refnum without closing it: the caller has to. Returns kVisaInvalidObject if there was none.
int32_t VDisposeSesn(RefObject* refnum);

// Gives the session; 0, without an error, if the refnum has none. Returns kArgErr if `session` is null.
MgErr VCookieToSesn(OrNull<RefObject*> refnum, uint32_t* session);
// Gives the refnum of a session. An unknown session gets a new refnum without a name, which is removed when the program ends.
MgErr SesnToCookieDSTM(uint32_t session, const DSTM* map, int32_t typeIndex, RefObject** refnum);
OUTSIDE_API MgErr SesnToCookie(uint32_t session, const int16_t* flatType, RefObject** refnum);

// Lists all open VISA sessions: *list gets their number, followed by their refnums.
OUTSIDE_API MgErr VGetAllOpenSessions(int32_t*** list);

}

// If the type is null, *refnumInOut is the object to use, and `name` may be null.
[[nodiscard]] MgErr VNewSesnCore(OrNull<LStrHandle> name, uint32_t session, RefObject** refnumInOut, const TDR& typeOrNone);
[[nodiscard]] MgErr SesnToCookieTDR(uint32_t session, const TDR& refnumType, RefObject** refnum);
[[nodiscard]] MgErr SesnToCookieCore(uint32_t session, const TDR& refnumType, RefObject** refnum, bool endsWithProgram);

// For outside code that works with types. The refnums may also be of user-defined types.
[[nodiscard]] MgErr CookieToSesn(OrNull<RefObject*> refnum, uint32_t* session, const TDR& refnumType);  // kArgErr if it is of another type
[[nodiscard]] MgErr VNameToCookie(OrNull<LStrHandle> name, const TDR& refnumType, RefObject** refnum);  // a null name gives 0
[[nodiscard]] MgErr VCookieToName(OrNull<const RefObject*> refnum, LStrHandle* name);
int32_t VCleanCookieByType(const TDR& refnumType, OrNull<RefObject**> refnumInOut);

int32_t IsVisaOrIVIReqRefNum(OrNull<JQContext*> context, int32_t refnum, int32_t unused);  // returns 1 for a refnum that has a session
bool HasInstrumentSession(const RefObject& object);  // call with gRefObjMutex held
// Cleanup procedure for sessions that outside code has opened, and that a program has given a refnum.
void VDisposeWithProgram(void* refnum);
