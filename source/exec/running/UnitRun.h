// One entry of an element into the engine's side of a unit's run: KQNormalCRoutine. The folder's own.
#pragma once
#include "exec/systems/EContext.h"
#include "exec/dataspace/DSHeader.h"

// What an element wants next. Compiled code sets some of them, and knows them by number.
enum RunStage : uint32_t {
    kStageStart = 0,
    kStageCalleeDone = 2,        // of a unit that runs for a caller from outside
    kStageReleaseAndFinish = 5,
    kStageFinish = 6,
    kStageCallerDone = 7,
    kStageEnterCaller = 8,
    kStageEndOfCall = 9,
    kStageEnterCode = 28,
    kRunStages
};

// Runs the unit's own code on the context's thread, up to its first wait.
void* EnterEntryOf(DSHeader* header, EContext* context);

class UnitRun {
public:
    UnitRun(DSHeader* header, QElement* element) : m_header(header), m_element(element) {}

    void* Do(uint32_t stage);

private:
    bool IsGo() const { return m_element == &m_header->goElement; }
    DSHeader* Caller() const;
    void* Refuse(const char* report) const;

    // A unit that was started by itself
    void* Start();
    MgErr CopyInTopLevelData();
    void* EnterCode();
    void* EnterAcquired();
    void* Finish();
    void* ReleaseAndFinish();

    // A unit that runs for a caller from outside
    void* CalleeDone();
    void DeliverOutputs();
    bool HasToHopTo(int32_t systemIndex) const;           // the call asks for it, and this is another system
    void* HopTo(int32_t systemIndex, uint32_t nextStage);  // goes on there
    void* EnterCaller();
    void* CallerDone();
    void* EndOfCall();
    void EndSynchronousCall();

    DSHeader* const m_header;
    QElement* const m_element;
};
