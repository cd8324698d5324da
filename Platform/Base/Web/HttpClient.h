#pragma once

#include "Platform/Base/Queues/Disposable.h"
#include "Platform/Base/Queues/Outcome.h"

#include <chrono>
#include <QMap>

/// The headers of a request. Names are compared without regard to case.
class HttpHeaders {
public:
    struct Header {
        QString name;
        QString value;

        /// Throws an HttpError when it would end the line or the name.
        void requireSendable() const;
    };

    /// Replaces the header of that name.
    void set(const QString& name, const QString& value);
    std::optional<QString> value(const QString& name) const;
    const QList<Header>& all() const { return m_headers; }

private:
    QList<Header> m_headers;
};

/// What is asked of a web server. Only http and https are served, after redirects too.
struct HttpRequest {
    QString url;
    QString method = "GET";
    HttpHeaders headers {};
    std::optional<QByteArray> body {};
    /// A file that is sent behind the body, and what follows it.
    struct Attachment {
        QString file;
        QByteArray ending;
    };
    std::optional<Attachment> attachment {};
    /// Longer silence ends the request; it holds for connecting as well.
    std::chrono::milliseconds idleLimit = std::chrono::seconds(30);
    /// Of the whole transfer.
    std::optional<std::chrono::milliseconds> totalLimit {};
    bool followsRedirects = true;
    /// More bytes end the request.
    std::optional<qint64> largestBody {};
    /// The body goes into this file instead of memory. What lies there is replaced by the complete
    /// one only.
    std::optional<QString> file {};
    /// Store any answer in the file. Otherwise only a successful one goes there, and others are
    /// dropped.
    bool savesErrorPages = false;

    /// An http or https address.
    static bool isValidAddress(const QString& url);
};

struct HttpResponse {
    int status = 0;
    /// Names in the form `Content-Type`; repeated ones are joined with ", ".
    QMap<QString, QString> headers {};
    QByteArray body {};

    bool isSuccess() const { return status >= 200 && status < 300; }
};

/// Why no complete answer came. An answer with a bad status is no failure.
class HttpError : public AppError {
public:
    enum Reason {
        Other = -1,
        Cancelled = -999,
        InvalidAddress = -1000,
        TimedOut = -1001,
        HostNotFound = -1003,
        CannotConnect = -1004,
        ConnectionLost = -1005,
        TooManyRedirects = -1007,
        /// What came isn't HTTP.
        InvalidResponse = -1011,
        InvalidHeader = -1102,
        TooLarge = -1103,
        NotSecure = -1200,
    };

    explicit HttpError(Reason reason, QString detail = {});
    QString text() const override;

    const Reason reason;
    const QString detail;
};

/// The program's one client for the web. Cookies live as long as the process.
class HttpClient {
public:
    /// Runs once, on a background thread, also after the request was cancelled.
    using Completion = std::function<void(const Outcome<HttpResponse>&)>;
    /// The bytes received and those expected, 0 when unknown; on a background thread.
    using Progress = std::function<void(qint64 received, qint64 expected)>;

    /// The answer cancels the request.
    static Disposable send(HttpRequest request, Completion completion, Progress progress = {});
    /// Blocks until the answer is there. Throws an HttpError, or a FileError for the file.
    static HttpResponse perform(const HttpRequest& request, const Progress& progress = {});
};
