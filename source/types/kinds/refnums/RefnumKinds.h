// The kinds of refnums, and the factories for the descriptors and OM ids of each kind. The numbers are stored in
// files and sent to peers, so they never change.
#pragma once
#include "types/core/descriptors/TDRefnumFactory.h"
#include <cstdint>

enum RefnumKind : int16_t {
    kRefGeneric = 0,
    kRefDataLog = 1,
    kRefByteStream = 2,
    kRefDevice = 3,
    kRefOccurrence = 4,
    kRefTCPNetConn = 5,
    kRefAuto = 7,
    kRefJQObj = 8,
    kRefMenu = 9,
    kRefOcul = 11,
    kRefVarConf = 12,
    kRefFeedlink = 13,
    kRefVisa = 14,
    kRefIVI = 15,
    kRefUDPNetConn = 16,
    kRefNotifier = 17,
    kRefQueue = 18,
    kRefIrdaNetConn = 19,
    kRefUserDefined = 20,
    kRefUserDefinedTag = 21,
    kRefEventReg = 23,
    kRefDotNet = 24,
    kRefUserEvent = 25,
    kRefCallback = 27,
    kRefUserDefinedTagFlatten = 29,
    kRefUDClassInst = 30,
    kRefBlueTooth = 31,
    kRefDataValue = 32,
    kRefFIFO = 33,
    kRefVantrelFile = 34,
    kRefNone = 35,  // for a refnum without an OM id
};
constexpr uint32_t kRefnumFactories = 40;

// Return null for an unknown kind.
TDRefnumFactory* RefnumFactoryOf(RefnumKind kind);
TDOMIdFactory* DAZuFactoryOf(RefnumKind kind);

// Register a factory for a RefnumKind. It replaces an earlier factory for that kind.
void RegisterRefnumFactory(uint32_t refnumKind, TDRefnumFactory* factoryToKeep);
void RegisterDAZuFactory(RefnumKind kind, TDOMIdFactory* factoryToKeep);
// Called when the type manager starts and stops. Each kind has its line in the table of RefnumKinds.cpp.
void RegisterRefnumFactories();
void ClearRefnumFactories();
