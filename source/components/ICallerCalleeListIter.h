// Iterates over the units that call a unit, or that it calls, for folders that don't know the type of units.
#pragma once
#include "components/Forward.h"

class ICallerCalleeListIter {
public:
    virtual void Dispose() = 0;  // deletes an iterator that was made on the heap
    virtual Gexon* GetKQ() = 0;  // null at the end
    virtual Gexon* NextKQ() = 0;
    virtual int32_t CountKQs() = 0;
    virtual Gexon* Reset() = 0;
    virtual bool IsKQDisabled() = 0;
    virtual Gexon* GetNthKQ(int32_t position) = 0;  // counts from 0; null if there is none

protected:
    virtual ~ICallerCalleeListIter() = default;
};
