// Routines that make one call of the VISA library: triggers, status bytes, buffers, GPIB and VXI buses, files.
#pragma once
#include "files/paths/PathRef.h"
#include "instruments/visa/VisaLibrary.h"
#include "objects/RefObject.h"

extern "C" {

int32_t VisaAssertTrigger(RefObject* refnum, uint16_t protocol, OrNull<const DSTM*> map, int32_t typeIndex);
int32_t VisaReadSTB(RefObject* refnum, OrNull<uint16_t*> statusByte, OrNull<const DSTM*> map, int32_t typeIndex);
int32_t VisaClear(RefObject* refnum, OrNull<const DSTM*> map, int32_t typeIndex);
// `mask` selects buffers as the VISA standard numbers them: 16, 32, 64 and 128, or a sum of these. Returns kVisaInvalidMask for the
// buffers of formatted data, which are below 16.
int32_t VisaSetBuf(RefObject* refnum, uint16_t mask, uint32_t size, OrNull<const DSTM*> map, int32_t typeIndex);
int32_t VisaFlush(RefObject* refnum, uint16_t mask, OrNull<const DSTM*> map, int32_t typeIndex);
int32_t VisaGPIBREN(RefObject* refnum, uint16_t mode, OrNull<const DSTM*> map, int32_t typeIndex);
int32_t VisaCommandQuery(RefObject* refnum, uint16_t mode, uint32_t command, uint32_t* response, OrNull<const DSTM*> map,
                         int32_t typeIndex);
int32_t VisaAssertIntSig(RefObject* refnum, int16_t mode, uint32_t statusId, OrNull<const DSTM*> map, int32_t typeIndex);
int32_t VisaAssertUtilSig(RefObject* refnum, uint16_t line, OrNull<const DSTM*> map, int32_t typeIndex);
int32_t VisaMapTrigger(RefObject* refnum, int16_t source, int16_t target, uint16_t mode, OrNull<const DSTM*> map,
                       int32_t typeIndex);
int32_t VisaUnMapTrigger(RefObject* refnum, int16_t source, int16_t target, OrNull<const DSTM*> map, int32_t typeIndex);
int32_t VisaReadToFile(RefObject* refnum, Path file, uint32_t maxBytes, uint32_t* count, OrNull<const DSTM*> map, int32_t typeIndex);
int32_t VisaWriteFromFile(RefObject* refnum, Path file, uint32_t maxBytes, uint32_t* count, OrNull<const DSTM*> map,
                          int32_t typeIndex);
int32_t VisaGpibCommand(RefObject* refnum, LStrHandle commands, uint32_t* count, OrNull<const DSTM*> map, int32_t typeIndex);
int32_t VisaGpibControlAtn(RefObject* refnum, uint16_t mode, OrNull<const DSTM*> map, int32_t typeIndex);
int32_t VisaGpibPassControl(RefObject* refnum, uint16_t primary, uint16_t secondary, OrNull<const DSTM*> map, int32_t typeIndex);
int32_t VisaGpibSIC(RefObject* refnum, OrNull<const DSTM*> map, int32_t typeIndex);

}
