#include "files/paths/PathTextFormat.h"
#include "files/paths/PathErrors.h"
#include "files/paths/PathItem.h"
#include <algorithm>
#include <utility>

void PathTextFormat::Finalize(std::string* textInOut, int32_t depth)
{
    if (m_absolute && depth == 1)
        AppendSeparator(textInOut);
}

void PathTextFormatUNIX::SetToAbsolutePath(std::string* out, int32_t depth)
{
    PathTextFormat::SetToAbsolutePath(out, depth);
    *out = "/";
}

void PathTextFormatUNIX::SetToRelativePath(std::string* out, int32_t depth) { *out = depth == 0 ? "." : ""; }

void PathTextFormatWin::SetToAbsolutePath(std::string* out, int32_t depth)
{
    PathTextFormat::SetToAbsolutePath(out, depth);
    out->clear();
}

void PathTextFormatWin::SetToRelativePath(std::string* out, int32_t depth) { *out = depth == 0 ? "." : ""; }

void PathTextFormatWin::AppendElement(std::string* textInOut, const std::string& name, int32_t index)
{
    *textInOut += name;
    if (m_absolute && index == 0)
        *textInOut += ':';
}

void PathTextFormatPlatformIndependent::SetToAbsolutePath(std::string* out, int32_t depth)
{
    PathTextFormatUNIX::SetToAbsolutePath(out, depth);
    if (depth == 0)
        out->clear();
}

void PathTextFormatPlatformIndependent::AppendElement(std::string* textInOut, const std::string& name, int32_t index)
{
    const size_t start = textInOut->size();
    *textInOut += name;
    if (m_unc && index == 0)
        std::replace(textInOut->begin() + ptrdiff_t(start), textInOut->end(), '\\', '/');
}

static void WriteElements(const PathItemChain& elements, PathTextFormat* writer, std::string* out,
                          OrNull<const std::vector<bool>*> abbreviated)
{
    const int32_t depth = elements.Count();
    size_t length = out->size() + size_t(depth);
    for (const PathItemElement* element : elements)
        length += element->Name().size();
    out->reserve(length);
    if (abbreviated && abbreviated->size() != size_t(depth))
        abbreviated = nullptr;
    const auto isLeftOut = [&](int32_t i) {
        return abbreviated && i >= 0 && i < depth && (*abbreviated)[size_t(i)];
    };
    for (int32_t i = 0; i < depth; ++i) {
        if (isLeftOut(i)) {
            if (!isLeftOut(i - 1))
                writer->AppendAbbreviationMark(out);
            if (isLeftOut(i + 1))
                continue;
        } else if (elements[i]->Name().empty()) {
            writer->AppendUpDir(out, i, depth);
        } else {
            writer->AppendElement(out, elements[i]->Name(), i);
        }
        if (i < depth - 1)
            writer->AppendSeparator(out);
    }
    if (depth > 0)
        writer->Finalize(out, depth);
}

MgErr ToStringNoThrowCore(OrNull<PathItemElement*> item, PathTextFormat* writer, std::string* out,
                          OrNull<const std::vector<bool>*> abbreviated)
{
    const int32_t depth = PathItemDepth(item);
    switch (PathKindOfItem(item)) {
    case PathRef::kAbsolute: writer->SetToAbsolutePath(out, depth); break;
    case PathRef::kRelative: writer->SetToRelativePath(out, depth); break;
    case PathRef::kUNC: writer->SetToUNCPath(out, std::string(), depth); break;
    default: *out = PathRef::GetNotAPathText(); return item ? kArgErr : kNoErr;
    }
    return CodeOf([&] {
        WriteElements(PathItemChain(item), writer, out, abbreviated);
        return kNoErr;
    });
}

template <class Writer> static MgErr WriteAs(PathItemElement* item, std::string* out)
{
    Writer writer;
    return ToStringNoThrowCore(item, &writer, out);
}

PathTextForm PathTextFormOf(PathRef::StringType format)
{
    static constexpr std::pair<std::string_view, PathTextForm> kForms[] = {
        {PathRef::kStringDisplay, kUnixForm},
        {PathRef::kStringCommandLine, kUnixForm},
        {PathRef::kStringUnix, kUnixForm},
        {PathRef::kStringDOS, kDosForm},
        {PathRef::kStringPlatformIndependent, kPlatformIndependentForm},
        {PathRef::kStringPlatformAgnostic, kPlatformAgnosticForm},
    };
    const std::string_view wanted = format;
    for (const auto& [name, form] : kForms) {
        if (name == wanted)
            return form;
    }
    return kUnknownForm;
}

MgErr PathRef::ToStringCore(std::string* out, StringType format) const
{
    if (!out || !format)
        return kArgErr;
    if (IsOfType(kUNC)) {
        *out = GetNotAPathText();
        return kNoErr;
    }
    switch (PathTextFormOf(format)) {
    case kUnixForm: return WriteAs<PathTextFormatUNIX>(m_pathElement, out);
    case kDosForm: return WriteAs<PathTextFormatWin>(m_pathElement, out);
    case kPlatformIndependentForm:
    case kPlatformAgnosticForm: return WriteAs<PathTextFormatPlatformIndependent>(m_pathElement, out);
    default: return kNotSupportedErr;
    }
}

const std::string& PathRef::ToString(StringType format) const
{
    if (!m_text)
        m_text = std::make_unique<std::string>();
    if (const MgErr err = ToStringCore(m_text.get(), format)) {
        m_text->clear();
        ThrowPathError(err, "PathRef ToString");
    }
    return *m_text;
}
