#include "loading/ResFileLocator.h"
#include "core/JQExcept.h"
#include "files/resources/ResourceManager.h"
#include "loading/LoadSources.h"
#include "loading/containers/Containers.h"

// Turns errors at unexpected places into kNotFoundErr, except kMemErr: there a file counts only if it can be read.
static MgErr ErrorAt(bool isExpectedPlace, MgErr err) { return !err || isExpectedPlace || err == kMemErr ? err : kNotFoundErr; }

// -- Any resource file

ResFileLocator::~ResFileLocator()
{
    if (m_file)
        RCloseFile(m_file);
}

MgErr ResFileLocator::CheckFile(bool isExpectedPlace)
{
    const FilePlace place = isExpectedPlace ? FindPlaceToOpen(m_identity) : FindPlace(m_identity);
    if (const MgErr err = place.exists == kFileThere ? place.Open(&m_file) : kNotFoundErr) {
        m_file = 0;
        return ErrorAt(isExpectedPlace, err);
    }
    LinkIdentity named = m_identity;
    MgErr err = ErrorAt(isExpectedPlace, CodeOf([&] { (void)QualifyKQIdentityFromResFile(m_file, &named); }));
    if (!err)
        err = TakeNameInFile(named, isExpectedPlace);
    if (err)
        RCloseFile(GetFile());
    return err;
}

MgErr LookForResFile(LinkIdentity* identityInOut, QuadChar fileTypeOrAny, LoadStateFlags flags)
{
    return CodeOf([&] {
        flags.Set(LoadStateFlags::kTopLevelNoQual);
        LoadState load(*identityInOut, flags);
        ResFileLocator locator(*identityInOut, fileTypeOrAny, &load);
        const MgErr err = locator.LookForFile();
        if (!err)
            *identityInOut = locator.GetIdentity();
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

MgErr KQSourceLocator::CheckFile(bool isExpectedPlace)
{
    CloseSource();
    const FilePlace place = isExpectedPlace ? FindPlaceToOpen(m_identity) : FindPlace(m_identity);
    if (place.exists != kFileThere)
        return kNotFoundErr;
    if (const MgErr err = OpenKQFileSource(&m_source, m_identity, place, true))
        return ErrorAt(isExpectedPlace, err);
    LinkIdentity named = m_identity;
    MgErr err = ErrorAt(isExpectedPlace, CodeOf([&] { (void)m_source->GetKQQualifiedName(&named); }));
    if (!err)
        err = TakeNameInFile(named, isExpectedPlace);
    if (err)
        CloseSource();
    return err;
}
