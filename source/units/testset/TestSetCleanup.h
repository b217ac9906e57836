// Purges and closes all units of a context, or of all contexts if the context is null. Main thread.
#pragma once
#include "context/ContextImports.h"

// Purges the units that have no holds.
void PurgeTestSet_DEPRECATED(OrNull<JQContext*> context);
void PostPurgeTSEvt();  // posts a purge of all contexts; any thread

// Closes all units, even those with holds. Returns kArgErr if the linker refused; the units remain then.
MgErr CleanUpTestSet(Bool32 quitting, Bool32 direct, OrNull<JQContext*> context, bool shutDownServer);

// Create one while a host removes all units of an application. Clients and viewers can't open any meanwhile: the removal would last as long as
// they do so.
class RemovalOfAll {
public:
    explicit RemovalOfAll(const JQContext* application) : m_application(application) { s_latest = this; }
    ~RemovalOfAll() { s_latest = m_outer; }
    RemovalOfAll(const RemovalOfAll&) = delete;
    RemovalOfAll& operator=(const RemovalOfAll&) = delete;

    static bool IsOf(const JQContext* application)
    {
        const RemovalOfAll* each = s_latest;
        while (each && each->m_application != application)
            each = each->m_outer;
        return each;
    }

private:
    static inline const RemovalOfAll* s_latest = nullptr;
    const RemovalOfAll* const m_outer = s_latest;
    const JQContext* const m_application;
};

IKQStuff* GetKQStuffInterface();
