#include "classes/library/PendingClasses.h"
#include "classes/library/UDClassLibrary.h"
#include <utility>

DeferredActionAgent& UDClassAtomicLoader::Agent()
{
    static DeferredActionAgent agent;
    return agent;
}

void UDClassAtomicLoader::Finish()
{
    if (!std::exchange(m_finished, true))
        Agent().Finish();
}
