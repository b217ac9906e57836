// Types that the interfaces to components in higher folders mention.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"

// Class of a link object: the value of its kType, listed as KindCode in linker/graph/KindNames.h.
using LinkObjType = QuadChar;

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
