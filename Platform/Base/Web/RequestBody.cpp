/*
 * Presents the body of a request as one row of bytes: the bytes in memory, then the attached file,
 * then its ending. The constructor opens the file and fixes its size, so that size() can be told
 * in advance and read() can find the part for each position.
 */
#include "Platform/Base/Web/RequestBody.h"

#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/RegularFile.h"

#include <algorithm>
#include <cerrno>

RequestBody::RequestBody(const HttpRequest& request)
    : m_beginning(request.body.value_or(QByteArray()))
    , m_ending(request.attachment ? request.attachment->ending : QByteArray())
    , m_path(request.attachment ? request.attachment->file : QString())
{
    if (!request.attachment)
        return;
    m_file = openRegularFile(m_path);
    const auto time = request.totalLimit ? TimeLimit(*request.totalLimit) : TimeLimit();
    m_fileSize = readableSize(m_file, time);
    if (m_fileSize < 0)
        throw FileError::fromSystem(FileError::Access::Reading, errno, m_path);
}

qint64 RequestBody::size() const { return m_beginning.size() + m_fileSize + m_ending.size(); }

size_t RequestBody::read(char* buffer, size_t room)
{
    // With 10 bytes, a file of 100 and an ending of 5, the file covers positions 10 to 109 and the
    // ending 110 to 114. At 115 the count is 0. A call stays within one part, so a short count
    // isn't yet the end.
    const auto fileStart = m_beginning.size();
    const auto fileEnd = fileStart + m_fileSize;
    const auto copy = [&](const QByteArray& bytes, qint64 from) {
        const auto count = std::min(qint64(room), bytes.size() - from);
        std::copy_n(bytes.constData() + from, count, buffer);
        return count;
    };
    qint64 count = 0;
    if (m_position < fileStart) {
        count = copy(m_beginning, m_position);
    } else if (m_position < fileEnd) {
        const auto wanted = std::min(qint64(room), fileEnd - m_position);
        // pread takes its own offset, so goTo() needs to change nothing but m_position.
        count = pread(m_file.number(), buffer, size_t(wanted), m_position - fileStart);
        // 0 means that the file has become shorter. That sets no errno, hence EIO.
        if (count <= 0)
            throw FileError::fromSystem(
                FileError::Access::Reading, count < 0 ? errno : EIO, m_path);
    } else {
        count = copy(m_ending, m_position - fileEnd);
    }
    m_position += count;
    return size_t(count);
}
