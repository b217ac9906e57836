// Walks the children of a project item.
#pragma once
#include "libraries/project/ProjectInterfaces.h"

// for (ChildItemIterator children(item); children.Next(child.Out());) ...
class ChildItemIterator {
public:
    explicit ChildItemIterator(OrNull<IjqProjectDataItem*> item) { Init(item); }
    void Init(OrNull<IjqProjectDataItem*> item);  // null: no children
    bool Next(IjqProjectDataItem** child);  // returns false at the end, and doesn't change *child

private:
    InterfacePtr<IjqProjectDataItemList> m_children;
    int32_t m_index = -1;
    int32_t m_count = 0;
};
