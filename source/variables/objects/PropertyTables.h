// The properties of open objects and engines, by the numbers that programs know them by. No property of an object can be set.
#pragma once
#include "variables/objects/IObject.h"

namespace fq::variable::dynamic {

// The value has the property's own type. After a failure it is unchanged.
using ObjectGetter = void (*)(IObject& object, void* value, JQStatus& status);
using EngineAccessor = void (*)(IEngine& engine, void* value, JQStatus& status);

struct PropertyRow {  // each may be null
    ObjectGetter getObject = nullptr;
    EngineAccessor getEngine = nullptr, setEngine = nullptr;
};
const PropertyRow* ResolvePropertyRow(int32_t property, fq::variable::dynamic::IObject::GenericType genericType);  // null: no such property, or a type that is reported

template <class T> void Give(const T& answer, void* value, const JQStatus& status)
{
    if (!status.failed())
        *static_cast<T*>(value) = answer;
}
// Writes a text in place of a handle, which may be null.
void GiveText(const std::string& textOrNone, void* textOut);  // textOut: an LStrHandle*
void GiveAddress(OrNull<const URL*> url, void* textOut);  // as programs write it, to an LStrHandle*; an empty text for null

// What the tables have from elsewhere.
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
