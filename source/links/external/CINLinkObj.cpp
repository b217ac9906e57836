#include "links/external/CINLinkObj.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "exec/systems/ESystem.h"
#include "external/OutsideCode.h"
#include "components/IJQMain.h"
#include "linker/graph/LoadState.h"
#include "loading/ResFileLocator.h"
#include "text/strings/StringUtils.h"
#include "units/LoadInstrumentSource.h"

// -- Calls into the code, which is guarded

constexpr int32_t kFirstTableVersion = 4;  // older code has one routine that gets messages for everything
enum Entry { kInit = 4, kUnload = 6, kInfo = 7 };
enum Message : int32_t { kInitMessage = 16, kUnloadMessage = 24 };

template <class Routine> static Routine* EntryOf(const EXT_CODE_HEADER* code, Entry entry)
{
    return reinterpret_cast<Routine*>(static_cast<void**>(code->entry)[entry]);
}

static void SendMessage(EXT_CODE_HEADER* code, Message message)
{
    code->node.argument = nullptr;
    code->node.message = message;
    reinterpret_cast<void (*)(void*)>(code->entry)(nullptr);
}

int32_t CINGetInfo(const EXT_CODE_HEADER* code, MgErr* err)
{
    int32_t value = 0;
    *err = code && code->version >= kFirstTableVersion ? EntryOf<MgErr(int32_t, int32_t*)>(code, kInfo)(0, &value) : kArgErr;
    return *err ? 0 : value;
}

void CINLinkObj::InitCIN()
{
    constexpr int32_t kClearInformation = 2;
    if (!m_code || CheckLinkErrs())
        return;
    MgErr ignored;
    m_code->initialised = CINGetInfo(m_code, &ignored) == 0;
    if (m_code->version < kFirstTableVersion) {
        m_code->node.engine = Component<IJQMain>::Get().GetJQInternalStructRect();
        SendMessage(m_code, kInitMessage);  // the code is loaded, whatever it answers
        return;
    }
    GetSetJQInfo(kClearInformation, nullptr);
    EntryOf<void(int32_t)>(m_code, kInit)(0);
}

static void Release(EXT_CODE_HEADER* code)
{
    UnguardNode(code);
    ReleaseExternalCode(code);
}

CINLinkObj::~CINLinkObj()
{
    constexpr int32_t kClearInformation = 2;
    if (!m_code)
        return;
    if (!CheckLinkErrs()) {
        if (m_code->version >= kFirstTableVersion) {
            GetSetJQInfo(kClearInformation, nullptr);
            EntryOf<void()>(m_code, kUnload)();
        } else if (m_code->version > 0) {
            SendMessage(m_code, kUnloadMessage);
        }
        m_code->initialised = 0;
    }
    Release(m_code);
}

// -- Loading

CINLinkObj* CreateCINLinkObjFromCode(MgErr* err, const LinkIdentity& identity, OrNull<LoadState*> load, const void* code, int32_t size)
{
    EXT_CODE_HEADER* header = nullptr;
    uint8_t name[256];
    *err = PrepExternalCode(code, size, &header, StdStringToPStr(identity.SimpleName(), name), GetAppRTTable(), 1);
    if (*err)
        return nullptr;
    header->reserved5 = 0;
    if (header->kind != MakeQuadChar("CIN ")) {
        ReleaseExternalCode(header);
        *err = kResourceNotFoundErr;
        return nullptr;
    }
    *err = GuardNode(header);
    if (*err) {
        ReleaseExternalCode(header);
        return nullptr;
    }
    CINLinkObj* object = nullptr;
    *err = CodeOf([&] {
        object = new CINLinkObj(identity, header);
        object->InitCIN();
        return LinkObj::CompleteCreation(object, load);
    });
    if (!object)
        Release(header);
    return object;
}

CINLinkObj* LoadCINFromResFile(MgErr* err, const LinkIdentity& identity, OrNull<LoadState*> load, int32_t resFile)
{
    constexpr QuadChar kOldForm = MakeQuadChar("LIsb"), kPlatform = MakeQuadChar("PLAT");
    uint8_t name[256];
    StdStringToPStr(identity.SimpleName(), name);  // the file's name doesn't include libraries
    UHandle data = nullptr;
    *err = RGetNamed(resFile, kOldForm, name, &data) ? kNoErr : kOldCodeErr;
    for (const QuadChar type : {kPlatform, CINLinkObj::kType})
        if (!*err)
            *err = RGetNamed(resFile, type, name, &data);
    if (!*err)
        return CreateCINLinkObjFromCode(err, identity, load, *data, DSGetHandleSize(data));
    DBG_REPORT(kDPrintf, "missing resource for " << DbgFmtPStr(name));
    return nullptr;
}

// Loads a file that holds only the node's code.
static CINLinkObj* LoadCINFromItsOwnFile(MgErr* err, const LinkIdentity& identity, LoadState* load)
{
    std::string fileName = identity.FileName();
    PathRef::AppendExtensionOfType(fileName, CINLinkObj::kType);
    ResFileLocator locator(LinkIdentity::LinkIdentityOrEmptyPath(QualifiedName(fileName), identity.GetContext(), identity.GetRawPath()), CINLinkObj::kType, load);
    *err = locator.LocateFile();
    if (*err)
        return nullptr;
    const int32_t file = locator.GetFile();
    CINLinkObj* const node = LoadCINFromResFile(err, identity, load, file);
    RCloseFile(file);
    return node;
}

CINLinkObj* LoadCINLinkObjForRef(MgErr* err, const LinkIdentity& identity, LoadState* load)
{
    LoadInstrumentSource* const unit = load->currentSource;
    return unit && unit->HasValidResourceFile() ? LoadCINFromResFile(err, identity, load, unit->GetRFForHeap())
                                                : LoadCINFromItsOwnFile(err, identity, load);
}
