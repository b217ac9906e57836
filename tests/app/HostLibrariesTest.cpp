// Development hosts deploy libraries, and units that belong to them.
#include "app/DeployingHosts.h"
#include "libraries/JQLibrary.h"
#include "linker/graph/LinkTable.h"

namespace {

class HostLibraries : public DeployingHosts {
protected:
    static inline const std::string kLibrary = "Tank.jqlib", kMember = "Tank.jqlib:fills.kq";
    enum HostChannel : uint32_t { kUnitChannel = 7, kLibraryChannel };

    static std::string LibraryImage()
    {
        const std::string file = "<?xml version='1.0' encoding='UTF-8'?><Library JQVersion='10008000'><Item Name='fills.kq' Type='KQ' URL='../fills.kq'></Item></Library>";
        return Counted(FlatIdentity(kLibrary, GetMyComputerJQContext()) + Counted(file));
    }
    static MgErr Deploy(Host& host, const std::string& nameInImage)
    {
        host.Tell(kOpBeginDeployment, "");
        host.Tell(kOpDownloadManifest, DownloadManifest({kMember, kLibrary}, GetMyComputerJQContext()));
        RTCommandHeader header = host.Hear();
        for (; header.opCode != kOpDownloadManifestAck; header = host.Hear()) {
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
    for (const char* const name : {"fills.kq", "Tank.jqlib:fills.kq"}) {
        Play([&] {
            Host host(GetMyComputerJQContext()->GetRTProtocol()->Port());
            EXPECT_EQ(Deploy(host, name), kNoErr) << name;
            host.Tell(kOpAttachJQLib, Counted(FlatIdentity(kLibrary, GetMyComputerJQContext())), kLibraryChannel);
            EXPECT_EQ(host.HearUntil(kOpAttachJQLibAck).error, kNoErr);
            host.Tell(kOpAttach, Counted(Counted(kMember)), kUnitChannel);
            EXPECT_EQ(host.HearUntil(kOpAttachAck).error, kNoErr);
            OnMainLoop([] {
                Gexon* const unit = GetMyComputerJQContext()->FirstKQ();
                ASSERT_TRUE(unit);
                EXPECT_EQ(unit->m_identity.GetDelimitedName(), kMember);
                EXPECT_TRUE(!unit->IsBad() && unit->m_library);
            });
            CleanUp(host);
        });
        RunUntil([] { return !GetMyComputerJQContext()->GetRTProtocol()->ListedConnection(); });
        EXPECT_TRUE(WatchLinkObjs(JQLibrary::kType).empty());
    }
}
