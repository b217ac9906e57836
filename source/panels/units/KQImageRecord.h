// The record at the start of a unit's image, as hosts send it and remote panels receive it. Big-endian.
#pragma once
#include "context/IKQExecutionState.h"
#include "core/Types.h"
#include <cstddef>

struct KQImageRecord {
    uint32_t persistFlags1;
    uint32_t callerFlags;      // KQFlags3 for its caller
    uint32_t instrState;
    KQExecState execState;
    uint8_t name[256];         // Pascal string
    uint32_t hostWords[2];     // see Gexon::m_hostWords
    int32_t kind;              // 1, from a host: load the unit again even if it is loaded
    uint16_t reservedA;
    uint16_t asksForUpdates;   // DSHeader::wantsNewValues
    uint16_t isLogged;
    uint16_t reservedB;
    uint32_t hasRemotePanel;
    uint32_t panelState;       // if not 0, the panel values follow
    uint32_t reservedC[4];
    uint32_t callerIndex;      // position of the call in the caller's data space
    uint32_t callerValue;
    uint32_t callerChannel;    // the host's number for the caller; 0: none
    uint32_t isValid;
    uint32_t blockSize;        // length of everything that follows, for remote panels
};
static_assert(sizeof(KQImageRecord) == 336 && offsetof(KQImageRecord, kind) == 280 && offsetof(KQImageRecord, panelState) == 296);
static_assert(offsetof(KQImageRecord, callerIndex) == 316 && offsetof(KQImageRecord, isValid) == 328);
