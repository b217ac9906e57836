// Development hosts that deploy a program of three units, and send settings and files.
#pragma once
#include "app/ScriptedEngine.h"
#include "context/ContextIterators.h"
#include "core/memory/AutoDeletor.h"
#include "files/paths/PathFlatten.h"
#include "host/TalkingHost.h"
#include "host/connection/RTProtocol.h"
#include "units/testset/TestSet.h"
#include <fstream>
#include <map>
#include <set>

class DeployingHosts : public RestartedEngine {
protected:
    // A program calls two units, one of which a person changes now and then: it doubles or quadruples.
    static inline const std::string kProgram = "watched.kq", kChanging = "doubles.kq", kOther = "triples.kq";
    static inline const std::vector<std::string> kWhole = {kProgram, kChanging, kOther};
    static constexpr const char* const kFiles[] = {"/c/data/a.txt", "/c/data/b.txt", "/c/new/deep/c.txt"};
    static constexpr const char* const kSettings[] = {"Site.Name", "Site.Limit", "Pump"};
    enum Terminal : int32_t { kNumber, kResult };

    // -- The host, on his thread

    struct Host : TalkingHost {
        using TalkingHost::TalkingHost;
        std::map<std::string, uint32_t> channels;  // the engine's
    };
    static std::string Flat(std::initializer_list<uint32_t> words) { return Bytes(words.begin(), words.size() * sizeof(uint32_t)); }
    static std::string FileOf(const std::string& name)
    {
        std::ifstream file(std::string(UNIT_FILES) + "/" + name, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    static uint32_t HostChannel(const std::string& unit) { return uint32_t(unit[0]); }
    std::string ImageOf(const std::string& unit) const
    {
        return UnitImage(unit, FileOf(unit == kChanging && m_wanted == 4 ? "quadruples.kq" : unit));
    }
    // False: he vanishes as soon as he is asked for the unit of that number.
    bool Download(Host& host, const std::vector<std::string>& units, int32_t vanishes = -1)
    {
        host.Tell(kOpBeginDeployment, "");
        host.Tell(kOpDownloadManifest, DownloadManifest(units, GetMyComputerJQContext()));
        const uint32_t manifest = host.Sequence();
        for (int32_t asked = 0;;) {
            const RTCommandHeader header = host.Hear();
            if (header.opCode == kOpDownloadManifestAck && header.answers == manifest) {
                host.Tell(kOpEndDeployment, "");
                m_error = header.error;
                return true;
            }
            if (header.opCode == kOpDownLoadAck) {
                for (const std::string& unit : units)
                    if (HostChannel(unit) == header.hostChannel)
                        host.channels[unit] = header.targetChannel;
            }
            if (header.opCode != kOpRequestLinkObjImage)
                continue;
            if (asked++ == vanishes)
                return false;
            const std::string wanted = host.tail;
            BeforeHeSends(host, asked);
            for (const std::string& unit : units)
                if (wanted.find(unit) != std::string::npos)
                    host.Tell(kOpDownLoadImage, ImageOf(unit), HostChannel(unit));
        }
    }
    void Attach(Host& host, const std::string& unit)
    {
        host.Tell(kOpAttach, Counted(Counted(unit)), HostChannel(unit));
        const RTCommandHeader answer = host.HearUntil(kOpAttachAck);
        EXPECT_EQ(answer.error == kNoErr, m_units.contains(unit)) << unit;
        if (!answer.error)
            host.channels[unit] = answer.targetChannel;
    }
    static std::string SettingMessage(const std::string& name, const std::string& value)
    {
        return Flat({1, 2, 1}) + Counted(Counted(name) + Counted(value));  // one section, of pairs, with one of them
    }
    static void TellSetting(Host& host, const std::string& name, const std::string& value)
    {
        host.Tell(kOpSendCfgInfo, SettingMessage(name, value));
        host.Tell(kOpPing, "");
        (void)host.HearUntil(kOpPingAck);
    }
    static std::string FileMessage(const std::string& name, const std::string& content)
    {
        const PathRef path(name, PathRef::kStringUnix);
        std::string flat(FFlattenPath(&path, nullptr), '\0');
        (void)FFlattenPath(&path, flat.data());
        return flat + content;
    }
    // False: it is as it was.
    static bool SendFile(Host& host, const std::string& name, const std::string& content)
    {
        host.Tell(kOpTransferFile, FileMessage(name, content));
        return host.HearUntil(kOpTransferFileAck).error == kNoErr;
    }
    void CleanUp(Host& host)
    {
        host.Tell(kOpCleanUpTestSet, "");
        (void)host.HearUntil(kOpCleanedUpTestSet);
        host.channels.clear();
        m_units.clear();
    }
    void RunProgram(int32_t number)
    {
        OnMainLoop([=] {
            Gexon* const program = FindKQByName(kProgram);
            Set(program, kNumber, number);
            EXPECT_EQ(ContextRunKQ(program, 0, 0, 0), kNoErr);
        });
        Until([] { return !IsActive(FindKQByName(kProgram)); });
        OnMainLoop([=, this] { EXPECT_EQ(Get(FindKQByName(kProgram), kResult), 3 * m_factor * number); });
    }

    // As he is asked for a unit; the first one is 1.
    virtual void BeforeHeSends(Host& host, int32_t asked) {}

    std::set<std::string> m_units;
    int32_t m_factor = 2, m_wanted = 2;  // of the unit that changes: as it is there, and as the host has it
    MgErr m_error = kNoErr;  // of the last deployment
};
