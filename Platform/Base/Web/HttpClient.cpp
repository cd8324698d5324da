/*
 * Carries out HTTP requests with libcurl and returns the answer or throws an `HttpError`.
 * `HttpClient::send` does so on the global queue and `perform` on the calling thread; both run an
 * `HttpTransfer`. It sets up the connection, the request and the answer, then blocks in libcurl,
 * which calls back for the body to send, the headers, the bytes received and the progress.
 * Exceptions from the callbacks that move the body are kept and thrown again once libcurl has
 * returned. Transfers borrow handles from a common store and share cookies, addresses and secure
 * sessions unless the caller brings cookies.
 */
#include "Platform/Base/Web/HttpClient.h"

#include "Platform/Base/Bundle.h"
#include "Platform/Base/Files/FileReplacement.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Queues/GlobalQueue.h"
#include "Platform/Base/Web/DesktopProxy.h"
#include "Platform/Base/Web/RequestBody.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <curl/curl.h>
#include <mutex>
#include <openssl/crypto.h>
#include <QUrl>
#include <vector>

namespace {

/// What all requests of the process have in common: cookies, addresses, secure sessions.
class SharedSession {
public:
    static CURLSH* handle()
    {
        // Never destroyed: requests may run until the process is gone.
        static auto* session = new SharedSession;
        return session->m_handle;
    }

private:
    SharedSession()
    {
        // Otherwise its clean-up at exit would take the memory of connections that still run.
        OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);
        curl_global_init(CURL_GLOBAL_DEFAULT);
        m_handle = curl_share_init();
        // Handed to `lock` and `unlock`, which find the mutexes through it.
        curl_share_setopt(m_handle, CURLSHOPT_USERDATA, this);
        curl_share_setopt(m_handle, CURLSHOPT_LOCKFUNC, &SharedSession::lock);
        curl_share_setopt(m_handle, CURLSHOPT_UNLOCKFUNC, &SharedSession::unlock);
        for (const auto data :
            { CURL_LOCK_DATA_COOKIE, CURL_LOCK_DATA_DNS, CURL_LOCK_DATA_SSL_SESSION })
            curl_share_setopt(m_handle, CURLSHOPT_SHARE, data);
    }

    // Whether libcurl only wants to read is ignored, so readers wait for each other too.
    static void lock(CURL*, curl_lock_data data, curl_lock_access, void* session)
    {
        static_cast<SharedSession*>(session)->m_mutexes[data].lock();
    }
    static void unlock(CURL*, curl_lock_data data, void* session)
    {
        static_cast<SharedSession*>(session)->m_mutexes[data].unlock();
    }

    CURLSH* m_handle;
    // One for each kind of shared data, with libcurl's number for it as the index. A request that
    // looks up an address needn't wait for one that reads cookies.
    std::array<std::mutex, CURL_LOCK_DATA_LAST> m_mutexes;
};

/// Letters, digits and the marks that names of headers and methods may have.
bool isToken(const QString& text)
{
    return !text.isEmpty() && std::ranges::all_of(text, [](QChar character) {
        // `isLetterOrNumber` alone would let "é" pass, hence the limit of 128. Zero is excluded
        // because `strchr` also finds the end of its string.
        const auto unit = character.unicode();
        return (unit < 128 && character.isLetterOrNumber())
            || (unit != 0 && unit < 128 && strchr("!#$%&'*+-.^_`|~", unit));
    });
}

bool isOneLine(const QString& text)
{
    // A line break would begin another header, and a null character would cut the line short where
    // it is passed on as a C string.
    return std::ranges::none_of(text, [](QChar character) {
        return character == u'\r' || character == u'\n' || character.isNull();
    });
}

/// "content-type" reads "Content-Type".
QString headerName(const QByteArray& name)
{
    // Names that differ only in case get the same spelling, so `receiveHeader` can join their
    // values. "ETag" becomes "Etag".
    auto text = QString::fromLatin1(name).toLower();
    for (qsizetype index = 0; index < text.size(); ++index) {
        if (index == 0 || text[index - 1] == '-')
            text[index] = text[index].toUpper();
    }
    return text;
}

