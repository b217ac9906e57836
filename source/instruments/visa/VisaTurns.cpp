#include "instruments/visa/VisaTurns.h"
#include "context/JQContext.h"
#include "exec/systems/UnitAccess.h"
#include "instruments/gpib/GPIBBoards.h"
#include "instruments/visa/VisaSession.h"
#include "text/strings/StringUtils.h"

// Returns the name that leads to the instrument, which a closed refnum still has. A duplicate's own name has a number added, so its
// original's name counts.
static std::string NameOfInstrument(const RefObject* refnum)
{
    const bool isDuplicate = refnum->owner && RefObjLookupRefnum(refnum->owner, kLockIsHeld);
    return StdStringFromLStr(isDuplicate ? refnum->owner->name : refnum->name);
}

// Returns true if the board is known without asking the library.
static bool KnowsBoard(const RefObject* refnum, int32_t* board, std::string* name)
{
    const ThMutexHolder hold(gRefObjMutex);
    if (!RefObjLookupRefnum(refnum, kLockIsHeld))
        return false;
    const VisaSesnRecord* const record = refnum->visaRecord;
    if (record && record->session) {
        *board = record->facts.board;
        return true;
    }
    *name = NameOfInstrument(refnum);
    return false;
}

int32_t VisaGetGPIBBoard(const RefObject* refnum, int32_t* board)
{
    *board = -1;
    std::string name;
    if (KnowsBoard(refnum, board, &name))
        return kNoErr;
    if (name.empty())
        return kVisaInvalidObject;
    uint16_t interface = 0, number = 0;
    // Allowed while the engine stops, too, because waiting threads must be woken.
    const int32_t status = CallVisaUntil(kVisaOnlyCloses, &VisaCalls::viParseRsrc, gDefaultRMSesn.load(), name.c_str(), &interface, &number);
    if (!status && (interface == kVisaGPIB || interface == kVisaGPIBVXI))
        *board = int16_t(number);
    return status;
}

int32_t VisaCallNeedsUnitAccess(OrNull<RefObject*> refnum, OrNull<RefObject**> found, OrNull<LStrHandle> name, int32_t* board,
                                OrNull<const DSTM*> map, int32_t typeIndex)
{
    *board = -1;
    if (const int32_t status = VisaNeedRM())
        return status;
    if (name) {
        if (const MgErr err = RefObjFindOrCreate(*name, found, TypeAt(map, typeIndex), kTakesLock, nullptr, gMyComputerJQContext))
            return err;
        refnum = *found;
    }
    return VisaGetGPIBBoard(refnum, board);
}

// Returns the record that orders the calls of a session that no board serialises. It stays with the refnum after closing, so that waiting
// calls keep their turn.
static VisaRecordPtr NeedTurn(RefObject* refnum)
{
    const ThMutexHolder hold(gRefObjMutex);
    if (!RefObjLookupRefnum(refnum, kLockIsHeld))
        return nullptr;
    VisaSesnRecord* const record = VNeedRecord(refnum);
    if (!record->turn)
        record->turn = OrThrow(NewDefaultUnitAccessRecord());
    return record;
}

static int32_t AccessSession(RefObject* refnum, QElement* clump, UnitAccessFn fn, int32_t* answer)
{
    const VisaRecordPtr record = NeedTurn(refnum);
    if (!record)
        return kVisaInvalidObject;
    *answer = UnitAccess(record->turn, clump, fn);
    return kNoErr;
}

static int32_t AccessBoard(int32_t board, QElement* clump, UnitAccessFn fn, int32_t* answer)
{
    const UnitAccessAnswer result = GPIBUnitAccess(board, clump, fn);
    if (result < kUnitAccessGranted)
        return kMemErr;
    *answer = result;
    return kNoErr;
}

static int32_t Access(RefObject* refnum, QElement* clump, UnitAccessFn fn, bool onlyBoards, int32_t* answer)
{
    if (const int32_t status = VisaNeedRM())
        return status;
    int32_t board = -1;
    const int32_t status = VisaGetGPIBBoard(refnum, &board);
    if (board >= 0)
        return AccessBoard(board, clump, fn, answer);
    return status || onlyBoards ? status : AccessSession(refnum, clump, fn, answer);
}

UnitAccessAnswer VisaAccess(OrNull<RefObject**> refnum, QElement* clump, UnitAccessFn fn, Bool32 noSessionUnit, OrNull<int32_t*> status) noexcept
{
    int32_t answer = kUnitAccessRefused;
    const int32_t result = CodeOf([&] { return Access(refnum ? *refnum : nullptr, clump, fn, noSessionUnit, &answer); });
    if (status)
        *status = result;
    return UnitAccessAnswer(answer);
}
