// Error clusters pass errors from node to node in a diagram. These functions fill them, for the engine and for compiled
// code.
#pragma once
#include "exec/dataspace/DSHeader.h"
#include "text/strings/LString.h"
#include <atomic>
#include <string_view>

struct ErrorIOClust {
    uint8_t status;  // 1: there is an error
    int32_t code;
    LStrHandle source;  // where the error occurred
};
static_assert(sizeof(ErrorIOClust) == 12);

enum ErrorSourceKind : int32_t {  // the type of the `source` argument; any other type gives an empty text
    kErrSourceLStr = 48,          // an LStrHandle
    kErrSourceCStr = 52,
    kErrSourcePStr = 53,
};

// The SetErrorIOClust functions set status, code and source text. The text is the given source, followed by the names of the
// running unit and its callers if the calling thread runs the data space `header`, which may be null. Observers of execution
// are told the last argument. A null cluster is reported. The functions return an error only if there is no memory for the
// source text; status and code are set even then.
extern "C" {

MgErr SetErrorIOClust(ErrorIOClust* cluster, Bool32 status, int32_t code, ErrorSourceKind sourceKind, OrNull<const void*> source,
                      OrNull<DSHeader*> header, int32_t nodeOrNone);
MgErr SetErrorIOClustWithAppendInfo(ErrorIOClust* cluster, Bool32 status, int32_t code, ErrorSourceKind sourceKind,
                                    OrNull<const void*> source, OrNull<LStrHandle> appendInfo, OrNull<DSHeader*> header, int32_t nodeOrNone);

// Takes the source from the application's texts: the first one in the list with this id.
MgErr SetErrorIOClustFromRsrc(ErrorIOClust* cluster, Bool32 status, int32_t code, int32_t listId, OrNull<DSHeader*> header, int32_t nodeOrNone);
MgErr SetErrorIOClustWithArg(ErrorIOClust* cluster, Bool32 status, int32_t code, int32_t listId, int32_t argumentNumberOrNone,
                             OrNull<DSHeader*> header, int32_t nodeOrNone);
// Joins a text of the application with `source`, which isn't changed. `name` may be null if hasName is 0.
MgErr SetErrorIOClustWithArgAndSrc(ErrorIOClust* cluster, Bool32 status, int32_t code, int32_t listId, int32_t argumentNumberOrNone,
                                   OrNull<LStrHandle> source, OrNull<DSHeader*> header, Bool32 listTextFirst, Bool32 hasName, OrNull<ConstPStr> name,
                                   int32_t nodeOrNone);

// These two add further information to the source, then dispose of it and clear the caller's variable. A property node
// passes it in its parameters.
MgErr SetErrorIOClustWithRsrcAndErrString(ErrorIOClust* cluster, Bool32 status, int32_t code, int32_t listId, OrNull<LStrHandle*> appendInfoGivenAway,
                                          OrNull<DSHeader*> header, int32_t nodeOrNone);
// `params` are the 16 words of a property node's parameters. Word 7 is a text to append, an LStrHandle. Word 15 is the
// number of an argument, or 0 for none.
MgErr SetErrorIOClustWithRsrcAndParamBlock(ErrorIOClust* cluster, Bool32 status, int32_t code, int32_t listId, OrNull<int32_t*> params,
                                           OrNull<DSHeader*> header, int32_t nodeOrNone);
MgErr SetErrorIOClustForPropNode(ErrorIOClust* cluster, Bool32 status, int32_t code, int32_t listId, OrNull<int32_t*> params,
                                 OrNull<DSHeader*> header, int32_t nodeOrNone);

// Handles an error at an output that isn't wired. If `notify` is set, observers are told the cluster's code, or `code` if
// the cluster has no error. Returns 0 if the clump has to wait until the client's unit for such errors has run. Returns 1 if
// there is no such unit, or if the program handles its errors itself.
int32_t ErrorOutOccurred(OrNull<DSHeader*> header, OrNull<QElement*> clump, OrNull<const ErrorIOClust*> cluster, int32_t code, int32_t nameListIdOrNone,
                         int32_t node, Bool32 notify);

}  // extern "C"

// The data space that called the unit for unhandled errors, while that unit runs. Errors of the unit itself aren't sent to
// it, or they would wait for each other.
extern constinit std::atomic<const DSHeader*> gErrorHandlerCall;

// Which name of a node is wanted: that of its data, which only the diagram's author sees, or that for the user.
enum DiagramNameMode : int32_t { kDataName = 0, kUserName = 1, kBothNames = 2 };
MgErr GetDiagramNameString(int32_t rsrcFileRef, int32_t listId, int32_t number, PStr name, DiagramNameMode mode);

// Returns the tag that marks the next part of an error's source text: 0 "", 1 "<ERR>", 2 "<APPEND>", 3 "<OBJ>".
const char* GetErrorStringTag(int32_t index);  // an index out of range counts as the nearest
int32_t FindErrorStringTag(std::string_view text);  // index of the first tag in the text, 0 if it has none