QByteArray userAgent()
{
    const auto name = Bundle::main().setting("CFBundleName").value_or("Tevolta");
    const auto version = Bundle::main().setting("CFBundleShortVersionString").value_or("0");
    // A space would separate two products: "My App" and "1.2" give "My-App/1.2".
    return (name.simplified().replace(' ', '-') + '/' + version).toUtf8();
}

// Stops caused by the callbacks needn't be told apart here, as `run` deals with them before it
// asks for a reason.
HttpError::Reason reasonOf(CURLcode code)
{
    switch (code) {
    case CURLE_URL_MALFORMAT:
    case CURLE_UNSUPPORTED_PROTOCOL: return HttpError::InvalidAddress;
    case CURLE_OPERATION_TIMEDOUT: return HttpError::TimedOut;
    case CURLE_COULDNT_RESOLVE_HOST: return HttpError::HostNotFound;
    case CURLE_COULDNT_CONNECT: return HttpError::CannotConnect;
    case CURLE_PARTIAL_FILE:
    case CURLE_GOT_NOTHING:
    case CURLE_SEND_ERROR:
    case CURLE_RECV_ERROR: return HttpError::ConnectionLost;
    case CURLE_TOO_MANY_REDIRECTS: return HttpError::TooManyRedirects;
    case CURLE_SSL_CONNECT_ERROR:
    case CURLE_SSL_CERTPROBLEM:
    case CURLE_PEER_FAILED_VERIFICATION: return HttpError::NotSecure;
    case CURLE_FILESIZE_EXCEEDED: return HttpError::TooLarge;
    // The user then sees libcurl's own message, which `HttpError::text` returns as the detail.
    default: return HttpError::Other;
    }
}

/// Handles keep their connections open, so that the next request to a server goes at once.
class IdleHandles {
public:
    static CURL* take()
    {
        auto& idle = shared();
        std::scoped_lock lock(idle.m_mutex);
        if (idle.m_handles.empty())
            return curl_easy_init();
        // The handle given back last is the likeliest to have a connection that is still open.
        auto* handle = idle.m_handles.back();
        idle.m_handles.pop_back();
        return handle;
    }

    static void giveBack(CURL* handle)
    {
        constexpr size_t most = 4;
        // Clears the options, among them pointers into the finished transfer, but keeps the open
        // connections for which the handle is stored.
        curl_easy_reset(handle);
        auto& idle = shared();
        std::scoped_lock lock(idle.m_mutex);
        // Only idle handles are counted. Any number may be in use at once, and those that come
        // back to a full store are destroyed.
        if (idle.m_handles.size() < most)
            idle.m_handles.push_back(handle);
        else
            curl_easy_cleanup(handle);
    }

private:
    static IdleHandles& shared()
    {
        // Never destroyed: requests may still run while the process exits.
        static auto* handles = new IdleHandles;
        return *handles;
    }

    std::mutex m_mutex;
    std::vector<CURL*> m_handles;
};

/// The library sends the cookies of a host that the caller names to all servers from then on, also
/// to those that a redirect leads to.
bool namesOtherHost(const HttpRequest& request)
{
    const auto own = QUrl(request.url).authority().section('@', -1);
    return request.headers.value("Host").value_or(own).compare(own, Qt::CaseInsensitive) != 0;
}

/// Many servers say of an archive that it is compressed for the transfer only.
bool isCompressedFile(const HttpRequest& request)
{
    // The ending alone counts, in any case: "data.tar.GZ" gives "gz". The request must have a
    // file. `prepareAnswer` leaves the encoding alone for these, and the archive arrives as it was
    // sent.
    const auto isCompressed = [](const QString& path) {
        const auto ending = path.section('.', -1).toLower();
        return QStringList { "gz", "tgz", "svgz", "br", "zst", "z" }.contains(ending);
    };
    return isCompressed(*request.file) || isCompressed(QUrl(request.url).path());
}

