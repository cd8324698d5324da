/*
 * Reads texts aloud and lists voices through libspeechd. Each text gets a connection of its own:
 * speak() opens it, applies the options, sends the text and blocks until the service reports the
 * end, the caller is to end, the time is over or the connection breaks. The reports arrive on a
 * thread of the library and find the waiting speaker by its client number in a shared map. stop()
 * cancels from another thread, and the report of that ends the wait.
 */
#include "Platform/Desktop/Devices/Speech.h"

#include "Platform/Base/Bundle.h"
#include "Platform/Base/Files/FileDescriptor.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/Answer.h"
#include "Platform/Desktop/Devices/AudioDevices.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <fcntl.h>
#include <map>
#include <mutex>
#include <poll.h>
#include <speech-dispatcher/libspeechd.h>
#include <sys/socket.h>

namespace {

/// Null when the service can't be started.
SPDConnection* connectToService(SPDConnectionMode mode)
{
    char* error = nullptr;
    // The null address leaves it to the library to find the service, and the 1 lets it start one
    // that isn't running.
    auto* connection = spd_open2("tevolta", "plugin", nullptr, mode, nullptr, 1, &error);
    if (!connection) {
        Log::debug("[Speech] No speech service: ", error ? error : "");
        free(error);
    }
    return connection;
}

/// One client of the speech service, which reads one text.
class Speaker {
public:
    /// Null when the service can't be started.
    static std::shared_ptr<Speaker> open()
    {
        const std::shared_ptr<Speaker> speaker(new Speaker);
        return speaker->m_connection ? speaker : nullptr;
    }
    ~Speaker()
    {
        if (!m_connection)
            return;
        {
            // Taken out before the connection closes, so a late report finds no entry. The lock
            // ends first, so a callback that needs the mutex during the closing can still get it.
            std::scoped_lock lock(s_mutex);
            s_endings.erase(m_number);
        }
        spd_close(m_connection);
    }
    Speaker(const Speaker&) = delete;
    Speaker& operator=(const Speaker&) = delete;

    SPDConnection* connection() const { return m_connection; }

    bool say(const QString& text) const
    {
        return spd_say(m_connection, SPD_MESSAGE, text.toUtf8().constData()) >= 0;
    }
    /// Also returns when the service has gone, which nobody tells.
    void waitForEnd(
        std::chrono::milliseconds timeLimit, const std::function<bool()>& shallEnd) const
    {
        constexpr auto pause = std::chrono::milliseconds(500);
        const auto end = std::chrono::steady_clock::now() + timeLimit;
        // Waits in steps of half a second, since neither shallEnd nor a broken connection wakes
        // it. A limit of 1200 ms thus ends at about 1500 ms. Only shallEnd cancels the reading
        // here.
        while (!m_ending.wait(pause) && isConnected() && std::chrono::steady_clock::now() < end) {
            if (shallEnd())
                return cancel();
        }
    }
    void cancel() const { spd_cancel(m_connection); }

private:
    Speaker()
        : m_connection(connectToService(SPD_MODE_THREADED))
    {
        if (!m_connection)
            return;
        m_number = size_t(spd_get_client_id(m_connection));
        // The library closes its own descriptor when it notices.
        m_socket = FileDescriptor(fcntl(m_connection->socket, F_DUPFD_CLOEXEC, 0));
        {
            // Entered before the notifications are switched on, so that not even the first report
            // misses it. The copy in the map answers the same wait as m_ending.
            std::scoped_lock lock(s_mutex);
            s_endings[m_number] = m_ending;
        }
        m_connection->callback_end = ended;
        m_connection->callback_cancel = ended;
        spd_set_notification_on(m_connection, SPD_END);
        spd_set_notification_on(m_connection, SPD_CANCEL);
    }

    bool isConnected() const
    {
        // Doesn't wait and asks only for a hang-up, so unread data doesn't count: 0 means that
        // nothing has happened, while a hang-up or an error gives 1.
        pollfd question { m_socket.number(), POLLRDHUP, 0 };
        return poll(&question, 1, 0) == 0;
    }

    /// The service tells only the number of its client.
    static void ended(size_t, size_t client, SPDNotificationType)
    {
        std::scoped_lock lock(s_mutex);
        if (const auto ending = s_endings.find(client); ending != s_endings.end())
            ending->second.give(true);
    }

    inline static std::mutex s_mutex;
    inline static std::map<size_t, Answer<bool>> s_endings;

