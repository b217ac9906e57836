// Development hosts that deploy programs, of units alone or with libraries, and send settings and files.
#pragma once
#include "engine/support/DebuggingHost.h"
#include "engine/support/ScriptedEngine.h"
#include "context/ContextIterators.h"
#include "core/memory/AllocTracker.h"
#include "core/memory/AutoDeletor.h"
#include "files/paths/PathFlatten.h"
#include "host/connection/RTProtocol.h"
#include "linker/graph/KindNames.h"
#include "server/refs/KQRef.h"
#include "support/PackedFile.h"
#include "units/testset/TestSet.h"
#include <fstream>
#include <map>
#include <set>

class DeployingHosts : public RestartedEngine {
protected:
    using RestartedEngine::RestartedEngine;

    // A program calls two units, one of which a person changes now and then: it doubles or quadruples.
    static inline const std::string kProgram = "watched.kq", kChanging = "doubles.kq", kOther = "triples.kq";
    static inline const std::vector<std::string> kWhole = {kProgram, kChanging, kOther};
    static constexpr const char* const kFiles[] = {"/c/data/a.txt", "/c/data/b.txt", "/c/new/deep/c.txt"};
    static constexpr const char* const kSettings[] = {"Site.Name", "Site.Limit", "Pump"};
    // Another program calls the member of a packed library.
    static inline const std::vector<std::string> kWithLibrary = {"drives.kq", "Motors.jqlibp:torque.kq", "Motors.jqlibp"};
    enum Terminal : int32_t { kNumber, kResult };

    // -- The host, on its own thread

