// Whoever purges or removes link objects does so in one of these scopes. Purges only collect; when the outermost scope
// ends, what nobody needs any more is removed. Main thread only: the end of a close operation elsewhere stops the engine.
#pragma once
#include "core/MgErr.h"

class AutoCloseOperation {
public:
    // Direct: purges that are direct, too, are worked off in the first pass, the others after it.
    enum Order : bool { kInTurn = false, kDirect = true };

    // Inside another close operation the scope does nothing.
    explicit AutoCloseOperation(Order order = kInTurn);
    ~AutoCloseOperation() { (void)Finish(); }  // errors have been reported
    AutoCloseOperation(const AutoCloseOperation&) = delete;
    AutoCloseOperation& operator=(const AutoCloseOperation&) = delete;

    bool Started() const { return m_started; }
    MgErr Finish();  // now instead of at the end of the scope

private:
    bool m_started;
    bool m_finished = false;
};
