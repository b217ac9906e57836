// Opening and closing files for programs. What a program leaves open is closed when its top-level unit has ended.
//
// kNotAbsolutePathErr: the path is relative, empty or none; kWrongFileKindErr. Else the codes of the file manager.
#pragma once
#include "exec/dataspace/DSHeader.h"
#include "services/files/FileRefnums.h"
#include "types/core/TypeAt.h"
#include "types/kinds/refnums/RefnumKinds.h"

// With isPath a ConstPath, else a refnum.
using PathOrRefnum = uintptr_t;

MgErr CheckPath(ConstPath path);  // kNotAbsolutePathErr or none

enum FileOperation : int32_t {
    kOpenFile = 0,
    kReplaceFile = 1,  // which has to exist
    kCreateFile = 2,   // which must not
    kOpenOrCreateFile = 3,
    kReplaceOrCreateFile = 4,
    kReplaceOrCreateAfterAsking = 5,  // there is nobody to ask
};

// The refnum may be null: then the file is closed again at once.
MgErr FPOpenFilePrim(ConstPath path, FileOperation operation, FileOpenMode access, OrNull<uint32_t*> refnum, Bool32 unbuffered);

// With a type the file is a datalog of such records. kConvertFirst: it is an old one, which has to be converted before it is
// written to: the refnum is open, and the next call, with convert set, does that.
constexpr MgErr kConvertFirst = -1;
MgErr RTFPOpen(ConstPath path, FileOperation operation, FileOpenMode access, FileDenyMode deny, OrNull<const DSTM*> map,
               int32_t recordTypeIndex, uint32_t* refnumInOut, Bool32 convert, OrNull<const DSHeader*> dataSpace);

MgErr FPClose(uint32_t refnum);
MgErr RTFPClose(uint32_t refnum);  // by the program itself
MgErr FPDenyAccess(uint32_t refnum, FileDenyMode deny);
MgErr FPFlush(uint32_t refnum);
MgErr FPRefnumToPath(uint32_t refnum, Path* path);  // not a path for an unknown refnum, which is no error
int32_t FPIsARefnumDSP(OrNull<const DSHeader*> dataSpace, uint32_t refnum, int32_t refnumKind, int32_t classIdOrNone);

// The file's path as the source of an error, which it answers. The text belongs to the caller; null: there is no path.
MgErr SetFileIOErrorText(OrNull<LStrHandle*> text, uint32_t refnumOrNone, OrNull<ConstPath> path, MgErr err);

// Files without a buffer take whole sectors only: says so in place of kArgErr.
MgErr UnbufferedIOSizeErr(uint32_t refnum, uint32_t size, bool isTransfer);
inline MgErr CheckUnbufferedIOSize(MgErr err, uint32_t refnum, uint32_t size, bool isTransfer)
{
    return err == kArgErr ? UnbufferedIOSizeErr(refnum, size, isTransfer) : err;
}

// For other primitives: a null type makes a byte stream. A new datalog's header is written.
[[nodiscard]] MgErr CreateFileWithRefNum(ConstPath path, FileOpenMode access, FileDenyMode deny, const TDR& recordTypeOrNone, bool always,
                                         uint32_t* refnum);
const JQContext* ContextOf(OrNull<const DSHeader*> dataSpace);  // null: none

[[nodiscard]] MgErr InitFileIO();
void UninitFileIO();
