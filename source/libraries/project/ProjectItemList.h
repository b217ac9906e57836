// Children of project items, for callers who walk them.
#pragma once
#include "libraries/project/ProjectInterfaces.h"

// for (ChildItemIterator children(item); children.Next(child.Out());) ...
class ChildItemIterator {
public:
    explicit ChildItemIterator(OrNull<IjqProjectDataItem*> item) { Init(item); }
    void Init(OrNull<IjqProjectDataItem*> item);  // null: nothing to walk
    bool Next(IjqProjectDataItem** child);  // false at the end; the child then stays as it was

private:
    InterfacePtr<IjqProjectDataItemList> m_children;
    int32_t m_index = -1;
    int32_t m_count = 0;
};