    struct Host : DebuggingHost<TalkingHost> {
        using DebuggingHost<TalkingHost>::DebuggingHost;
        std::map<std::string, uint32_t> channels;  // the engine's channels, by the names of units and libraries
    };
    static std::string Flat(std::initializer_list<uint32_t> words) { return Bytes(words.begin(), words.size() * sizeof(uint32_t)); }
    static std::string FileOf(const std::string& name)
    {
        std::ifstream file(std::string(UNIT_FILES) + "/" + name, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    // Units and libraries are given by their whole names.
    static uint32_t HostChannel(const std::string& name) { return uint32_t(name.size()) << 8 | uint8_t(name[0]); }
    static QuadChar KindOf(const std::string& name)
    {
        static const std::map<std::string, QuadChar> kLibraries = {
            {".jqlib", kLibraryLinkObjType}, {".jqlibp", kPackedLibraryLinkObjType}, {".jqclass", kClassLinkObjType}};
        const auto library = kLibraries.find(name.substr(name.rfind('.')));
        return library == kLibraries.end() ? kAnyKQLinkObjType : library->second;
    }
    template <class Write> static std::string FlatBytesOf(Write write)
    {
        HandleOutputBuf buffer(100);
        JQDataWriter writer(&buffer, gJQAPIVersion, GetNonSwappingEndianizer());
        write(writer);
        const AutoDSHandle<UHandle> bytes(buffer.GetHandle(true));
        return Bytes(*bytes, DSGetHandleSize(bytes));
    }
    static void WriteIdentity(JQDataWriter& writer, const std::string& name, ConstPath path = nullptr)
    {
        QualifiedName parts;
        EXPECT_EQ(parts.FromString(name), kNoErr);
        EXPECT_EQ(LinkIdentity(parts, GetMyComputerJQContext(), path).Flatten(&writer, nullptr), kNoErr);
    }
    // The folder in which the host keeps its files; empty if it doesn't tell the engine.
    virtual std::string HostsFolder() const { return ""; }
    PathRef HostsPathOf(const std::string& file) const { return PathRef(HostsFolder() + "/" + file, PathRef::kStringUnix); }
    static std::string FlatIdentity(const std::string& name)
    {
        return FlatBytesOf([&](JQDataWriter& writer) { WriteIdentity(writer, name); });
    }
    static std::string ManifestOf(const std::vector<std::string>& names, const std::map<std::string, std::string>& signatures = {})
    {
        return Counted(FlatBytesOf([&](JQDataWriter& writer) {
            writer.WriteU32(uint32_t(names.size()));
            for (const std::string& name : names) {
                WriteIdentity(writer, name);
                writer.Write4Char(KindOf(name));
                const auto signature = signatures.find(name);
                writer.WriteBytes(signature == signatures.end() ? reinterpret_cast<const char*>(&gNullJQGuid) : signature->second.data(), sizeof gNullJQGuid);
            }
        }));
    }
    virtual std::string TextOf(const std::string& library) const { return PackedFile::Description(PackedFile::Item("torque.kq", "KQ", "torque.kq")); }
    // Returns another signature for each content of the library, like a digest.
    std::string SignatureOf(const std::string& library) const
    {
        const uint64_t digest = std::hash<std::string>()(TextOf(library));
        return Bytes(&digest, sizeof digest) + std::string(sizeof(JQGuidType) - sizeof digest, 's');
    }
    std::string ContentOf(const std::string& unit) const
    {
        const auto other = m_otherFiles.find(unit);
        return other != m_otherFiles.end() ? other->second : FileOf(unit == kChanging && m_wanted == 4 ? "quadruples.kq" : unit.substr(unit.find(':') + 1));
    }
    static constexpr size_t kSignaturePlace = 88;  // in files of program units
    // The unit is another one from now on for an engine that is told the signatures.
    void CompileAgain(const std::string& unit)
    {
        std::string file = ContentOf(unit);
        file[kSignaturePlace]++;
        m_otherFiles[unit] = file;
    }
    std::map<std::string, std::string> SignaturesOf(const std::vector<std::string>& units) const
    {
        std::map<std::string, std::string> signatures;
        for (const std::string& unit : units) {
            const bool isUnit = KindOf(unit) == kAnyKQLinkObjType;
            signatures[unit] = (isUnit ? ContentOf(unit).substr(kSignaturePlace) : SignatureOf(unit)).substr(0, sizeof(JQGuidType));
        }
        return signatures;
    }
    std::string ImageOf(const std::string& unit) const
    {
        const std::string file = unit.substr(unit.find(':') + 1);
        return UnitImage(m_sendsWholeNames ? unit : file, ContentOf(unit), "",
                         HostsFolder().empty() ? "" : FlatPath(HostsPathOf(file)));
    }
    std::string LibraryImage(const std::string& library) const
    {
        const PathRef path = HostsPathOf(library);
        return Counted(FlatBytesOf([&](JQDataWriter& writer) { WriteIdentity(writer, library, HostsFolder().empty() ? nullptr : &path); }) +
                       Counted(TextOf(library)));
    }
    void Send(Host& host, const std::string& name) const
    {
        if (KindOf(name) == kAnyKQLinkObjType)
            host.Tell(kOpDownLoadImage, ImageOf(name), HostChannel(name));
        else
            host.Tell(kOpDownLoadJQLib, LibraryImage(name), HostChannel(name));
    }
    // Returns false if the host stops in the middle: it doesn't send the unit for which it is asked after `vanishes` others.
    bool Download(Host& host, const std::vector<std::string>& units, int32_t vanishes = -1)
    {
        m_errors.clear();
        host.Tell(kOpBeginDeployment, "");
        host.Tell(kOpDownloadManifest, m_tellsSignatures ? ManifestOf(units, SignaturesOf(units)) : ManifestOf(units));
        const uint32_t manifest = host.Sequence();
        for (int32_t asked = 0;;) {
            const RTCommandHeader header = host.Hear();
            if (header.opCode == kOpDownloadManifestAck && header.answers == manifest) {
                if (m_endsDeployments)
                    host.Tell(kOpEndDeployment, "");
                m_error = header.error;
                return true;
            }
            if (header.opCode == kOpDownLoadAck || header.opCode == kOpDownLoadJQLibAck) {
                for (const std::string& unit : units)
                    if (HostChannel(unit) == header.hostChannel) {
                        host.channels[unit] = header.targetChannel;
                        m_errors[unit] = header.error;
                    }
            }
            if (header.opCode != kOpRequestLinkObjImage)
                continue;
            if (asked++ == vanishes)
                return false;
            const std::string wanted = host.tail;
            BeforeHeSends(host, asked);
            for (const std::string& unit : units)
                if (wanted.find(FlatIdentity(unit)) != std::string::npos)
                    Send(host, unit);
        }
    }
    void Attach(Host& host, const std::string& unit)
    {
        const bool isUnit = KindOf(unit) == kAnyKQLinkObjType;
        host.Tell(isUnit ? kOpAttach : kOpAttachJQLib, Counted(isUnit ? Counted(unit) : FlatIdentity(unit)), HostChannel(unit));
        const RTCommandHeader answer = host.HearUntil(isUnit ? kOpAttachAck : kOpAttachJQLibAck);
        EXPECT_EQ(answer.error == kNoErr, m_units.contains(unit)) << unit;
        if (!answer.error)
            host.channels[unit] = answer.targetChannel;
    }
    static std::string SettingMessage(const std::string& name, const std::string& value)
    {
        return Flat({1, 2, 1}) + Counted(Counted(name) + Counted(value));  // one section of pairs, with one pair in it
    }
    static void TellSetting(Host& host, const std::string& name, const std::string& value)
    {
        host.Tell(kOpSendCfgInfo, SettingMessage(name, value));
        host.Tell(kOpPing, "");
        (void)host.HearUntil(kOpPingAck);
    }
    static std::string FlatPath(const PathRef& path)
    {
        std::string flat(FFlattenPath(&path, nullptr), '\0');
        (void)FFlattenPath(&path, flat.data());
        return flat;
    }
    static std::string FileMessage(const std::string& name, const std::string& content)
    {
        return FlatPath(PathRef(name, PathRef::kStringUnix)) + content;
    }
    // Returns false if the engine has refused the file.
    static bool SendFile(Host& host, const std::string& name, const std::string& content)
    {
        host.Tell(kOpTransferFile, FileMessage(name, content));
        return host.HearUntil(kOpTransferFileAck).error == kNoErr;
    }
    static std::string ErrorsToldBy(Host& host)
    {
        host.Tell(kOpGetEJQErrors, "");
        (void)host.HearUntil(kOpGetEJQErrorsAck);
        return host.tail;
    }
    // Opens the unit as a client does: by its name if it is loaded, otherwise by the path of its file.
    static uint32_t Open(const std::string& unit)
    {
        uint32_t ref = 0;
        const PathRef path("/c/" + unit, PathRef::kStringUnix);
        if (KQRefGetByName(kLocalAppRef, QualifiedName(unit), {.options = kKQRefTrusted}, &ref)) {
            EXPECT_EQ(KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefTrusted}, &ref), kNoErr) << unit;
        }
        return ref;
    }
    void CleanUp(Host& host)
    {
        host.Tell(kOpCleanUpTestSet, "");
        (void)host.HearUntil(kOpCleanedUpTestSet);
        host.channels.clear();
        m_units.clear();
    }
    // Runs the program and expects the number times the factor, plus `more`.
    void RunProgram(const std::string& program, int32_t number, int32_t factor, int32_t more = 0)
    {
        OnMainLoop([&] {
            Gexon* const unit = FindKQByName(program);
            Set(unit, kNumber, number);
            EXPECT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
        });
        Until([&] { return !IsActive(FindKQByName(program)); });
        OnMainLoop([&] { EXPECT_EQ(Get(FindKQByName(program), kResult), factor * number + more); });
    }

