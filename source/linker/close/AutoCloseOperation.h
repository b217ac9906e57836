// Whoever purges or removes link objects does so in one of these scopes. Purges only collect; when the outermost scope
// ends, what nobody needs any more is removed. Main thread only: the end of a close operation elsewhere stops the engine.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"

class AutoCloseOperation {
public:
    // Direct: purges that are direct, too, are worked off in the first pass, the others after it. Without start, or
    // inside another close operation, the scope does nothing. The second flag, the type and the name mean nothing here.
    AutoCloseOperation(bool direct, bool, bool start, int32_t opType, ConstPStr name);
    ~AutoCloseOperation() { (void)Finish(); }  // errors have been reported
    AutoCloseOperation(const AutoCloseOperation&) = delete;
    AutoCloseOperation& operator=(const AutoCloseOperation&) = delete;

    bool Started() const { return m_started; }
    MgErr Finish();  // now instead of at the end of the scope

private:
    bool m_started;
    bool m_finished = false;
};
