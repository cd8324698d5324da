#pragma once

#include "Platform/Base/Files/FileDescriptor.h"
#include "Platform/Base/Web/HttpClient.h"

/// The bytes that a request sends, read piece by piece: a file among them may be larger than the
/// memory. The request must live longer.
class RequestBody {
public:
    /// Throws a FileError when the attached file can't be read.
    explicit RequestBody(const HttpRequest& request);

    qint64 size() const;
    /// Fills the buffer as far as there is something left, and answers the count. Throws a
    /// FileError when the file fails, or has become shorter.
    size_t read(char* buffer, size_t room);
    /// A redirected request begins anew.
    void goTo(qint64 position) { m_position = position; }

private:
    const QByteArray m_beginning;
    const QByteArray m_ending;
    const QString m_path;
    FileDescriptor m_file;
    qint64 m_fileSize = 0;
    qint64 m_position = 0;
};
