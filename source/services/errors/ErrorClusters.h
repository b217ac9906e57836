// The error clusters that diagrams pass from node to node: how code of the engine and compiled code fill one.
#pragma once
#include "exec/dataspace/DSHeader.h"
#include "text/strings/LString.h"
#include <atomic>
#include <string_view>

struct ErrorIOClust {
    uint8_t status;  // 1: there is an error
    int32_t code;
    LStrHandle source;  // where it comes from
};
static_assert(sizeof(ErrorIOClust) == 12);

enum ErrorSourceKind : int32_t {  // what the source argument points to; of others there is no text
    kErrSourceLStr = 48,          // a handle
    kErrSourceCStr = 52,
    kErrSourcePStr = 53,
};

// Each sets status and code, and a source text: the source given, then the names of the running unit and its callers when the
// calling thread runs the data space, which may be null. Observers of execution hear the last argument. A null cluster is
// reported. The only error is that of a source text without memory: status and code are set then, too.
extern "C" {

MgErr SetErrorIOClust(ErrorIOClust* cluster, Bool32 status, int32_t code, ErrorSourceKind sourceKind, OrNull<const void*> source,
                      OrNull<DSHeader*> header, int32_t nodeOrNone);
MgErr SetErrorIOClustWithAppendInfo(ErrorIOClust* cluster, Bool32 status, int32_t code, ErrorSourceKind sourceKind,
                                    OrNull<const void*> source, OrNull<LStrHandle> appendInfo, OrNull<DSHeader*> header, int32_t nodeOrNone);

// The source is the first text of a list of the application.
MgErr SetErrorIOClustFromRsrc(ErrorIOClust* cluster, Bool32 status, int32_t code, int32_t listId, OrNull<DSHeader*> header, int32_t nodeOrNone);
MgErr SetErrorIOClustWithArg(ErrorIOClust* cluster, Bool32 status, int32_t code, int32_t listId, int32_t argumentNumberOrNone,
                             OrNull<DSHeader*> header, int32_t nodeOrNone);
// Joined with a text of the caller's, which stays as it is. name may be null without hasName.
MgErr SetErrorIOClustWithArgAndSrc(ErrorIOClust* cluster, Bool32 status, int32_t code, int32_t listId, int32_t argumentNumberOrNone,
                                   OrNull<LStrHandle> source, OrNull<DSHeader*> header, Bool32 listTextFirst, Bool32 hasName, OrNull<ConstPStr> name,
                                   int32_t nodeOrNone);

// With further information, which they dispose of and clear. A property node has it in its parameters.
MgErr SetErrorIOClustWithRsrcAndErrString(ErrorIOClust* cluster, Bool32 status, int32_t code, int32_t listId, OrNull<LStrHandle*> appendInfoGivenAway,
                                          OrNull<DSHeader*> header, int32_t nodeOrNone);
// params: of a property node: 16 words. Word 7 is a text to append, an LStrHandle, and word 15 the number of an argument; 0: none.
MgErr SetErrorIOClustWithRsrcAndParamBlock(ErrorIOClust* cluster, Bool32 status, int32_t code, int32_t listId, OrNull<int32_t*> params,
                                           OrNull<DSHeader*> header, int32_t nodeOrNone);
MgErr SetErrorIOClustForPropNode(ErrorIOClust* cluster, Bool32 status, int32_t code, int32_t listId, OrNull<int32_t*> params,
                                 OrNull<DSHeader*> header, int32_t nodeOrNone);

// For an error that reaches an output which nobody reads. Observers hear of it, with the cluster's code if it has an error. 0: the clump
// waits until the unit that the client has named for such errors has run. 1: there is none, or the program handles its errors itself.
int32_t ErrorOutOccurred(OrNull<DSHeader*> header, OrNull<QElement*> clump, OrNull<const ErrorIOClust*> cluster, int32_t code, int32_t nameListIdOrNone,
                         int32_t node, Bool32 notify);

}  // extern "C"

// What the unit for errors is called by, while it runs. Its own errors would wait for each other.
extern constinit std::atomic<const DSHeader*> gErrorHandlerCall;

// The name of a node: that of its data, which a diagram shows only to its author, or that for the user.
enum DiagramNameMode : int32_t { kDataName = 0, kUserName = 1, kBothNames = 2 };
MgErr GetDiagramNameString(int32_t rsrcFileRef, int32_t listId, int32_t number, PStr name, DiagramNameMode mode);

// Source texts mark what follows: 0 "", 1 "<ERR>", 2 "<APPEND>", 3 "<OBJ>". An index outside counts as the nearest.
// Gives what marks a further text in an error's source: 0 nothing, 1 "<ERR>", 2 "<APPEND>", 3 "<OBJ>".
const char* GetErrorStringTag(int32_t index);  // others count as the nearest
int32_t FindErrorStringTag(std::string_view text);  // that of the first text in <>, 0: it is none
