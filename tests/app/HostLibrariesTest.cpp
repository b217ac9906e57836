// Development hosts deploy libraries, and units that belong to them.
#include "app/DeployingHosts.h"
#include "libraries/JQLibrary.h"
#include "linker/graph/LinkTable.h"

namespace {

// The name is taken apart at its colons, and the identity is written in the byte order of this
// machine, as the host and the engine share it here.
std::string FlatIdentity(const std::string& name, JQContext* context)
{
    QualifiedName parts;
    EXPECT_EQ(parts.FromString(name), kNoErr);
    HandleOutputBuf buffer(100);
    JQDataWriter writer(&buffer, gJQAPIVersion, GetNonSwappingEndianizer());
    EXPECT_EQ(LinkIdentity(parts, context, nullptr).Flatten(&writer, nullptr), kNoErr);
    // The handle is freed at the end of this function, so the bytes are copied into the string
    // that is returned.
    const AutoDSHandle<UHandle> bytes(buffer.GetHandle(1));
    return Bytes(*bytes, DSGetHandleSize(bytes));
}

// The units and libraries that a program needs, by their names.
std::string ManifestWithLibraries(const std::vector<std::string>& names, JQContext* context)
{
    // The manifest is a count, then for each entry its identity, its kind and a GUID of zeros. The
    // order of these parts is what the engine reads.
    const auto count = uint32_t(names.size());
    std::string manifest = Bytes(&count, sizeof count);
    for (const std::string& name : names) {
        // The end of the name decides: Tank.jqlib is a library, but Tank.jqlib:fills.kq is a unit
        // although it names the library, too.
        const QuadChar kind = name.ends_with(".jqlib") ? QuadChar(kLibraryLinkObjType) : QuadChar(kAnyKQLinkObjType);
        manifest += FlatIdentity(name, context) + Bytes(&kind, sizeof kind) + std::string(sizeof gNullJQGuid, '\0');
    }
    return Counted(manifest);
}

// Plays a host that deploys one library and its one member. The engine asks for what the manifest
// lists, and Deploy answers until the manifest is acknowledged.
class HostLibraries : public DeployingHosts {
protected:
    static inline const std::string kLibrary = "Tank.jqlib", kMember = "Tank.jqlib:fills.kq";
    // The host's own numbers, 7 and 8. An image and the later attach of the same object have to
    // use the same one.
    enum HostChannel : uint32_t { kUnitChannel = 7, kLibraryChannel };

    static std::string LibraryImage()
    {
        const std::string file = "<?xml version='1.0' encoding='UTF-8'?><Library JQVersion='10008000'><Item Name='fills.kq' Type='KQ' URL='../fills.kq'></Item></Library>";
        return Counted(FlatIdentity(kLibrary, GetMyComputerJQContext()) + Counted(file));
    }
    // Returns the error of the manifest's acknowledgement, which comes after the images. The name
    // in the image may differ from the one in the manifest.
    static MgErr Deploy(Host& host, const std::string& nameInImage)
    {
        host.Tell(kOpBeginDeployment, "");
        host.Tell(kOpDownloadManifest, ManifestWithLibraries({kMember, kLibrary}, GetMyComputerJQContext()));
        RTCommandHeader header = host.Hear();
        for (; header.opCode != kOpDownloadManifestAck; header = host.Hear()) {
            // The unit is tested for first, by the part of its name that the library's doesn't
            // have. The requests may therefore come in either order.
            if (header.opCode == kOpRequestLinkObjImage && host.tail.find("fills.kq") != std::string::npos)
                host.Tell(kOpDownLoadImage, UnitImage(nameInImage, FileOf("fills.kq")), kUnitChannel);
            else if (header.opCode == kOpRequestLinkObjImage)
                host.Tell(kOpDownLoadJQLib, LibraryImage(), kLibraryChannel);
            else
                EXPECT_EQ(header.error, kNoErr) << GetOpCodeName(header.opCode);
        }
        host.Tell(kOpEndDeployment, "");
        return header.error;
    }
};

}  // namespace

TEST_F(HostLibraries, ComeWithTheirUnits)
{
    // The image may call itself by its bare name or with its library. Either way the unit has to
    // end up under its full name.
    for (const char* const name : {"fills.kq", "Tank.jqlib:fills.kq"}) {
        Play([&] {
            Host host(GetMyComputerJQContext()->GetRTProtocol()->Port());
            EXPECT_EQ(Deploy(host, name), kNoErr) << name;
            // A library is attached by its flat identity, a unit by its name, counted twice.
            host.Tell(kOpAttachJQLib, Counted(FlatIdentity(kLibrary, GetMyComputerJQContext())), kLibraryChannel);
            EXPECT_EQ(host.HearUntil(kOpAttachJQLibAck).error, kNoErr);
            host.Tell(kOpAttach, Counted(Counted(kMember)), kUnitChannel);
            EXPECT_EQ(host.HearUntil(kOpAttachAck).error, kNoErr);
            // The host plays beside the main loop, so the engine's units are looked at there.
            OnMainLoop([] {
                Gexon* const unit = GetMyComputerJQContext()->FirstKQ();
                ASSERT_TRUE(unit);
                EXPECT_EQ(unit->m_identity.GetDelimitedName(), kMember);
                EXPECT_TRUE(!unit->IsBad() && unit->m_library);
            });
            CleanUp(host);
        });
        // Only when the connection is gone is it certain that it holds no library any more; then
        // none may be left.
        RunUntil([] { return !GetMyComputerJQContext()->GetRTProtocol()->ListedConnection(); });
        EXPECT_TRUE(WatchLinkObjs(JQLibrary::kType).empty());
    }
}
