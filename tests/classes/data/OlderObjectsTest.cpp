// Objects that were stored before their class got a new version.
#include "classes/ClassTesting.h"
#include "classes/data/ClassMutation.h"
#include "data/xml/XMLDataReader.h"
#include "data/xml/XMLDataWriter.h"
#include "hyx/BinaryText.h"
#include "hyx/jq/LStrText.h"
#include "types/core/variants/JQDataReader.h"

namespace {

class ObjectsOfOlderClasses : public ClassTest {
protected:
    // Version 1 has a rate of 42. Version 2 adds a limit of 100 behind it.
    void WriteMeter(int version)
    {
        const TDRCluster types[] = {TDRCluster(TDWCluster("data") << TDWInt32("rate")), TDRCluster(TDWCluster("data") << TDWInt32("rate") << TDWInt32("limit"))};
        const int32_t defaults[] = {42, 100};
        std::vector<MutationRecord> records;
        // Each version gets its own record with the fields it had, so version 2 writes two
        // records, one with the default 42 and one with 42 and 100.
        for (int i = 0; i < version; i++) {
            MutationRecord record;
            record.version = {uint16_t(i + 1), 0, 0, 0};
            record.type = types[i];
            // The recipe leads from the version before: rate takes field 0 and limit is new.
            // Version 1 has nothing before it and so no steps.
            record.recipe = i ? std::vector<uint32_t>{0, MutationRecord::kFieldIsNew} : std::vector<uint32_t>();
            record.parent = LinkIdentity(UltimateBaseClass()->GetIdentity().GetName(), m_context, nullptr);
            EXPECT_EQ(record.defaultData.Make(types[i]), kNoErr);
            std::copy_n(defaults, i + 1, static_cast<int32_t*>(record.defaultData.GetData()));
            records.push_back(std::move(record));
        }
        MutationHistory history;
        history.SetRecords(std::move(records), {});
        const LinkIdentity own = Ident("Meter.jqclass", "/c/Meter.jqclass");
        // The identity of the class comes first in the bytes, with the history behind it.
        const std::string bytes = FlatBytes([&](JQDataWriter& writer) { EXPECT_EQ(own.Flatten(&writer, &own) | history.Write(writer), kNoErr); });
        fq::hyx::String text;
        fq::hyx::EncodeBinaryText(text, bytes.data(), bytes.size());
        AutoDSHandle<LStrHandle> string;
        fq::hyx::jq::StringToLStr(text, string.Slot());
        std::string xml, escaped;
        XMLDataWriter(&xml).WriteData(GetStringTD(), string.Slot());
        // The XML of the string becomes the text of a property, so its special characters are
        // escaped. Each character is visited once, so ampersands added here are not escaped again.
        for (const char c : xml)
            escaped += c == '<' ? "&lt;" : c == '>' ? "&gt;" : c == '&' ? "&amp;" : std::string(1, c);
        // The file's own type must be that of the newest record, which is types[0] for version 1.
        ClassFile meter("Meter.jqclass", types[version - 1], defaults);
        meter.more = ClassFile::Property("FQ.Lib.Version", "Str", std::to_string(version) + ".0.0.0") + ClassFile::Property("FQ.JQClass.Geneology", "Str", escaped);
        meter.Write();
        ClassFile fine("FineMeter.jqclass", TDRCluster(TDWCluster("data") << TDWInt32("digits")));
        fine.parent = "Meter.jqclass";
        fine.Write();
    }
};

TEST_F(ObjectsOfOlderClasses, KeepTheDefaultsOfTheirParent)
{
    WriteMeter(1);
    OMUDClass* cls = LoadClass("FineMeter.jqclass")->GetClass();
    UDClassInstPtr value;
    value.PointToDefaultDefault(cls);
    // The value points at the default of the class, so it needs data of its own before digits is
    // changed.
    ASSERT_EQ(value.SeparateFromDefaultDefault(), kNoErr);
    static_cast<int32_t*>(value.GetData())[1] = 5;  // the field "digits"
    std::string xml;
    XMLDataWriter(&xml).WriteData(cls->GetInstanceType(), &value);
    const std::string bytes = FlatBytes([&](JQDataWriter& writer) { writer.WriteData(cls->GetInstanceType(), &value, 1); });
    value.Deflate(false);
    // Both classes have to leave memory so that loading by the same names finds the new files. The
    // child goes before its parent.
    for (const char* const name : {"FineMeter.jqclass", "Meter.jqclass"}) {
        const AutoCloseOperation closing(AutoCloseOperation::kDirect);
        if (LinkObj* const library = LinkObjFindByName(LinkIdentity(QualifiedName(name), m_context, nullptr), JQLibrary::kType))
            (void)library->RemoveRecurse();
    }
    (void)m_main.RunPosted();
    WriteMeter(2);
    cls = LoadClass("FineMeter.jqclass")->GetClass();
    // Looks at value anew with each call and takes three integers, the size after version 2: rate,
    // limit, digits.
    const auto data = [&] { return std::vector(static_cast<int32_t*>(value.GetData()), static_cast<int32_t*>(value.GetData()) + 3); };
    MemInputBuf buffer(bytes.data(), bytes.size());
    JQDataReader reader(&buffer, gJQAPIVersion, m_context, GetNonSwappingEndianizer(), 0);
    (void)reader.ReadData(cls->GetInstanceType(), &value, 1);
    // Here rate stays 42, limit comes from the default of version 2, and digits moves from index 1
    // to 2 with its 5.
    EXPECT_EQ(data(), (std::vector<int32_t>{42, 100, 5})) << "wrong values from binary data";
    XMLDataReader(xml, m_context).ReadData(cls->GetInstanceType(), &value);
    EXPECT_EQ(data(), (std::vector<int32_t>{42, 100, 5})) << xml;
    value.Deflate(false);
}

}  // namespace