long wholeSeconds(std::chrono::milliseconds time)
{
    // Rounds up, so 1500 ms become 2 s. At least 1, since libcurl takes 0 for its default or for
    // no limit.
    return std::max<long>(1, std::chrono::ceil<std::chrono::seconds>(time).count());
}

}

/// One request on its way.
class HttpTransfer {
public:
    /// Many servers never ask for a login, and show more to those who bring one. The usual kind can
    /// be sent at once.
    HttpTransfer(const HttpRequest& request, const HttpClient::Progress& progress,
        const std::atomic<bool>& isCancelled, long kindOfLogin = CURLAUTH_BASIC)
        : m_request(request)
        , m_progress(progress)
        , m_isCancelled(isCancelled)
        , m_kindOfLogin(kindOfLogin)
        , m_handle(IdleHandles::take(),
              namesOtherHost(request) ? &curl_easy_cleanup : &IdleHandles::giveBack)
    {
    }

    // Good for one call, as the response is moved out at the end.
    HttpResponse run()
    {
        if (!HttpRequest::isValidAddress(m_request.url))
            throw HttpError(HttpError::InvalidAddress);
        if (m_request.file)
            m_file.emplace(*m_request.file, 0644, FileReplacement::Links::Replaced);
        // libcurl writes into this array during the transfer, so it must live until
        // `curl_easy_perform` returns. If it stays empty, the general text for the code is used.
        std::array<char, CURL_ERROR_SIZE> message {};
        set(CURLOPT_ERRORBUFFER, message.data());
        prepareConnection();
        prepareRequest();
        prepareAnswer();

        const auto code = curl_easy_perform(m_handle.get());
        // The order of these checks matters. After an exception in a callback or a cancellation,
        // libcurl only reports that it was stopped, and that code would hide the cause.
        if (m_failure)
            std::rethrow_exception(m_failure);
        if (m_isCancelled)
            throw HttpError(HttpError::Cancelled);
        if (code != CURLE_OK)
            throw HttpError(
                reasonOfFailure(code), message[0] ? message.data() : curl_easy_strerror(code));
        // The library takes an answer that breaks off in its headers for an empty page.
        if (!m_hasAllHeaders)
            throw HttpError(HttpError::ConnectionLost);
        // An answer without a body never reaches `takeBody`, which would have read the status.
        readStatus();
        // The repetition has a handle, body and file of its own. It is made with Digest, for which
        // this question is always answered no, so there is never a third attempt.
        if (isOtherLoginWanted())
            return HttpTransfer(m_request, m_progress, m_isCancelled, CURLAUTH_DIGEST).run();
        // With a file and `savesErrorPages`, the second branch is left for status 304 alone.
        // Nothing was written then, and the caller relies on the file that is already there.
        if (m_file && goesIntoFile())
            m_file->finish();
        else if (m_request.savesErrorPages)
            // The old one, which should be the newest, may have been deleted.
            Files::requiredAttributes(*m_request.file);
        return std::move(m_response);
    }

private:
    // libcurl takes the argument unchecked, so its type must be exactly what the option expects:
    // `1L` for a long, not `1`.
    template <class Argument> void set(CURLoption option, Argument argument)
    {
        curl_easy_setopt(m_handle.get(), option, argument);
    }

