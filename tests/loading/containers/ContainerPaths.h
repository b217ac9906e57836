// Paths for tests without the whole engine: files may lie in others, and the test names the folders in which units are looked for.
#pragma once
#include "context/IPaths.h"
#include "loading/containers/Containers.h"
#include "loading/containers/PackedLibraryPaths.h"

struct ContainerPaths final : IPaths {
    ContainerPaths() { Component<IPaths>::Provide(this); }
    ~ContainerPaths() { Component<IPaths>::Provide(nullptr); }
    std::vector<PathRef> KQSearchPaths() override { return searched; }
    QuadChar FindContainerKind(ConstPath path) override { return ::FindContainerKind(*path); }
    MgErr JQLibpDivideJQLibpPath(ConstPath path, Path library, Path inside) override { return ::JQLibpDivideJQLibpPath(*path, library, inside); }

    std::vector<PathRef> searched;
};
