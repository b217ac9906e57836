#include "core/SingletonDeletors.h"

constinit MGPlacementDeletor* gPlacementDeletors = nullptr;

void MGPlacementDeletor::Register(MGPlacementDeletor* deletor)
{
    deletor->m_next = gPlacementDeletors;
    gPlacementDeletors = deletor;
}
