// Types that the interfaces to components in higher folders mention.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"

using CalledPanelFlags = uint32_t;  // flags of a call for the called unit's panel: kPanelIsLogged (DSPanelFlags), or 0
// Class of a link object: the value of its kType, listed as KindCode in linker/graph/KindNames.h.
using LinkObjType = QuadChar;

// Says which clumps a thread may run. 0: all. For other values IEditor::IsAcceptableFilterVal compares it with the
// data space's own filter.
using ClumpFilter = uint32_t;

class AppRefCore;
class DataSpace;
class DownLoadableLinkObj;
class Gexon;
class JQContext;
class JQTarget;
class KQLinkObj;
class KQRFBase;
class LinkIdentity;
class LinkObj;
class TDR;
struct DSHeader;
struct KQParamTable;
struct QElement;
enum KQExecState : uint32_t;  // context/IKQExecutionState.h
