#include "classes/data/ClassLevels.h"
#include "classes/data/FlatClassData.h"
#include "core/JQExcept.h"
#include "data/xml/XMLDataWriter.h"
#include "text/strings/StringUtils.h"

static std::string VersionText(const LibVersion& version)
{
    return std::to_string(version.major) + "." + std::to_string(version.minor) + "." + std::to_string(version.fix) + "." + std::to_string(version.build);
}

static void WriteLevels(XMLDataWriter* writer, const OMUDClass* cls, const UDClassInstPtr& value)
{
    writer->RawChild("Version", VersionText(cls->GetVersion()));
    const OMUDClass* const parent = cls->GetParentClass();
    if (!IsUltimateBase(parent))
        WriteLevels(writer, parent, value);
    if (const void* const data = ChangedLevelData(cls, &value)) {
        writer->WriteData(cls->GetOneLvlTDR(), data);
    } else {
        writer->Open("Cluster");
        writer->Close("Cluster");
    }
}

void WriteClassDataXML(XMLDataWriter* writer, const UDClassInstPtr& value)
{
    const OMUDClass* const cls = value.GetClass();
    const bool isDefault = cls && !IsUltimateBase(cls) && value.IsDefaultDefault();
    const uint32_t levels = !cls ? 0 : isDefault ? 1 : NumAncestors(cls);
    writer->RawChild("NumLevels", std::to_string(levels));
    if (!levels)
        return;
    writer->Child("Class", cls->GetIdentity().GetDelimitedName());
    if (isDefault)
        writer->RawChild("Version", VersionText(kZeroVersion));
    else
        WriteLevels(writer, cls, value);
}

static void WriteObject(XMLDataWriter* writer, ConstPStr label, OrNull<const UDClassInstPtr*> value)
{
    writer->Open("Object");
    writer->Child(kXMLNameTag, StdStringFromPStr(label));
    if (value)
        WriteClassDataXML(writer, *value);
    writer->Close("Object");
}

uint32_t OMUDClass::FlattenXML(OrNull<XMLDataWriter*> writer, ConstPStr label, OrNull<const UDClassInstPtr*> value)
{
    std::string counted;
    XMLDataWriter counter(&counted);
    XMLDataWriter* const to = writer ? writer : &counter;
    const uint32_t start = to->GetLength();
    WriteObject(to, label, value);
    return to->GetLength() - start;
}
