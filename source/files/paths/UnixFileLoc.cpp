#include "files/paths/UnixFileLoc.h"
#include "files/paths/PathErrors.h"
#include <string>

namespace {

class UnixFileLoc : public FileLoc {
public:
    explicit UnixFileLoc(std::string text) : m_text(std::move(text)) {}
    FileLoc* Clone() const override { return new UnixFileLoc(m_text); }
    const char* FullPathAsCStr() const override { return m_text.c_str(); }

private:
    std::string m_text;
};

}  // namespace

FileLoc* NewUnixFileLoc(FileLocKind kind, const char* nameOrPath, bool addTextExtension)
{
    constexpr size_t kMaxText = 1279;
    if (!nameOrPath)
        ThrowPathError(kArgErr, "inFilename is NULL");
    bool temporary = kind == kFileLocTemp || kind == 2 || kind == kFileLocTrace;
    std::string text = (temporary ? "/tmp/" : "") + std::string(nameOrPath) + (addTextExtension ? ".txt" : "");
    if (text.size() > kMaxText)
        ThrowPathError(kNotFoundErr, "Path too long");
    return new UnixFileLoc(std::move(text));
}
