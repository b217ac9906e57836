#include "units/PieceNames.h"
#include "support/FileMeanings.h"
#include "units/UnitsFixture.h"

namespace {

// Amalgamations have the extension ".set" in these tests.
class PieceNames : public UnitsTest {
protected:
    PieceNames() { SetMeaningsOfFiles({{"JQSC", "set"}}); }
};

}  // namespace

TEST_F(PieceNames, LeadToTheAmalgamationAndBack)
{
    const LinkIdentity piece = Named({"Folder", "Tools.set", "part"}, "/c/Moved.set/part");
    EXPECT_TRUE(IsAmalgamationPieceIdentity(piece));
    EXPECT_FALSE(IsAmalgamationPieceIdentity(Named({"Folder", "part"})));
    const LinkIdentity whole = ComputeAmalgamatorIdentity(piece);
    EXPECT_EQ(whole.GetDelimitedName(), "Folder:Tools.set");
    EXPECT_EQ(whole.GetPath()->Name(), "Moved.set");

    const PathRef other("/c/Other.set", PathRef::kStringUnix);
    const LinkIdentity there = ComputePieceIdentity(other, piece);
    EXPECT_EQ(there.GetDelimitedName(), "Folder:Tools.set:part");
    EXPECT_EQ(there.GetPath()->ItemAt(-2), "Other.set");
    EXPECT_EQ(ComputePieceIdentity(PathRef(), piece).GetPath(), nullptr);

    LinkIdentity normal = piece;
    EXPECT_EQ(NormalizePieceIdentityForFile(&normal), kNoErr);
    EXPECT_EQ(normal.GetDelimitedName(), "Folder:Moved.set:part");

    QualifiedName name;
    EXPECT_EQ(ComputeAmalgamatorName(QualifiedName("part"), &name), kFailureErr);
    EXPECT_EQ(m_lines.Take().size(), 1u);
}
