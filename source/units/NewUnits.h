// Units that the engine makes itself, and names for units that have none of their own yet. Main thread.
#pragma once
#include "platform/OutsideApi.h"
#include "units/Gexon.h"

// Makes a proxy (kind 8 or 9) with its link object, and adds it to the test set. Returns null for any other kind, or
// without memory.
Gexon* NewKQCore(KQTypes proxyKind, const LinkIdentity& identity);

// Returns a name that no object in the context has and no reference waits for, and stores its number in *number unless
// that is null. An empty base name stands for the kind's default name.
std::string NewUntitledName(KQTypes kind, JQContext* context, OrNull<int32_t*> number, std::string probeNameOrDefault = "");
CPP_API LinkIdentity NewUntitledIdentity(KQTypes kind, JQContext* context, OrNull<int32_t*> number);

inline bool IsTemplate(OrNull<const Gexon*> unit) { return unit && unit->m_persistFlags2 & kKQTemplate; }
// Renames units that were just made from templates, and clears their template flag.
void RenameTemplates(JQContext* context);

// Sets the title; null removes it. Stores in *changed, unless null, whether the title is a different one now. Returns
// kMemErr, and keeps the old title.
CPP_API [[nodiscard]] MgErr SetKQTitle(Gexon* unit, OrNull<ConstPStr> text, OrNull<bool*> changed);
bool UseDefaultErrorHandling(Gexon* unit);
