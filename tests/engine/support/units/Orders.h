/* The orders that a test gives to works.kq, one after the other, and their results. Both the test and the unit include this. */
#pragma once

/* Kinds of the values that the unit keeps, one value of each kind. */
enum OrderKind { kText, kNumbers, kWave, kReading, kNumber, kVariant, kKinds };

enum OrderWork {
    kEnd,
    /* A kept value gets another content, goes into the variant, or comes out of it. */
    kMake, kWrap, kUnwrap, kFlattenIt, kUnflattenIt, kTakeNumber,
    kNewQueue, kPut, kPutInFront, kPutAnyway, kTake, kPreview, kCountElements, kFlushQueue, kEndQueue,
    kNewNotifier, kAnnounce, kHear, kHearNext, kCancel, kEndNotifier,
    kNewValueRef, kChangeValue, kEndValueRef,
    kOpenFile, kAppend, kReadOn, kToStart, kCloseFile,
    kNewEvent, kListen, kSendEvent, kTakeEvent, kEndEvent,
    kOpenUnit, kCallUnit, kCloseUnit,
    kFail,
    kReadLevel, kWriteLevel, kShow, kTakeGiven,
    kWorks
};

struct Orders {
    volatile int asked, done;  /* the number of the last order, and of the last one that is done */
    unsigned occurrence;       /* wakes the unit */
    void* kept[kKinds];
    int types[kKinds];         /* in the unit's type map */

    int work, kind, number, milliseconds;
    unsigned ref;
    char text[64];             /* a content, or a name */

    int error, count, isLate, isGone, isNew;
    unsigned made;
};
