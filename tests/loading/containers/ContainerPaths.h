// Runs the path services without the whole engine. Files may lie in containers, and the test sets the folders that are searched for units.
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
