// Notes about what the start-up thread is doing. When a failure is reported on that thread, all its notes are
// written to the debug log, the newest first.
#pragma once
#include "files/paths/PathRef.h"

class StringOutput;

// Create it on the stack, for the duration of the work that it describes. On any other thread than the
// start-up thread it has no effect, except that this is reported.
class DbgInfoBreadCrumb {
public:
    DbgInfoBreadCrumb();
    DbgInfoBreadCrumb(const DbgInfoBreadCrumb&) = delete;
    DbgInfoBreadCrumb& operator=(const DbgInfoBreadCrumb&) = delete;

    virtual void Dump(StringOutput* output) const = 0;
    virtual ~DbgInfoBreadCrumb();

    static void DumpAll(StringOutput* output);

protected:
    // Writes one line: the label with the path, or with the text if path is null. Both may be null.
    static void DumpField(StringOutput* output, OrNull<ConstPath> path, OrNull<const char*> text, const char* label);

private:
    DbgInfoBreadCrumb* m_next = nullptr;
    static DbgInfoBreadCrumb* M_head;
};
