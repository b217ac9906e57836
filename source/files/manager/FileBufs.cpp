#include "files/manager/FileBufs.h"
#include "core/DebugStream.h"
#include "files/manager/FilePlaces.h"
#include <algorithm>
#include <cstring>
#include <new>

static constexpr uint32_t kBlock = 4096;
static constexpr uint32_t kUncheckedBytes = 0x100000;  // larger requests get only as much room as the file has data

static MgErr Resize(std::vector<uint8_t>& buffer, uint32_t size)
try {
    buffer.resize(size);
    return kNoErr;
} catch (const std::exception&) {
    return kMemErr;
}

FileInputBuf::FileInputBuf(File file, bool owned) : m_file(file), m_owned(owned)
{
    m_error = Resize(m_buffer, kBlock);
    m_next = m_end = m_start = m_buffer.data();
}

FileInputBuf::~FileInputBuf()
{
    MgErr err = kNoErr;
    if (m_owned)
        err = FMClose(m_file);
    else if (Left())
        err = StepBack(m_file, Left());
    if (!m_error)
        m_error = err;
    if (m_error)
        DBG_REPORT(kDPrintf, "FileInputBuf finished with " << m_error << " error");
}

// Moves the unread bytes to the start of the buffer, and reads until there are n bytes and one more block.
MgErr FileInputBuf::Fill(uint32_t n, bool shortIsFine)
{
    if (n > UINT32_MAX - kBlock)
        return kMemErr;
    if (n > kUncheckedBytes)
        if (const uint32_t left = GetSize() - GetBytesRead(); n > left) {
            if (!shortIsFine)
                return kEndOfFileErr;
            n = left;
        }
    const uint32_t unread = Left();
    m_taken += uint32_t(m_next - m_start);
    std::memmove(m_buffer.data(), m_next, unread);
    MgErr err = Resize(m_buffer, std::max(uint32_t(m_buffer.size()), n + kBlock));
    m_next = m_start = m_buffer.data();
    m_end = m_start + unread;
    if (err)
        return err;
    int32_t read = 0;
    err = FMRead(m_file, int32_t(std::min<size_t>(m_buffer.size() - unread, INT32_MAX)), &read, m_buffer.data() + unread);
    m_end += read;
    return err == kEndOfFileErr && (shortIsFine || Has(n)) ? kNoErr : err;
}

void FileInputBuf::Fail(MgErr err)
{
    m_error = err;
    m_taken += uint32_t(m_next - m_start);
    m_start = m_next;
    if (!m_owned && Left())
        (void)StepBack(m_file, Left());
    m_end = m_next;
}

const uint8_t* FileInputBuf::GetDataPointer(uint32_t n, MgErr& err, OrNull<uint32_t*> actual, Bool32 peek)
{
    if (actual)
        *actual = 0;
    if (!m_error && !Has(n))
        if (MgErr failed = Fill(n, actual))
            Fail(failed);
    err = m_error;
    uint32_t granted = std::min(n, Left());
    if (m_error || !granted)
        return nullptr;
    if (actual)
        *actual = granted;
    return peek ? m_next : Take(granted);
}

uint32_t FileInputBuf::GetSize()
{
    int64_t position, end;
    if (m_error || FMTell64(m_file, &position) || FGetEOF64(m_file, &end))
        return 0;
    return uint32_t(std::min<int64_t>(GetBytesRead() + Left() + (end - position), UINT32_MAX));
}

InputBuf* NewFileInputBuf(File file) { return new (std::nothrow) FileInputBuf(file); }

FileOutputBuf::FileOutputBuf(File file) : m_file(file) {}

FileOutputBuf::FileOutputBuf(DiskPath path) : m_whole(path), m_file(m_whole->Stream()), m_error(m_whole->Error()) {}

FileOutputBuf::~FileOutputBuf()
{
    if (MgErr err = m_whole ? m_error : Close())  // an exception may have left the file incomplete
        DBG_REPORT(kDPrintf, "FileOutputBuf finished with " << err << " error");
}

MgErr FileOutputBuf::Close()
{
    Flush();
    if (m_whole && !m_error)
        m_error = m_whole->Finish();
    m_whole.reset();
    m_file = nullptr;
    m_end = m_next;
    return m_error;
}

void FileOutputBuf::Flush()
{
    int32_t pending = int32_t(Pending()), written = 0;
    if (!pending)
        return;
    MgErr err = FMWrite(m_file, pending, &written, m_start);
    m_written += uint32_t(pending);
    m_next = m_start;
    if (err || written < pending)
        Fail(err ? err : kEndOfFileErr);
}

void FileOutputBuf::Fail(MgErr err)
{
    m_error = err;
    m_end = m_next;
}

uint8_t* FileOutputBuf::GetDataPointer(uint32_t n, MgErr& err)
{
    if (!m_error && !Has(n))
        Flush();
    if (!m_error && n && !m_file)
        Fail(kArgErr);
    if (!m_error && n > m_buffer.size()) {
        if (MgErr failed = n > INT32_MAX ? kMemErr : Resize(m_buffer, std::max(n, kBlock)))
            Fail(failed);
        m_next = m_start = m_buffer.data();
        m_end = m_error ? m_next : m_start + m_buffer.size();
    }
    err = m_error;
    return m_error || !n ? nullptr : Take(n);
}
