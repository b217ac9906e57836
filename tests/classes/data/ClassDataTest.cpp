// Values of classes in files and on the network, in both forms.
#include "classes/ClassTesting.h"
#include "classes/callbacks/ClassCallbacks.h"
#include "classes/data/FlatClassData.h"
#include "data/xml/XMLDataReader.h"
#include "data/xml/XMLDataWriter.h"
#include "types/core/variants/JQDataReader.h"

namespace {

const TDR& Speed()
{
    static const TDR type(TDRCluster(TDWCluster("data") << TDWInt32("speed")));
    return type;
}

class ClassDataTest : public ClassTest {
protected:
    // A is the parent of B, and B that of C.
    ClassDataTest()
    {
        std::string parent;
        for (const char* name : {"A.jqclass", "B.jqclass", "C.jqclass"}) {
            ClassFile file(name, Speed());
            file.parent = std::exchange(parent, name);
            file.Write();
        }
        m_c = LoadClass("C.jqclass")->GetClass();
        m_b = m_c->GetParentClass();
        m_a = m_b->GetParentClass();
    }

    // A value with its own data, one number for each level from the top.
    UDClassInstPtr Value(OMUDClass* cls, std::initializer_list<int32_t> speeds)
    {
        UDClassInstPtr value;
        value.PointToDefaultDefault(cls);
        EXPECT_EQ(value.SeparateFromDefaultDefault(), kNoErr);
        std::copy(speeds.begin(), speeds.end(), static_cast<int32_t*>(value.GetData()));
        return value;
    }
    static std::vector<int32_t> Speeds(const UDClassInstPtr& value)
    {
        const auto* const first = static_cast<const int32_t*>(value.GetData());
        return {first, first + value.GetClass()->GetAllLvlTDR().GetNumElts()};
    }
    static std::string Written(const TDR& type, const UDClassInstPtr& value)
    {
        return FlatBytes([&](JQDataWriter& writer) {
            writer.WriteData(type, &value, 1);
            uint32_t size = 0;
            EXPECT_EQ(OMUDClass::Flatten(&writer, type, &value, &size), kNoErr);
            EXPECT_EQ(size, writer.GetBuffer()->GetBytesWritten());
        });
    }

    OMUDClass *m_a, *m_b, *m_c;
};

TEST_F(ClassDataTest, HasAllVersionsBeforeTheLevelsFromTheTop)
{
    UDClassInstPtr value = Value(m_c, {1, 0, 3});
    const std::string name("\x0B\x09" "C.jqclass\0", 12);
    const std::string version("\0\1\0\0\0\0\0\0", 8);
    EXPECT_EQ(Written(m_c->GetInstanceType(), value), std::string("\0\0\0\3", 4) + name + version + version + version +
                                                          std::string("\0\0\0\4\0\0\0\1" "\0\0\0\0" "\0\0\0\4\0\0\0\3", 20));
    value.Deflate(false);
}

}  // namespace