    SPDConnection* m_connection;
    FileDescriptor m_socket;
    size_t m_number = 0;
    Answer<bool> m_ending;
};

/// The last line of an answer has a blank behind its number, all others a dash.
bool isComplete(const QByteArray& answer)
{
    // The search starts before the final line break and finds the one that ends the line before,
    // or -1, which gives 0. In "249-A\r\n249 OK\r\n" the last line starts at 7, and the blank at
    // 10 makes the answer complete.
    const auto lastLine = answer.lastIndexOf('\n', -2) + 1;
    return answer.endsWith('\n') && answer.mid(lastLine + 3, 1) == " ";
}

/// The library takes seconds for the thirteen thousand lines, since it reads each byte on its own.
QByteArray voiceLines(const SPDConnection& connection)
{
    constexpr timeval timeLimit { .tv_sec = 5, .tv_usec = 0 };
    constexpr std::string_view question = "LIST SYNTHESIS_VOICES\r\n";
    setsockopt(connection.socket, SOL_SOCKET, SO_RCVTIMEO, &timeLimit, sizeof timeLimit);
    // Without MSG_NOSIGNAL a service that has hung up would end the program with SIGPIPE.
    send(connection.socket, question.data(), question.size(), MSG_NOSIGNAL);
    QByteArray answer;
    std::array<char, 65536> part;
    while (!isComplete(answer)) {
        const auto count = recv(connection.socket, part.data(), part.size(), 0);
        if (count <= 0)
            break;
        answer.append(part.data(), count);
    }
    return answer;
}

QList<Speech::Voice> installedVoices()
{
    // In single mode no thread of the library takes the answer off the socket first.
    const std::unique_ptr<SPDConnection, decltype(&spd_close)> connection(
        connectToService(SPD_MODE_SINGLE), &spd_close);
    QList<Speech::Voice> voices;
    if (!connection)
        return voices;
    // The closing status line and the empty piece after the last line break have no tab, so they
    // give one field and drop out.
    for (const auto& line : voiceLines(*connection).split('\n')) {
        // Such as "249-English (America)\ten-us\tnone".
        const auto fields = QString::fromUtf8(line.mid(4)).split('\t');
        // Each voice has a hundred variants, which say "English (America)+Annie".
        if (fields.size() > 1 && !fields[0].isEmpty() && !fields[0].contains('+'))
            voices.append({ fields[0], fields[0], fields[1] });
    }
    return voices;
}

/// The service counts from -100 to 100, which are these numbers of words per minute.
int serviceRate(double wordsPerMinute)
{
    constexpr double slowest = 80;
    constexpr double usual = 170;
    constexpr double fastest = 449;
    // 125 words per minute are 45 below the usual 170, half of the 90 down to the slowest, and
    // give -50; 600 would give 154 and is held at 100.
    const auto difference = wordsPerMinute - usual;
    const auto range = difference < 0 ? usual - slowest : fastest - usual;
    return int(std::lround(std::clamp(100 * difference / range, -100.0, 100.0)));
}

class ServiceSpeech : public Speech {
public:
    QList<Voice> voices() override { return installedVoices(); }

    bool speak(const QString& text, const Options& options, std::chrono::milliseconds timeLimit,
        const std::function<bool()>& shallEnd) override
    {
        // Without a sound server the service begins and never ends.
        if (!AudioDevices::shared().hasServer())
            return false;
        const auto speaker = Speaker::open();
        if (!speaker)
            return false;
        apply(options, *speaker);
        {
            // Entered before the text is sent, so that stop() finds it. The entries are weak, as
            // the speaker belongs to this call; dead ones are cleared out with the next text.
            std::scoped_lock lock(m_mutex);
            std::erase_if(m_speakers, [](const auto& other) { return other.expired(); });
            m_speakers.push_back(speaker);
        }
        if (!speaker->say(text))
            return false;
        speaker->waitForEnd(timeLimit, shallEnd);
        return true;
    }

    void stop() override
    {
        std::unique_lock lock(m_mutex);
        // Works on a copy, so that talking to the service doesn't hold up a speak() that enters
        // its speaker. Each lock() keeps its speaker open until the cancel is through.
        const auto speakers = m_speakers;
        lock.unlock();
        for (const auto& weak : speakers) {
            if (const auto speaker = weak.lock())
                speaker->cancel();
        }
    }

private:
    static void apply(const Options& options, const Speaker& speaker)
    {
        auto* connection = speaker.connection();
        // The service takes any name and then reads with some voice.
        const auto voices = options.voice ? installedVoices() : QList<Voice>();
        const bool hasVoice = std::ranges::any_of(
            voices, [&](const Voice& voice) { return voice.id == options.voice; });
        if (hasVoice)
            spd_set_synthesis_voice(connection, options.voice->toUtf8().constData());
        else
            spd_set_language(connection, Bundle::preferredLanguage().toUtf8().constData());
        if (options.rate)
            spd_set_voice_rate(connection, serviceRate(*options.rate));
        // 0 gives -100, 0.5 gives 0 and 1 gives 100.
        if (options.volume)
            spd_set_volume(connection, int(std::lround(*options.volume * 200)) - 100);
    }

    std::mutex m_mutex;
    std::vector<std::weak_ptr<Speaker>> m_speakers;
};

}

Speech& Speech::real()
{
    static auto* speech = new ServiceSpeech;
    return *speech;
}
