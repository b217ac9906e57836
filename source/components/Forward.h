// Names that the interfaces to higher folders speak of.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"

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
