// The scope of a close operation. Purge or remove link objects only inside such a scope. Purging only collects
// objects; at the end of the outermost scope, collected objects that no other object needs are removed. Only for the
// main thread: a close operation that ends on another thread stops the engine.
#pragma once
#include "core/MgErr.h"

class AutoCloseOperation {
public:
    // With kDirect, direct purges are handled in the first pass, and all others after it.
    enum Order : bool { kInTurn = false, kDirect = true };

    // Does nothing inside another close operation.
    explicit AutoCloseOperation(Order order = kInTurn);
    ~AutoCloseOperation() { (void)Finish(); }  // errors were already reported
    AutoCloseOperation(const AutoCloseOperation&) = delete;
    AutoCloseOperation& operator=(const AutoCloseOperation&) = delete;

    bool Started() const { return m_started; }
    MgErr Finish();  // ends the operation now instead of at the end of the scope

private:
    bool m_started;
    bool m_finished = false;
};
