// Project files that lie in container files, as the containers' folder reads them.
#pragma once
#include "core/Types.h"
#include "files/paths/PathRef.h"
#include "headless/interfaces/Component.h"

class IContainedProjects {
public:
    constexpr virtual ~IContainedProjects() = default;
    // The whole file, in a new handle of the caller. The kind is that of IPaths::FExistsUseContainer.
    [[nodiscard]] virtual MgErr ReadFile(QuadChar kind, ConstPath path, UHandle* contents) { return kNotFoundErr; }
    // The description that a packed library carries of itself.
    [[nodiscard]] virtual MgErr ReadDescription(ConstPath packedLibrary, UHandle* contents) { return kNotFoundErr; }
};