    // Does the work while one allocation of the main loop fails. A host that the engine can't answer is disconnected, and may connect again.
    template <class Work> void DoWithoutMemory(int32_t allocation, Work work)
    {
        static thread_local int32_t left = -1;
        const auto refuse = [this](int32_t failing) { OnMainLoop([=] { left = failing; }); };
        gAllocRefuseProc = [](size_t) { return left >= 0 && left-- == 0; };
        refuse(allocation);
        try {
            work();
        } catch (const std::runtime_error&) {
            m_hasVanished = true;
        }
        refuse(-1);
        Until([] { return !MessageConnection::AnyCalls(); });  // the host may have had its answer, and miss another message
        OnMainLoop([this] { m_hasVanished |= !GetMyComputerJQContext()->GetRTProtocol()->ListedConnection(); });
    }

    // Called before the host sends a unit; `asked` counts the units that it was asked for, from 1 on.
    virtual void BeforeHeSends(Host& host, int32_t asked) {}

    std::set<std::string> m_units;
    int32_t m_factor = 2, m_wanted = 2;  // of the unit that changes: in the engine, and at the host
    std::map<std::string, std::string> m_otherFiles;  // sent by mistake in place of units, by the units' names
    MgErr m_error = kNoErr;  // of the last deployment
    std::map<std::string, MgErr> m_errors;  // of each unit that was sent in the last deployment
    bool m_sendsWholeNames = true;  // sends the units' whole names with their images
    bool m_endsDeployments = true;
    bool m_tellsSignatures = false;  // sends the signatures of the host's files with the list
    bool m_hasVanished = false;     // or was disconnected by the engine
};
