/*
 * Links the notes of the start-up thread into a stack through M_head and m_next, and prints it
 * from the top. The list has no lock, because it is changed and walked on that thread only.
 */
#include "diagnostics/BreadCrumbs.h"
#include "core/DebugStream.h"
#include "core/threads/ThThread.h"
#include "text/strings/StringOutput.h"

DbgInfoBreadCrumb* DbgInfoBreadCrumb::M_head;

DbgInfoBreadCrumb::DbgInfoBreadCrumb()
{
    if (!ThIsStartUpThread()) {
        DBG_REPORT(kDWarnInternal, "DbgInfoBreadCrumbs should be allocated only in the UI thread.");
        return;
    }
    m_next = M_head;
    M_head = this;
}

DbgInfoBreadCrumb::~DbgInfoBreadCrumb()
{
    if (!ThIsStartUpThread())
        return;
    if (M_head == this) {
        M_head = m_next;
        return;
    }
    // Cleared before the report, because reporting can print the crumbs and the list may still
    // lead to this one. With crumb A below crumb B, destroying A first empties the list, and
    // destroying B then reports again.
    M_head = nullptr;  // the crumbs below it are no longer known
    DBG_REPORT(kDWarn, "DbgInfoBreadCrumbs deallocating out of order");
}

void DbgInfoBreadCrumb::DumpAll(StringOutput* output)
{
    if (!M_head || !ThIsStartUpThread())
        return;
    output->PrintData("*** Dumping Bread Crumb Stack ***\n");
    for (const DbgInfoBreadCrumb* crumb = M_head; crumb; crumb = crumb->m_next)
        crumb->Dump(output);
    output->PrintData("*** End Dump ***\n");
    output->Flush();
}

void DbgInfoBreadCrumb::DumpField(StringOutput* output, OrNull<ConstPath> path, OrNull<const char*> text, const char* label)
{
    if (path)
        output->PrintData("#** %s: \"%z\"\n", label, path);
    else if (text)
        output->PrintData("#** %s: (%s)\n", label, text);
    else
        output->PrintData("#   %s\n", label);
}
