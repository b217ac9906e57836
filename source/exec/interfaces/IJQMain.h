// What execution, data spaces and services ask of the main loop and of the application's settings and records.
#pragma once
#include "core/Types.h"
#include "headless/interfaces/Component.h"
#include <string>

struct EContext;

class IJQMain {
public:
    constexpr virtual ~IJQMain() = default;

    // Work for the start-up thread. Any thread may post; an error means that it will not be done.
    virtual MgErr WPostUserProc(void (*proc)(void*, void*, void*, void*), void* a, void* b, void* c, void* d) { return kFailureErr; }
    // A command code for the application's event procedure. Unique: dropped when an equal one is waiting.
    virtual MgErr PostUserEvent(int32_t code, const uint32_t (&args)[8], int32_t unique) { return kFailureErr; }

    virtual std::string CfgToken(int32_t number) { return "token" + std::to_string(number); }  // a numbered setting's name
    virtual int32_t UIThreadExecutionStatus(EContext*) { return 0; }  // 1: the start-up thread is busy with a client
    virtual int32_t AnxiousMemoryDeallocation() { return 0; }         // 1: units give back what they can after each run
    virtual void* GetJQInternalStructRect() { return nullptr; }
    virtual void RecordStatusPStr(ConstPStr text) {}
    virtual bool IgnoreDueToNestingFlags(uint32_t loops) { return false; }
};
