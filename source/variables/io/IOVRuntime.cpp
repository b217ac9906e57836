#include "variables/io/IOVRuntime.h"
#include "core/DebugStream.h"
#include "core/times/Clock.h"
#include "types/core/descriptors/TDTypeFactory.h"
#include "types/core/variants/DataPtr.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/numbers/TDFixedPoint.h"
#include "variables/io/IORunTimeLibrary.h"

namespace fq::variable {

using hyx::WString;

template <class Call> static int32_t WithModule(Call call) { return CallIOModule(GetIORunTimeLibrary(), call); }

// -- Opening

IOVRuntimeImplementation::~IOVRuntimeImplementation()
{
    if (m_reference)
        DBG_REPORT(kDWarn, "Somebody forgot to call close() before this IOVRuntimeImplementation was destructed.");
    closeReference();
}

int32_t IOVRuntimeImplementation::setURL(const std::string& kavloAddress, Bool32* errorStatusInOut)
{
    m_address = kavloAddress;
    if (m_deferredCode)
        *errorStatusInOut = 1;
    return m_deferredCode;
}

int32_t IOVRuntimeImplementation::open(const TDR& type)
{
    closeReference();
    return WithModule([&](const IORunTimeEntries& module) {
        const TDRArray array(type);
        const TDR value = array ? array.GetEltTD() : type;
        const TDRFixedPoint fixed(value);
        const int32_t code = fixed ? module.getFxpVariableReference(m_address.c_str(), bool(array), fixed.IsSigned(), uint16_t(fixed.WordLength()),
                                                                    fixed.IntegerWordLength(), &m_reference)
                                   : module.getVariableReference(m_address.c_str(), bool(array), uint16_t(value.GetTypeCode()), &m_reference);
        return code ? code : module.getSessionSizeInElements(m_reference, &m_readSize, &m_writeSize);
    });
}

int32_t IOVRuntimeImplementation::openChecked(const TDR& type, Bool32* errorStatusInOut)
{
    const int32_t code = m_deferredCode ? m_deferredCode : open(type);
    if (code)
        *errorStatusInOut = 1;
    return code;
}

void IOVRuntimeImplementation::closeReference()
{
    if (const uint32_t reference = std::exchange(m_reference, 0))
        (void)WithModule([&](const IORunTimeEntries& module) { return module.closeVariableReference(reference); });
}

// Closes the channel. If the module is missing, the object stays unusable.
void IOVRuntimeImplementation::close()
{
    closeReference();
    if (m_deferredCode != kNoIOLibraryErr)
        m_deferredCode = kNoErr;
    m_address.clear();
}

// -- Values

template <class Call> int32_t IOVRuntimeImplementation::Access(Bool32* errorStatus, Call call)
{
    *errorStatus = 1;  // remains 1 if the module throws
    if (m_deferredCode)
        return m_deferredCode;
    return WithModule([&](const IORunTimeEntries& module) {
        uint8_t isError = 0;
        const int32_t code = call(module, &isError);
        *errorStatus = isError;
        return code;
    });
}

int32_t IOVRuntimeImplementation::readVariable(void* data, OrNull<ATime128*> time, Mode mode, Bool32* errorStatus)
{
    ATime128 unused;
    return Access(errorStatus, [&](const IORunTimeEntries& module, uint8_t* isError) {
        return module.readVariable(m_reference, data, time ? time : &unused, mode, isError);
    });
}

int32_t IOVRuntimeImplementation::writeVariable(const void* data, Mode mode, Bool32* errorStatus)
{
    return Access(errorStatus, [&](const IORunTimeEntries& module, uint8_t* isError) { return module.writeVariable(m_reference, data, mode, isError); });
}

static bool IsPlainArray(const TDR& type) { return TDRArray(type).GetNumDims() == 1; }

int32_t IOVRuntimeImplementation::readContainer(const TDR& plainArrayType, void* valueArray, OrNull<ATime128*> time, Mode mode, Bool32* errorStatus)
{
    return Access(errorStatus, [&](const IORunTimeEntries& module, uint8_t* isError) -> int32_t {
        *isError = 1;
        if (!IsPlainArray(plainArrayType))
            return kVariableTypeErr;
        DataPtr array(static_cast<UHandle*>(valueArray), plainArrayType);
        if (const MgErr err = array.SetNumElts(int32_t(m_readSize)))
            return err;
        if (time)
            *time = {};
        *isError = 0;
        return module.readContainer(m_reference, array.Begin().GetData(), mode, isError);
    });
}

int32_t IOVRuntimeImplementation::writeContainer(const TDR& plainArrayType, const void* valueArray, Mode mode, Bool32* errorStatus)
{
    return Access(errorStatus, [&](const IORunTimeEntries& module, uint8_t* isError) -> int32_t {
        *isError = 1;
        if (!IsPlainArray(plainArrayType))
            return kVariableTypeErr;
        const UHandle array = *static_cast<const UHandle*>(valueArray);
        const uint32_t count = array ? **reinterpret_cast<uint32_t**>(array) : 0;
        if (count != m_writeSize)
            return kContainerSizeErr;
        *isError = 0;
        return module.writeContainer(m_reference, TDRArray(plainArrayType).GetFirstEltPtr(array), mode, isError);
    });
}

// -- By address

int32_t IOVRuntimeImplementation::ensureLoaded() { return GetIORunTimeLibrary() ? int32_t(kNoErr) : kNoIOLibraryErr; }

int32_t IOVRuntimeImplementation::checkReadWriteAccess(const WString& kavloAddress, uint8_t* readable, uint8_t* writable)
{
    return WithModule([&](const IORunTimeEntries& module) { return module.checkReadWriteAccess(&kavloAddress, readable, writable); });
}

static TDR FixedPointOf(bool isSigned, uint16_t wordLength, int16_t integerWordLength)
{
    TDWFixedPoint fixed;
    fixed.SetEncoding(isSigned, wordLength, integerWordLength, kFXPInvalidPartLength);
    return TDRFixedPoint(fixed);
}

int32_t IOVRuntimeImplementation::getVarDatatype(const WString& kavloAddress, TDR* type)
{
    uint16_t typeCode = 0, wordLength = 0;
    uint8_t isSigned = 0;
    int16_t integerWordLength = 0;
    const int32_t code = WithModule(
        [&](const IORunTimeEntries& module) { return module.getVarDatatype(&kavloAddress, &typeCode, &isSigned, &wordLength, &integerWordLength); });
    if (code)
        return code;
    *type = typeCode == kTCFixedPoint ? FixedPointOf(isSigned, wordLength, integerWordLength) : TDR(MakeDefault(TDTypeCode(typeCode)));
    return *type ? int32_t(kNoErr) : kNoValueYetErr;
}

static std::string Narrow(const WString& text) { return std::string(hyx::String(text).view()); }
static WString Wide(const std::string& text) { return WString(text.data(), text.size()); }

int32_t IOVRuntimeImplementation::resolveURLAndGetLeafClassName(const std::string& kavloAddress, const std::string& classNameOrAny, std::string* urlText,
                                                               std::string* leafClassName)
{
    const WString given = Wide(kavloAddress), asked = Wide(classNameOrAny);
    WString resolved, leaf;
    const int32_t code =
        WithModule([&](const IORunTimeEntries& module) { return module.resolveURLAndGetLeafClassName(&given, &asked, &resolved, &leaf); });
    *urlText = Narrow(resolved);
    *leafClassName = Narrow(leaf);
    return code;
}

int32_t IOVRuntimeImplementation::getChildren(const WString& kavloAddress, std::vector<Child>* children)
{
    hyx::Vector<WString> addresses, classNames;
    const int32_t code = WithModule([&](const IORunTimeEntries& module) { return module.getChildren(&kavloAddress, &addresses, &classNames); });
    for (size_t i = 0; i < std::min(addresses.size(), classNames.size()); i++)
        children->push_back({Narrow(addresses.at(i)), Narrow(classNames.at(i))});
    return code;
}

}  // namespace fq::variable
