// Units that the engine makes itself, and names for units that have none of their own yet. Main thread.
#pragma once
#include "platform/OutsideApi.h"
#include "units/Gexon.h"

// A proxy, kind 8 or 9, with its link object and its place in the test set. Null: another kind, or no memory.
Gexon* NewKQCore(KQTypes proxyKind, const LinkIdentity& identity);

// A name that nothing in the context has, and nothing waits for, and its number, which may be null. Without a base name, that of the kind.
std::string NewUntitledName(KQTypes kind, JQContext* context, OrNull<int32_t*> number, std::string probeNameOrDefault = "");
OUTSIDE_API LinkIdentity NewUntitledIdentity(KQTypes kind, JQContext* context, OrNull<int32_t*> number);

inline bool IsTemplate(OrNull<const Gexon*> unit) { return unit && unit->m_persistFlags2 & kKQTemplate; }
// Units that were just made of templates are no templates themselves, and get names of their own.
void RenameTemplates(JQContext* context);

// Null takes the title away. *changed, unless null: whether it was another one. kMemErr: the old one stays.
OUTSIDE_API [[nodiscard]] MgErr SetKQTitle(Gexon* unit, OrNull<ConstPStr> text, OrNull<bool*> changed);
bool UseDefaultErrorHandling(Gexon* unit);
