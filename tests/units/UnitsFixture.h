// The services that program units need, and short ways to make units.
#pragma once
#include "files/paths/PathFunctions.h"
#include "linker/graph/LinkTable.h"
#include "support/DebugLines.h"
#include "types/kinds/TestDatum.h"
#include "units/KQFactory.h"
#include <gtest/gtest.h>

class UnitsTest : public testing::Test {
protected:
    UnitsTest() { EXPECT_EQ(PathRef::Init(), kNoErr); }  // stays initialised, as identities keep paths

    static LinkIdentity Named(std::initializer_list<const char*> parts, const char* path = nullptr)
    {
        QualifiedName name;
        for (const char* part : parts)
            EXPECT_EQ(name.InsertPart(part, name.GetNumParts()), kNoErr);
        const PathRef place = path ? PathRef(path, PathRef::kStringUnix) : PathRef();
        return LinkIdentity::LinkIdentityOrEmptyPath(name, nullptr, path ? &place : nullptr);
    }
    static std::unique_ptr<Gexon> Unit(KQTypes kind, const char* name = "Unit")
    {
        return std::unique_ptr<Gexon>(CreateKQOfKind(kind, Named({name}), nullptr));
    }

    AlignedTypes m_types;
    DebugLines m_lines;
};
