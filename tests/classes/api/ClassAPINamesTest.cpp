#include "classes/api/ClassAPINames.h"
#include "linker/TestGraph.h"

using namespace std::string_literals;

class ClassAPINames : public LinkGraphTest {};

TEST_F(ClassAPINames, SayTheUsageAndTheMember)
{
    const LinkIdentity shape = Ident("Shapes.lib:Shape.cls", "/c/Shape.cls");
    const LinkIdentity draw = ClassAPIIdentity(shape, kAPIMethod, "Draw.kq");
    EXPECT_EQ(draw.GetName().GetPart(2), "\1\7Draw.kq"s);
    EXPECT_EQ(UsageOfAPI(draw), kAPIMethod);
    EXPECT_EQ(APIIdentToMemberName(draw), "Draw.kq");
    EXPECT_EQ(APIIdentToUDClassIdent(draw).CompareFull(shape), 0);
    EXPECT_EQ(APIIdentToKQIdent(draw), Ident("Shapes.lib:Shape.cls:Draw.kq"));
    EXPECT_TRUE(APIIdentToKQIdent(draw).HasEmptyPath());
}

TEST_F(ClassAPINames, BearNoMemberForTheClassesData)
{
    for (const InvokeUsage usage : {kAPIClassData, kAPIPrivateData}) {
        const LinkIdentity data = ClassAPIIdentity(Ident("Shape.cls"), usage, "Shape.ctl");
        EXPECT_EQ(data.FileName(), std::string({char(usage), 0}));
        EXPECT_EQ(APIIdentToMemberName(data), "");
    }
}

TEST_F(ClassAPINames, OfOtherThingsMeanNothing)
{
    EXPECT_EQ(UsageOfAPI(Ident("Unit.kq")), kAPI_LASTITEM);
    EXPECT_EQ(UsageOfAPI(LinkIdentity()), kAPI_LASTITEM);
    EXPECT_EQ(APIIdentToMemberName(Ident("\1"s)), "");
}

TEST_F(ClassAPINames, KnowTheMembersOfTheirClass)
{
    const LinkIdentity draw = ClassAPIIdentity(Ident("Shape.cls"), kAPIMethod, "Draw.kq");
    EXPECT_TRUE(APIIdentsHaveSameOwner(Ident("shape.CLS:Main.kq"), draw));
    EXPECT_FALSE(APIIdentsHaveSameOwner(Ident("Shape.kq"), draw));
    EXPECT_FALSE(APIIdentsHaveSameOwner(Ident("Lib:Shape.cls:Main.kq"), draw));
}
