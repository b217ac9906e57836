// Names that the interfaces to higher folders speak of.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"

using CalledPanelFlags = uint32_t;  // what else a call does with the unit's panel: kPanelIsLogged of DSPanelFlags, or 0
// Which class of link objects: its kType, as KindCode of linker/graph/KindNames.h.
using LinkObjType = QuadChar;

// Which clumps a thread takes. 0: any. Else IEditor::IsAcceptableFilterVal says it of their data space's.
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