    // The share is set in both cases because a stored handle keeps it through `curl_easy_reset`.
    // Without that, a request with its own cookies could inherit the common ones from the request
    // before.
    void prepareConnection()
    {
        // Who sends cookies of their own means these alone.
        const bool hasCookies = m_request.headers.value("Cookie").has_value();
        set(CURLOPT_SHARE, hasCookies ? nullptr : SharedSession::handle());
        set(CURLOPT_COOKIEFILE, hasCookies ? nullptr : "");
        // Signals would reach any thread.
        set(CURLOPT_NOSIGNAL, 1L);
        set(CURLOPT_PROTOCOLS_STR, "http,https");
        set(CURLOPT_REDIR_PROTOCOLS_STR, "http,https");
        // Asked first because `desktopProxy` may wait for the session bus.
        if (isOnThisMachine(m_request.url))
            set(CURLOPT_PROXY, "");
        else if (const auto proxy = desktopProxy(m_request.url))
            set(CURLOPT_PROXY, proxy->constData());
        set(CURLOPT_HTTPAUTH, m_kindOfLogin);
        set(CURLOPT_FOLLOWLOCATION, m_request.followsRedirects ? 1L : 0L);
        set(CURLOPT_MAXREDIRS, 20L);
        set(CURLOPT_CONNECTTIMEOUT, wholeSeconds(m_request.idleLimit));
        set(CURLOPT_LOW_SPEED_LIMIT, 1L);
        set(CURLOPT_LOW_SPEED_TIME, wholeSeconds(m_request.idleLimit));
        // The idle limit above ends a transfer that brings less than a byte a second for that
        // long; this one ends it however well it runs. A limit of 0 is raised to 1 ms, as libcurl
        // would take 0 for none.
        if (m_request.totalLimit)
            set(CURLOPT_TIMEOUT_MS, std::max<long>(1, m_request.totalLimit->count()));
    }

