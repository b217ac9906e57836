// The properties of open objects and engines, by the numbers that programs use. Properties of
// objects can't be set.
#pragma once
#include "variables/objects/IObject.h"

namespace fq::variable::dynamic {

// value points to a value of the property's type. It doesn't change if the function fails.
using ObjectGetter = void (*)(IObject& object, void* value, JQStatus& status);
using EngineAccessor = void (*)(IEngine& engine, void* value, JQStatus& status);

struct PropertyRow {  // each function may be null
    ObjectGetter getObject = nullptr;
    EngineAccessor getEngine = nullptr, setEngine = nullptr;
};
// Returns null if there is no such property, or if the type is unknown, which is reported.
const PropertyRow* ResolvePropertyRow(int32_t property, fq::variable::dynamic::IObject::GenericType genericType);

template <class T> void Give(const T& answer, void* value, const JQStatus& status)
{
    if (!status.failed())
        *static_cast<T*>(value) = answer;
}
// These replace a text. textOut points to a handle, which may be null.
void GiveText(const std::string& textOrNone, void* textOut);  // textOut: an LStrHandle*
void GiveAddress(OrNull<const URL*> url, void* textOut);  // as programs write it; an empty text if url is null

// Functions for the tables that are defined in other files.
namespace getters {
void GetParent(IObject& object, void* value, JQStatus& status);  // value: an LStrHandle*
void GetEngine(IObject& object, void* value, JQStatus& status);  // value: an LStrHandle*
void GetChildren(IObject& container, void* value, JQStatus& status);  // value: an LStrArrayHandle*
void GetAllVariableDescendents(IObject& container, void* value, JQStatus& status);  // value: an LStrArrayHandle*
void GetRoot(IEngine& engine, void* value, JQStatus& status);  // value: an LStrHandle*
void GetRemoteEngines(IEngine& engine, void* value, JQStatus& status);  // value: an LStrArrayHandle*

void GetBufferSize(IObject& stream, void* value, JQStatus& status);  // value: a uint32_t*
void GetElementsAvailableForWriting(IObject& stream, void* value, JQStatus& status);  // value: a uint32_t*
void GetElementsAvailableForReading(IObject& stream, void* value, JQStatus& status);  // value: a uint32_t*
void GetIsConnected(IObject& stream, void* value, JQStatus& status);  // value: a uint8_t*
void GetNumDisconnections(IObject& stream, void* value, JQStatus& status);  // value: a uint32_t*
}  // namespace getters

}  // namespace fq::variable::dynamic
