// Walks the units that call a unit, or those that it calls, for folders that don't know units.
#pragma once
#include "components/Forward.h"

class ICallerCalleeListIter {
public:
    virtual void Dispose() = 0;  // of one that was made on the heap
    virtual Gexon* GetKQ() = 0;  // null at the end
    virtual Gexon* NextKQ() = 0;
    virtual int32_t CountKQs() = 0;
    virtual Gexon* Reset() = 0;
    virtual bool IsKQDisabled() = 0;
    virtual Gexon* GetNthKQ(int32_t position) = 0;  // from 0; null: there is none

protected:
    virtual ~ICallerCalleeListIter() = default;
};
