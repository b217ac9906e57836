#include "loading/ResFileLocator.h"
#include "context/IPaths.h"
#include "core/memory/AutoDeletor.h"
#include "files/resources/ResourceManager.h"
#include "linker/LinkerImports.h"
#include "loading/LoadSources.h"
#include "loading/containers/ArchiveData.h"

// -- Any resource file

static MgErr OpenResFile(const LinkIdentity& identity, int32_t* file)
{
    QuadChar container = 0;
    if (Component<IPaths>::Get().FExistsUseContainer(identity.GetPath(), &container, identity.GetContext()) != kFileThere)
        return kNotFoundErr;
    if (!container)
        return ROpenFile(identity.GetPath(), kFMReadOnly, file, nullptr, nullptr);
    AutoDSHandle<UHandle> contents;
    if (const MgErr err = Component<IContainedFiles>::Get().Read(container, identity, contents.Slot()))
        return err;
    return OpenInMemory(&contents, file);
}

ResFileLocator::~ResFileLocator()
{
    if (m_file)
        RCloseFile(m_file);
}

MgErr ResFileLocator::CheckFile(bool isExpectedPlace)
{
    if (const MgErr err = OpenResFile(m_identity, &m_file)) {
        m_file = 0;
        return isExpectedPlace || err == kMemErr ? err : kNotFoundErr;
    }
    LinkIdentity named = m_identity;
    (void)QualifyKQIdentityFromResFile(m_file, &named);
    const MgErr err = TakeNameInFile(named, isExpectedPlace);
    if (err)
        RCloseFile(GetFile());
    return err;
}

MgErr LookForResFile(LinkIdentity* identity, QuadChar fileType, LoadStateFlags flags)
{
    return CodeOf([&] {
        flags.Set(LoadStateFlags::kTopLevelNoQual);
        LoadState load(*identity, flags);
        ResFileLocator locator(*identity, fileType, &load);
        const MgErr err = locator.LookForFile();
        if (!err)
            *identity = locator.GetIdentity();
        return err;
    });
}

// -- Program units

KQSourceLocator::~KQSourceLocator() { CloseSource(); }
LoadInstrumentSource* KQSourceLocator::GetKQSource() { return std::exchange(m_source, nullptr); }

void KQSourceLocator::CloseSource()
{
    if (m_source)
        (void)GetKQSource()->Close(nullptr);  // it was only read
}

// An identity remembers where its file lay, and that may have been packed since.
static MgErr OpenUnit(const LinkIdentity& identity, LoadInstrumentSource** source)
{
    MgErr err = OpenKQFileSource(source, identity, 0, true);
    const int32_t remembered = identity.GetFileState();
    if (!err || remembered != kFilePlain)
        return err;
    identity.ResetFileState();
    return identity.GetFileState() == remembered ? err : OpenKQFileSource(source, identity, 0, true);
}

MgErr KQSourceLocator::CheckFile(bool isExpectedPlace)
{
    CloseSource();
    if (Component<IPaths>::Get().FExistsUseContainer(m_identity.GetPath(), nullptr, m_identity.GetContext()) != kFileThere)
        return kNotFoundErr;
    if (const MgErr err = OpenUnit(m_identity, &m_source))
        return isExpectedPlace || err == kMemErr ? err : kNotFoundErr;
    LinkIdentity named = m_identity;
    (void)m_source->GetKQQualifiedName(&named);
    const MgErr err = TakeNameInFile(named, isExpectedPlace);
    if (err)
        CloseSource();
    return err;
}
