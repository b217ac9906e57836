// Routines that are one call of the VISA library: triggers, status bytes, buffers, the GPIB and VXI buses, files.
#pragma once
#include "files/paths/PathRef.h"
#include "objects/RefObject.h"

extern "C" {

int32_t VisaAssertTrigger(RefObject* refnum, uint16_t protocol, const DSTM* map, int32_t index);
int32_t VisaReadSTB(RefObject* refnum, OrNull<uint16_t*> statusByte, const DSTM* map, int32_t index);
int32_t VisaClear(RefObject* refnum, const DSTM* map, int32_t index);
// kVisaInvalidMask: a mask with the buffers of formatted data
int32_t VisaSetBuf(RefObject* refnum, uint16_t mask, uint32_t size, const DSTM* map, int32_t index);
int32_t VisaFlush(RefObject* refnum, uint16_t mask, const DSTM* map, int32_t index);
int32_t VisaGPIBREN(RefObject* refnum, uint16_t mode, const DSTM* map, int32_t index);
int32_t VisaCommandQuery(RefObject* refnum, uint16_t mode, uint32_t command, uint32_t* response, const DSTM* map, int32_t index);
int32_t VisaAssertIntSig(RefObject* refnum, int16_t mode, uint32_t statusId, const DSTM* map, int32_t index);
int32_t VisaAssertUtilSig(RefObject* refnum, uint16_t line, const DSTM* map, int32_t index);
int32_t VisaMapTrigger(RefObject* refnum, int16_t source, int16_t target, uint16_t mode, const DSTM* map, int32_t index);
int32_t VisaUnMapTrigger(RefObject* refnum, int16_t source, int16_t target, const DSTM* map, int32_t index);
int32_t VisaReadToFile(RefObject* refnum, OrNull<Path> file, uint32_t limit, uint32_t* count, OrNull<const DSTM*> map, int32_t index);
int32_t VisaWriteFromFile(RefObject* refnum, OrNull<Path> file, uint32_t limit, uint32_t* count, OrNull<const DSTM*> map, int32_t index);
int32_t VisaGpibCommand(RefObject* refnum, OrNull<LStrHandle> commands, uint32_t* count, OrNull<const DSTM*> map, int32_t index);
int32_t VisaGpibControlAtn(RefObject* refnum, uint16_t mode, const DSTM* map, int32_t index);
int32_t VisaGpibPassControl(RefObject* refnum, uint16_t primary, uint16_t secondary, const DSTM* map, int32_t index);
int32_t VisaGpibSIC(RefObject* refnum, const DSTM* map, int32_t index);

}
