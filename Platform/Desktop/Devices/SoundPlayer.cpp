/*
 * Plays a sound file by decoding it in pieces with libsndfile and writing them to a PulseAudio
 * stream. A Sound has to be opened, connected and played in this order. play() leaves connecting
 * to the global queue, while playAudibly() connects before it returns and so can tell the outcome.
 * The queued work shares the Sound, which keeps file and stream open until it ends.
 */
#include "Platform/Desktop/Devices/SoundPlayer.h"

#include "Platform/Base/Bundle.h"
#include "Platform/Base/Files/PathBytes.h"
#include "Platform/Base/Files/RegularFile.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/GlobalQueue.h"

#include <memory>
#include <pulse/error.h>
#include <pulse/simple.h>
#include <sndfile.h>
#include <vector>

namespace {

/// A sound file that is read while it plays.
class Sound {
public:
    /// Null when it is none.
    static std::shared_ptr<Sound> open(const QString& path)
    {
        try {
            // The library would wait for the writer of a pipe.
            openRegularFile(path);
        } catch (const AppError&) {
            return nullptr;
        }
        auto sound = std::make_shared<Sound>();
        // Opened anew by its path; the step above only checks the kind of file. This also fills
        // m_format, on which connect() and play() rely.
        sound->m_file.reset(sf_open(pathBytes(path).constData(), SFM_READ, &sound->m_format));
        return sound->m_file && sound->m_format.frames > 0 ? sound : nullptr;
    }

    /// False without a sound server.
    bool connect()
    {
        // The stream takes the file's own rate and channels, so nothing is converted here.
        const pa_sample_spec format { PA_SAMPLE_FLOAT32NE, uint32_t(m_format.samplerate),
            uint8_t(m_format.channels) };
        int error = 0;
        const auto name = Bundle::main().name().toUtf8();
        m_stream.reset(pa_simple_new(nullptr, name.constData(), PA_STREAM_PLAYBACK, nullptr,
            "Sound", &format, nullptr, nullptr, &error));
        if (!m_stream)
            Log::debug("[SoundPlayer] No sound server: ", pa_strerror(error));
        return m_stream != nullptr;
    }

    // Needs a successful connect() before. Blocks for about as long as the sound lasts.
    void play()
    {
        // A frame holds one sample for each channel: in stereo, 4096 frames are 8192 floats or
        // 32768 bytes.
        constexpr sf_count_t framesAtOnce = 4096;
        // As whole numbers, what a file holds in fractions would be silence.
        std::vector<float> samples(size_t(framesAtOnce * m_format.channels));
        int error = 0;
        while (const auto frames = sf_readf_float(m_file.get(), samples.data(), framesAtOnce)) {
            // The last piece is usually shorter, so the size follows from the frames really read.
            const auto bytes = size_t(frames * m_format.channels) * sizeof(float);
            if (pa_simple_write(m_stream.get(), samples.data(), bytes, &error) < 0)
                return;
        }
        // Waits for what the server still holds. Freeing the stream earlier would cut off the end.
        pa_simple_drain(m_stream.get(), &error);
    }

private:
    // Zeroed because libsndfile wants an empty format field before it opens a file for reading.
    SF_INFO m_format {};
    std::unique_ptr<SNDFILE, decltype(&sf_close)> m_file { nullptr, sf_close };
    std::unique_ptr<pa_simple, decltype(&pa_simple_free)> m_stream { nullptr, pa_simple_free };
};

class ServerPlayer : public SoundPlayer {
public:
    bool play(const QString& path) override
    {
        const auto sound = Sound::open(path);
        if (!sound)
            return false;
        GlobalQueue::post([sound] {
            if (sound->connect())
                sound->play();
        });
        return true;
    }

    bool playAudibly(const QString& path) override
    {
        const auto sound = Sound::open(path);
        if (!sound || !sound->connect())
            return false;
        GlobalQueue::post([sound] { sound->play(); });
        return true;
    }
};

}

SoundPlayer& SoundPlayer::real()
{
    static auto* player = new ServerPlayer;
    return *player;
}