    // libcurl copies the texts set here, so the temporaries may go at once. It doesn't copy the
    // list of headers, which is why that is a member.
    void prepareRequest()
    {
        set(CURLOPT_URL, QUrl(m_request.url).toEncoded().constData());
        static const auto& agent = *new QByteArray(userAgent());
        set(CURLOPT_USERAGENT, agent.constData());

        const auto method = m_request.method.toUtf8();
        // The method goes into the first line of the request as it is, where a space or a line
        // break would change the meaning. Case counts: "post" is sent as a method of its own.
        if (!isToken(m_request.method))
            throw HttpError(HttpError::InvalidHeader, m_request.method);
        // These three methods send a body even if the caller gave none, others only with one.
        // libcurl is then set to POST, otherwise to GET, and any other name is put over that: PUT
        // becomes a POST called "PUT", and DELETE without a body a GET called "DELETE".
        const bool sendsBody = m_request.body || m_request.attachment || method == "POST"
            || method == "PUT" || method == "PATCH";
        if (sendsBody) {
            // Must exist before the transfer starts, since `sendBody` and `repeatBody` use it
            // unchecked.
            m_body.emplace(m_request);
            set(CURLOPT_POST, 1L);
            set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(m_body->size()));
            set(CURLOPT_READDATA, this);
            set(CURLOPT_READFUNCTION, &HttpTransfer::sendBody);
            set(CURLOPT_SEEKDATA, this);
            set(CURLOPT_SEEKFUNCTION, &HttpTransfer::repeatBody);
        }
        // POST needs no name: with one it would also be used for the page that a form leads to.
        if (method == "HEAD") {
            set(CURLOPT_NOBODY, 1L);
        } else if (method != (sendsBody ? "POST" : "GET")) {
            set(CURLOPT_CUSTOMREQUEST, method.constData());
            // A PUT that went on without its contents would empty the file.
            set(CURLOPT_POSTREDIR, long(CURL_REDIR_POST_301 | CURL_REDIR_POST_302));
        }
        setHeaders();
    }

    // In libcurl's list "Name:" takes out a header that the library would add itself, and "Name;"
    // sends one without a value.
    void setHeaders()
    {
        // Without it a large body waits a second for permission.
        addHeader("Expect:");
        // The library would call any body a form.
        if (m_request.body && !m_request.headers.value("Content-Type"))
            addHeader("Content-Type:");
        for (const auto& header : m_request.headers.all()) {
            // Throws before anything has been sent.
            header.requireSendable();
            // The length is that of the body, whatever the caller has counted.
            if (header.name.compare(QLatin1String("Content-Length"), Qt::CaseInsensitive) == 0)
                continue;
            // A host that is the address's own adds nothing, and libcurl would take it for one
            // chosen by the caller.
            if (header.name.compare(QLatin1String("Host"), Qt::CaseInsensitive) == 0
                && !namesOtherHost(m_request))
                continue;
            // A value of spaces alone is empty after trimming: "X-Note" then goes out as
            // "X-Note;", since "X-Note:" would not be sent.
            const auto value = header.value.trimmed().toUtf8();
            addHeader(header.name.toUtf8() + (value.isEmpty() ? QByteArray(";") : ": " + value));
        }
        set(CURLOPT_HTTPHEADER, m_headers.get());
    }

    void addHeader(const QByteArray& line)
    {
        // The list is released first because `curl_slist_append` returns the same list made
        // longer, and `reset` would free it if it were still owned.
        m_headers.reset(curl_slist_append(m_headers.release(), line.constData()));
    }

    // Progress is switched on even if nobody wants to hear of it, because `reportProgress` is also
    // where a cancellation is noticed.
    void prepareAnswer()
    {
        // Whatever compression the library knows is undone.
        if (!m_request.file)
            set(CURLOPT_ACCEPT_ENCODING, "");
        else if (!isCompressedFile(m_request))
            // Some servers compress without being asked.
            set(CURLOPT_ACCEPT_ENCODING, "identity");
        set(CURLOPT_HEADERDATA, this);
        set(CURLOPT_HEADERFUNCTION, &HttpTransfer::receiveHeader);
        set(CURLOPT_WRITEDATA, this);
        set(CURLOPT_WRITEFUNCTION, &HttpTransfer::receiveBody);
        set(CURLOPT_NOPROGRESS, 0L);
        set(CURLOPT_XFERINFODATA, this);
        set(CURLOPT_XFERINFOFUNCTION, &HttpTransfer::reportProgress);
    }

    static size_t sendBody(char* buffer, size_t, size_t room, HttpTransfer* transfer)
    {
        // Nothing may be thrown through the library.
        try {
            return transfer->m_body->read(buffer, room);
        } catch (...) {
            // The return value makes libcurl give up, and `run` then throws the exception.
            transfer->m_failure = std::current_exception();
            return CURL_READFUNC_ABORT;
        }
    }

    // Called when the body has to be sent again, for instance after a redirect that keeps the
    // method. Without it libcurl couldn't rewind and would fail.
    static int repeatBody(HttpTransfer* transfer, curl_off_t position, int)
    {
        transfer->m_body->goTo(position);
        return CURL_SEEKFUNC_OK;
    }

    // Gets one line at a time: the status line, the headers, then an empty line. After a redirect
    // the same begins again.
    static size_t receiveHeader(const char* bytes, size_t, size_t size, HttpTransfer* transfer)
    {
        const auto line = QByteArray(bytes, static_cast<qsizetype>(size)).trimmed();
        if (line.isEmpty())
            transfer->m_hasAllHeaders = true;
        // Each answer begins so; those before the last were redirects.
        if (line.startsWith("HTTP/")) {
            // If the connection breaks within the headers that follow a redirect, the empty line
            // of the earlier answer must not count.
            transfer->m_hasAllHeaders = false;
            transfer->m_response.headers.clear();
            // The address tells of the result. The library would delete that, too.
            if (line.split(' ').value(1) == "303")
                transfer->set(CURLOPT_CUSTOMREQUEST, static_cast<const char*>(nullptr));
            return size;
        }
        const auto colon = line.indexOf(':');
        if (colon > 0) {
            // A name that comes again is joined to its first value: "a" and then "b" give "a, b".
            auto& value = transfer->m_response.headers[headerName(line.left(colon))];
            // Bytes that aren't UTF-8 are read as Latin-1, in which every byte is a character, so
            // nothing is lost.
            const auto text = line.mid(colon + 1).trimmed();
            const auto added
                = text.isValidUtf8() ? QString::fromUtf8(text) : QString::fromLatin1(text);
            value = value.isNull() ? QString("") + added : value + ", " + added;
        }
        return size;
    }

    static size_t receiveBody(const char* bytes, size_t, size_t size, HttpTransfer* transfer)
    {
        try {
            transfer->takeBody(bytes, static_cast<qsizetype>(size));
            return size;
        } catch (...) {
            // Anything but the full size ends the transfer.
            transfer->m_failure = std::current_exception();
            return CURL_WRITEFUNC_ERROR;
        }
    }

    void takeBody(const char* bytes, qsizetype size)
    {
        // `goesIntoFile` needs the status from the first bytes on. By then the headers have been
        // received.
        if (m_received == 0)
            readStatus();
        // Counts the bytes after decompression, so the limit holds for the unpacked size. With a
        // limit of 100, two pieces of 60 bytes fail at the second, before it is stored; exactly
        // 100 bytes pass.
        m_received += size;
        if (m_request.largestBody && m_received > *m_request.largestBody)
            throw HttpError(HttpError::TooLarge);
        // The body of an answer that is not meant for the file is dropped, though it counts
        // towards the limit.
        if (!m_file)
            m_response.body.append(bytes, size);
        else if (goesIntoFile())
            m_file->write(bytes, size);
    }

    static int reportProgress(
        HttpTransfer* transfer, curl_off_t expected, curl_off_t received, curl_off_t, curl_off_t)
    {
        // libcurl also calls when nothing new has come, and the receiver hears only of changes. It
        // mustn't throw, since nothing here catches. The expected size is 0 while unknown.
        if (transfer->m_progress && received > 0 && received != transfer->m_reported) {
            transfer->m_reported = received;
            transfer->m_progress(received, expected);
        }
        // Anything but 0 makes libcurl stop, and `run` then reports the cancellation.
        return transfer->m_isCancelled ? 1 : 0;
    }

    HttpError::Reason reasonOfFailure(CURLcode code)
    {
        // The failure may have come before any body, with the status not yet read.
        readStatus();
        // The library takes an answer without a status line for one of a protocol it doesn't speak.
        return code == CURLE_UNSUPPORTED_PROTOCOL && m_response.status == 0
            ? HttpError::InvalidResponse
            : reasonOf(code);
    }

    // Stays 0 as long as no answer has come.
    void readStatus()
    {
        long status = 0;
        curl_easy_getinfo(m_handle.get(), CURLINFO_RESPONSE_CODE, &status);
        m_response.status = static_cast<int>(status);
    }

    // Basic has been tried and refused with 401, the server offers Digest but not Basic, and the
    // address has a user name. Offers are bits of one number.
    bool isOtherLoginWanted() const
    {
        long offered = 0;
        curl_easy_getinfo(m_handle.get(), CURLINFO_HTTPAUTH_AVAIL, &offered);
        // A form that has led to a page was taken, and isn't sent twice.
        const char* method = nullptr;
        // After a redirect that turned a POST into a GET this is "GET", which differs from the
        // request's method, so the login isn't tried again.
        curl_easy_getinfo(m_handle.get(), CURLINFO_EFFECTIVE_METHOD, &method);
        constexpr int unauthorized = 401;
        return m_response.status == unauthorized && m_kindOfLogin == CURLAUTH_BASIC
            && (offered & CURLAUTH_DIGEST) && !(offered & CURLAUTH_BASIC)
            && !QUrl(m_request.url).userName().isEmpty() && m_request.method == method;
    }

    // `takeBody` asks before it writes and `run` before it finishes the file, so both must get the
    // same answer. `readStatus` must have run before either.
    bool goesIntoFile() const
    {
        // Whoever asks for a newer file keeps the one that is still the newest.
        constexpr int notModified = 304;
        return m_response.isSuccess()
            || (m_request.savesErrorPages && m_response.status != notModified);
    }

    // This and the next two belong to the caller and must outlive `run`.
    const HttpRequest& m_request;
    const HttpClient::Progress& m_progress;
    const std::atomic<bool>& m_isCancelled;
    const long m_kindOfLogin;
    // The constructor chooses whether the handle is stored or destroyed at the end.
    std::unique_ptr<CURL, void (*)(CURL*)> m_handle;
    std::unique_ptr<curl_slist, void (*)(curl_slist*)> m_headers { nullptr, curl_slist_free_all };
    std::optional<RequestBody> m_body;
    std::optional<FileReplacement> m_file;
    HttpResponse m_response;
    bool m_hasAllHeaders = false;
    // Set by `sendBody` and `receiveBody`.
    std::exception_ptr m_failure;
    qint64 m_received = 0;
    qint64 m_reported = 0;
};

