// Opens and closes files for programs. Files that a program leaves open are closed when its top-level unit has ended.
//
// Paths that are relative, empty or missing give kNotAbsolutePathErr, and files of the wrong kind kWrongFileKindErr. Other
// errors are those of the file manager.
#pragma once
#include "exec/dataspace/DSHeader.h"
#include "services/files/FileRefnums.h"
#include "types/core/TypeAt.h"
#include "types/kinds/refnums/RefnumKinds.h"

MgErr CheckPath(ConstPath path);  // returns kNotAbsolutePathErr or kNoErr

enum FileOperation : int32_t {
    kOpenFile = 0,
    kReplaceFile = 1,  // the file must exist
    kCreateFile = 2,   // the file must not exist
    kOpenOrCreateFile = 3,
    kReplaceOrCreateFile = 4,
    kReplaceOrCreateAfterAsking = 5,  // acts without asking: the engine has no user to ask
};

// If `refnum` is null, the file is closed again at once.
MgErr FPOpenFilePrim(ConstPath path, FileOperation operation, FileOpenMode access, OrNull<uint32_t*> refnum, Bool32 unbuffered);

// Opens a file, as a datalog if a record type is given. Returns kConvertFirst for a datalog of an old version, which must be
// converted before it can be written to. The refnum is open then; call again with `convert` set to convert the file.
constexpr MgErr kConvertFirst = -1;
MgErr RTFPOpen(ConstPath path, FileOperation operation, FileOpenMode access, FileDenyMode deny, OrNull<const DSTM*> map,
               int32_t recordTypeIndex, uint32_t* refnumInOut, Bool32 convert, OrNull<const DSHeader*> dataSpace);

MgErr FPClose(uint32_t refnum);
MgErr RTFPClose(uint32_t refnum);  // used when the program itself closes a file
MgErr FPDenyAccess(uint32_t refnum, FileDenyMode deny);
MgErr FPFlush(uint32_t refnum);
MgErr FPRefnumToPath(uint32_t refnum, Path* path);  // an unknown refnum gives an invalid path and no error
int32_t FPIsARefnumDSP(OrNull<const DSHeader*> dataSpace, uint32_t refnum, int32_t refnumKind, int32_t classIdOrNone);

// Stores the file's path as the source text of the error, and returns `err`. The caller owns the text, which is null if
// there is no path.
MgErr SetFileIOErrorText(OrNull<LStrHandle*> text, uint32_t refnumOrNone, OrNull<ConstPath> path, MgErr err);

// Unbuffered files transfer whole sectors only. Returns the error that says so, in place of kArgErr.
MgErr UnbufferedIOSizeErr(uint32_t refnum, uint32_t size, bool isTransfer);
inline MgErr CheckUnbufferedIOSize(MgErr err, uint32_t refnum, uint32_t size, bool isTransfer)
{
    return err == kArgErr ? UnbufferedIOSizeErr(refnum, size, isTransfer) : err;
}

// Creates a file for other primitives: a datalog with its header, or a byte stream if the type is null.
[[nodiscard]] MgErr CreateFileWithRefNum(ConstPath path, FileOpenMode access, FileDenyMode deny, const TDR& recordTypeOrNone, bool always,
                                         uint32_t* refnum);
const JQContext* ContextOf(OrNull<const DSHeader*> dataSpace);  // null if dataSpace is null

[[nodiscard]] MgErr InitFileIO();
void UninitFileIO();
