#include "host/downloads/HierarchySignature.h"
#include "core/digests/Digest.h"
#include "support/Texts.h"
#include "units/UnitsFixture.h"

class HierarchySignatureTest : public UnitsTest {
protected:
    static std::unique_ptr<Gexon> Signed(uint32_t signature)
    {
        auto unit = Unit(kStandardKQ);
        UnsafeSetKQSignature(unit.get(), {signature, 0, 0, {}}, 1);
        return unit;
    }
    static std::string SignatureOf(const std::unique_ptr<Gexon>& unit)
    {
        LText text;
        EXPECT_EQ(ComputeKQHierarchySignature(unit.get(), &text.h, 1), kNoErr);
        return text.Str();
    }
    static void Call(const std::unique_ptr<Gexon>& caller, std::initializer_list<Gexon*> callees)
    {
        for (Gexon* callee : callees)
            ASSERT_EQ(caller->InsertCallee(callee, kListEnd), kNoErr);
    }
};

TEST_F(HierarchySignatureTest, StandsForTheSetOfUnits)
{
    auto top = Signed(1), left = Signed(2), right = Signed(3), sameTop = Signed(1), other = Signed(4);
    const JQGuidType own = GetKQSignature(top.get(), 1);
    MD5Digest digest;
    ComputeScrambledMD5(&digest, &own, sizeof own);
    uint8_t clear[16];
    RevealScrambledDigest(&digest, clear);
    const std::string alone = SignatureOf(top);
    EXPECT_EQ(alone, std::string(clear, clear + 16));

    Call(top, {left.get(), right.get(), top.get()});  // the unit also calls itself
    Call(right, {left.get()});
    Call(sameTop, {right.get()});
    EXPECT_EQ(SignatureOf(top), SignatureOf(sameTop));
    EXPECT_NE(SignatureOf(top), alone);
    Call(left, {other.get()});
    EXPECT_EQ(SignatureOf(top), SignatureOf(sameTop));
    EXPECT_EQ(ComputeKQHierarchySignature(top.get(), nullptr, 1), kArgErr);
}