void HttpHeaders::Header::requireSendable() const
{
    if (!isToken(name) || !isOneLine(value))
        throw HttpError(HttpError::InvalidHeader, name);
}

void HttpHeaders::set(const QString& name, const QString& value)
{
    for (auto& header : m_headers) {
        if (header.name.compare(name, Qt::CaseInsensitive) == 0) {
            // Takes over the new spelling of the name but keeps the place in the order.
            header = { name, value };
            return;
        }
    }
    m_headers.append({ name, value });
}

// A header with an empty value is still there: an empty "Cookie" also keeps the common cookies out
// of the request.
std::optional<QString> HttpHeaders::value(const QString& name) const
{
    for (const auto& header : m_headers) {
        if (header.name.compare(name, Qt::CaseInsensitive) == 0)
            return header.value;
    }
    return std::nullopt;
}

bool HttpRequest::isValidAddress(const QString& url)
{
    const QUrl address(url);
    // The end of a line would be asked for as part of the path: "/list%0D".
    return address.isValid() && !address.host().isEmpty() && url == url.trimmed()
        && (address.scheme() == QLatin1String("http")
            || address.scheme() == QLatin1String("https"));
}

// The reason doubles as the error's code in that domain, so the numbers of the enumerators matter.
HttpError::HttpError(Reason reason, QString detail)
    : AppError("NSURLErrorDomain", reason)
    , reason(reason)
    , detail(std::move(detail))
{
}

