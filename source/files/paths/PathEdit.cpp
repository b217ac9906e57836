#include "files/paths/PathErrors.h"
#include "files/paths/PathItem.h"
#include <algorithm>

// Clears the path after a failed edit, so that the old value can't pass for the result.
void PathRef::Fail(MgErr err, OrNull<const char*> detail, std::source_location where)
{
    SetItem(nullptr);
    ThrowPathError(err, detail, where);
}

MgErr PathRef::StepDown(std::string_view nameOrUpDir, LockUse lock)
{
    PathItemElement* child = PathItemElement::FindOrCreateChild(m_pathElement, nameOrUpDir, lock);
    if (!child)
        return kMemErr;
    AdoptItem(child, lock);
    return kNoErr;
}

MgErr PathRef::TryAppend(std::string_view nameOrUpDir, LockUse lock)
{
    if (nameOrUpDir == ".")
        return kNoErr;
    if (!m_pathElement || m_pathElement == PathItemStorage::mStandard[kNull])
        return kArgErr;
    if (!nameOrUpDir.empty() && nameOrUpDir != "..")
        return StepDown(nameOrUpDir, lock);
    if (!m_pathElement->Parent() || m_pathElement->Name().empty())
        return StepDown("", lock);
    SetItem(m_pathElement->Parent(), lock);
    return kNoErr;
}

void PathRef::Append(std::string_view nameOrUpDir)
{
    if (const MgErr err = TryAppend(nameOrUpDir))
        Fail(err, "Append(PathRef::StringType)");
}

void PathRef::AppendCStr(const char* nameOrUpDir) { Append(std::string_view(nameOrUpDir)); }

void PathRef::Append(const PathRef& relativePath)
{
    const PathRef tail(relativePath);  // copied, since relativePath may be this path itself
    if (!m_pathElement || !tail.m_pathElement || IsOfType(kNull) || tail.IsOfType(kNull))
        Fail(kArgErr, "Append(relativePath): NULL or NotAPath cannot be used");
    if (!tail.IsOfType(kRelative))
        Fail(kArgErr, "Append(relativePath): Must be appending a relative path");
    const PathItemChain elements(tail.m_pathElement, "Append(relativePath): Corrupt relative Path");
    for (const PathItemElement* element : elements)
        Append(element->Name());
}

void PathRef::replace(int32_t index, std::string_view nameOrUpDir)
{
    if (!m_pathElement)
        Fail(kArgErr, "PathRef replace, NULL parameter");
    const PathRef old(*this);  // the new path takes over its names
    const PathItemChain elements(old.m_pathElement, "PathRef replace, Corrupt Path");
    if (index < 0)
        index += elements.Count();
    if (index < 0 || index >= elements.Count())
        Fail(kArgErr, "PathRef replace, invalid element index (element)");
    SetItem(elements[index]->Parent());
    MgErr err = StepDown(nameOrUpDir);
    for (int32_t i = index + 1; !err && i < elements.Count(); ++i)
        err = StepDown(elements[i]->Name());
    if (err)
        Fail(err, "PathRef replace, unable to allocate child");
}

PathRef PathRef::Parent() const
{
    PathRef parent;
    if (m_pathElement)
        parent.SetItem(m_pathElement->Parent());
    return parent;
}
