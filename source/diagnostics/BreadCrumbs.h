// What the start-up thread is busy with. When a failure is reported on that thread, all crumbs are written into
// the debug log, the newest first.
#pragma once
#include "files/paths/PathRef.h"

class StringOutput;

// Lives on the stack for the time of the work that it describes. Other threads may make one, to no effect but a
// report.
class DbgInfoBreadCrumb {
public:
    DbgInfoBreadCrumb();
    DbgInfoBreadCrumb(const DbgInfoBreadCrumb&) = delete;
    DbgInfoBreadCrumb& operator=(const DbgInfoBreadCrumb&) = delete;

    virtual void Dump(StringOutput* output) const = 0;
    virtual ~DbgInfoBreadCrumb();

    static void DumpAll(StringOutput* output);

protected:
    // One line: the label with the path, or without one with the text. Both may be null.
    static void DumpField(StringOutput* output, OrNull<ConstPath> path, OrNull<const char*> text, const char* label);

private:
    DbgInfoBreadCrumb* m_next = nullptr;
    static DbgInfoBreadCrumb* M_head;
};