QString HttpError::text() const
{
    switch (reason) {
    case Cancelled: return localized("已取消");
    case InvalidAddress: return localized("网址无效。");
    case TimedOut: return localized("请求超时。");
    case HostNotFound: return localized("找不到服务器。");
    case CannotConnect: return localized("无法连接到服务器。");
    case ConnectionLost: return localized("网络连接已中断。");
    case TooManyRedirects: return localized("服务器不断转到别的地址。");
    case InvalidResponse: return localized("无效的响应");
    // The detail is the name of the refused header, or the method if that was refused.
    case InvalidHeader: return localized("请求头无效：%@", detail);
    case TooLarge: return localized("服务器返回的数据过大。");
    case NotSecure: return localized("无法与服务器建立安全连接：%@", detail);
    case Other: return detail;
    }
    Q_UNREACHABLE();
}

Disposable HttpClient::send(HttpRequest request, Completion completion, Progress progress)
{
    // Shared because either side may be the last to need it: the transfer may end before the
    // `Disposable` goes, or run on after it.
    auto isCancelled = std::make_shared<std::atomic<bool>>(false);
    // The closure owns the request and both callbacks, to which the transfer only has references.
    GlobalQueue::post([isCancelled, request = std::move(request),
                          completion = std::move(completion), progress = std::move(progress)] {
        const auto outcome = Outcome<HttpResponse>::of(
            [&] { return HttpTransfer(request, progress, *isCancelled).run(); });
        if (completion)
            completion(outcome);
    });
    // Only sets the flag and doesn't wait. The transfer ends when libcurl next reports progress.
    return Disposable([isCancelled] { *isCancelled = true; });
}

// Blocks until the answer is complete and throws what went wrong. The flag is never set, so only
// the limits in the request can end it early.
HttpResponse HttpClient::perform(const HttpRequest& request, const Progress& progress)
{
    const std::atomic<bool> isCancelled = false;
    return HttpTransfer(request, progress, isCancelled).run();
}
