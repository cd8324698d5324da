/*
 * Decodes a whole sound file into 16-bit samples and plays them through PulseAudio. Decoding
 * happens within play(), so its answer tells whether the file was readable. The server is asked
 * only later, on the global queue, and a missing one is just logged.
 */
#include "Platform/Desktop/SoundPlayer.h"

#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/GlobalQueue.h"

#include <memory>
#include <pulse/error.h>
#include <pulse/simple.h>
#include <sndfile.h>
#include <vector>

namespace {

struct Sound {
    pa_sample_spec format;
    std::vector<short> samples;
};

std::shared_ptr<Sound> load(const QString& path)
{
    SF_INFO info {};
    const std::unique_ptr<SNDFILE, decltype(&sf_close)> file(
        sf_open(path.toUtf8().constData(), SFM_READ, &info), sf_close);
    if (!file || info.frames <= 0)
        return nullptr;
    auto sound = std::make_shared<Sound>();
    sound->format = { PA_SAMPLE_S16NE, static_cast<uint32_t>(info.samplerate),
        static_cast<uint8_t>(info.channels) };
    // A frame has one sample for each channel: 1000 frames in stereo take 2000.
    sound->samples.resize(static_cast<size_t>(info.frames * info.channels));
    const auto frames = sf_readf_short(file.get(), sound->samples.data(), info.frames);
    // Fewer frames may come than the header promised. The rest would be played as silence.
    sound->samples.resize(static_cast<size_t>(frames * info.channels));
    return sound;
}

void sendToServer(const Sound& sound)
{
    int error = 0;
    const std::unique_ptr<pa_simple, decltype(&pa_simple_free)> stream(
        pa_simple_new(nullptr, "Tevolta Pro", PA_STREAM_PLAYBACK, nullptr, "Sound", &sound.format,
            nullptr, nullptr, &error),
        pa_simple_free);
    if (!stream) {
        Log::debug("[SoundPlayer] No sound server: ", pa_strerror(error));
        return;
    }
    pa_simple_write(
        stream.get(), sound.samples.data(), sound.samples.size() * sizeof(short), &error);
    // Waits until all is played. Freeing the stream right after writing would cut off the end.
    pa_simple_drain(stream.get(), &error);
}

class ServerPlayer : public SoundPlayer {
public:
    bool play(const QString& path) override
    {
        const auto sound = load(path);
        if (!sound)
            return false;
        // The task shares the samples, which thus outlive this call.
        GlobalQueue::post([sound] { sendToServer(*sound); });
        return true;
    }
};

}

SoundPlayer& SoundPlayer::real()
{
    static auto* player = new ServerPlayer;
    return *player;
}
