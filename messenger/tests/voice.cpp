#include "messenger/voice/codec.h"
#include "messenger/voice/m4a.h"
#include "messenger/voice/recorder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <sys/resource.h>
#include <thread>

namespace velmo {
namespace {

/// Parses bytes written as hexadecimal digits and as characters, which follow a quote.
struct Field {
    std::size_t place;
    Bytes bytes;
};
Field text(std::size_t place, std::string_view text) { return {place, {text.begin(), text.end()}}; }
Field number(std::size_t place, std::uint32_t value) {
    return {place,
            {std::uint8_t(value >> 24), std::uint8_t(value >> 16), std::uint8_t(value >> 8),
             std::uint8_t(value)}};
}

TEST(M4a, IsLaidOutAsPlayersExpect) {
    // 47 frames of different lengths.
    std::vector<Bytes> frames;
    std::uint32_t content = 0;
    for (std::uint32_t i = 0; i < 47; ++i) {
        frames.emplace_back(i * 5 + 1, static_cast<std::uint8_t>(i + 1));
        content += i * 5 + 1;
    }
    const std::uint32_t duration = 47 * 1024;
    const std::uint32_t table = 4 * 47;
    std::vector<Field> fields{
        number(0, 28),
        text(4, "ftypM4A "),
        text(16, "M4A mp42isom"),
        number(28, 564 + table),
        text(32, "moov"),
        number(36, 108),
        text(40, "mvhd"),
        number(56, 48000),
        number(60, duration),
        number(64, 0x10000),
        {68, {1}},
        number(80, 0x10000),
        number(96, 0x10000),
        number(112, 0x40000000),
        number(140, 2),
        number(144, 448 + table),
        text(148, "trak"),
        number(152, 92),
        text(156, "tkhd"),
        number(160, 7),
        number(172, 1),
        number(180, duration),
        {196, {1}},
        number(200, 0x10000),
        number(216, 0x10000),
        number(232, 0x40000000),
        number(244, 348 + table),
        text(248, "mdia"),
        number(252, 32),
        text(256, "mdhd"),
        number(272, 48000),
        number(276, duration),
        {280, {0x55, 0xC4}},
        number(284, 45),
        text(288, "hdlr"),
        text(300, "soun"),
        text(316, "SoundHandler"),
        number(329, 263 + table),
        text(333, "minf"),
        number(337, 16),
        text(341, "smhd"),
        number(353, 36),
        text(357, "dinf"),
        number(361, 28),
        text(365, "dref"),
        number(373, 1),
        number(377, 12),
        text(381, "url "),
        number(385, 1),
        number(389, 203 + table),
        text(393, "stbl"),
        number(397, 103),
        text(401, "stsd"),
        number(409, 1),
        number(413, 87),
        text(417, "mp4a"),
        {428, {1}},
        {438, {1}},
        {440, {16}},
        {445, {0xBB, 0x80}},
        number(449, 51),
        text(453, "esds"),
        {461, {3,    0x80, 0x80, 0x80, 34,  0,    1,    0,    4,    0x80, 0x80, 0x80, 20,
               0x40, 0x15, 0,    0,    231, 0,    1,    0x77, 0,    0,    1,    0x77, 0,
               5,    0x80, 0x80, 0x80, 2,   0x11, 0x88, 6,    0x80, 0x80, 0x80, 1,    2}},
        number(500, 24),
        text(504, "stts"),
        number(512, 1),
        number(516, 47),
        number(520, 1024),
        number(524, 28),
        text(528, "stsc"),
        number(536, 1),
        number(540, 1),
        number(544, 47),
        number(548, 1),
        number(552, 20 + table),
        text(556, "stsz"),
        number(568, 47),
        number(572 + table, 20),
        text(576 + table, "stco"),
        number(584 + table, 1),
        number(588 + table, 788),
        number(592 + table, 8 + content),
        text(596 + table, "mdat"),
    };
    std::size_t place = 600 + table;
    for (std::uint32_t i = 0; i < 47; ++i) {
        fields.push_back(number(572 + 4 * i, i * 5 + 1));
        fields.push_back({place, frames[i]});
        place += frames[i].size();
    }
    Bytes expected(place);
    for (const auto& [at, bytes] : fields)
        std::ranges::copy(bytes, expected.begin() + static_cast<std::ptrdiff_t>(at));

    const Bytes file = write_m4a(frames);
    ASSERT_EQ(file.size(), expected.size());
    const auto [found, wanted] = std::ranges::mismatch(file, expected);
    EXPECT_EQ(found, file.end()) << "at byte " << found - file.begin();
    EXPECT_EQ(write_m4a({}).size(), 600U);
}

Samples read_all(SoundSource& source) {
    Samples samples;
    while (source.read(samples)) {
    }
    return samples;
}

double frequency_of(const Samples& sound, int rate) {
    double crossings = 0;
    for (std::size_t i = 1; i < sound.size(); ++i)
        crossings += sound[i - 1] < 0 && sound[i] >= 0;
    return crossings * rate / static_cast<double>(sound.size());
}

Samples tone(double frequency, double seconds, int rate = sound_rate) {
    Samples samples(static_cast<std::size_t>(seconds * rate));
    for (std::size_t i = 0; i < samples.size(); ++i)
        samples[i] = static_cast<std::int16_t>(
            9000 * std::sin(static_cast<double>(i) * frequency * 2 * 3.14159265 / rate));
    return samples;
}

Bytes encode(const Samples& samples) {
    auto encoder = voice_codec()->make_encoder();
    EXPECT_TRUE(encoder);
    std::vector<Bytes> frames;
    // In pieces of irregular sizes, as microphones deliver them.
    for (std::size_t from = 0; from < samples.size(); from += 700)
        EXPECT_TRUE((*encoder)->encode(
            std::span(samples).subspan(from, std::min<std::size_t>(700, samples.size() - from)), frames));
    EXPECT_TRUE((*encoder)->finish(frames));
    return write_m4a(frames);
}

TEST(VoiceCodec, KeepsTheSoundToItsEnd) {
    Samples samples = tone(440, 1);
    std::ranges::copy(tone(1000, 0.1), std::back_inserter(samples));
    const auto file = voice_codec()->open(encode(samples));
    ASSERT_TRUE(file);
    EXPECT_EQ(file->rate(), sound_rate);
    EXPECT_NEAR(file->length(), 1.1, 0.06);
    const Samples sound = read_all(*file);
    EXPECT_GE(sound.size(), samples.size());
    EXPECT_LE(sound.size(), samples.size() + 4096);
    EXPECT_NEAR(frequency_of({sound.begin() + 4800, sound.begin() + 43200}, sound_rate), 440, 5);
    // The encoder starts 1,024 samples late.
    EXPECT_NEAR(frequency_of({sound.begin() + 50'000, sound.begin() + 53'000}, sound_rate), 1000, 40);

    file->seek(0.6);
    EXPECT_NEAR(static_cast<double>(read_all(*file).size()) / sound_rate, 0.5, 0.06);
}

Bytes wav(std::uint16_t format, std::uint16_t bits, int rate, const Bytes& content) {
    const auto little = [](std::uint32_t value, int size) {
        Bytes bytes;
        for (int i = 0; i < size; ++i)
            bytes.push_back(static_cast<std::uint8_t>(value >> 8 * i));
        return std::string(bytes.begin(), bytes.end());
    };
    const auto size = static_cast<std::uint32_t>(content.size());
    const auto rate_ = static_cast<std::uint32_t>(rate);
    const std::string header = "RIFF" + little(36 + size, 4) + "WAVEfmt " + little(16, 4) +
                               little(format, 2) + little(1, 2) + little(rate_, 4) +
                               little(rate_ * bits / 8, 4) + little(bits / 8U, 2) + little(bits, 2) + "data" +
                               little(size, 4);
    Bytes file(header.begin(), header.end());
    file.insert(file.end(), content.begin(), content.end());
    return file;
}

TEST(VoiceCodec, PlaysWhatOtherProgramsRecord) {
    const Samples samples = tone(300, 0.5, 8000);
    struct Case {
        std::uint16_t format;
        std::uint16_t bits;
        std::function<void(Bytes&, std::int16_t)> add;
    };
    const auto add = [](Bytes& content, auto value) {
        const auto* bytes = reinterpret_cast<const std::uint8_t*>(&value);
        content.insert(content.end(), bytes, bytes + sizeof value);
    };
    for (const auto& [format, bits, write] : std::initializer_list<Case>{
             {1, 8,
              [&](Bytes& to, std::int16_t value) { add(to, static_cast<std::uint8_t>(value / 256 + 128)); }},
             {1, 16, [&](Bytes& to, std::int16_t value) { add(to, value); }},
             {1, 24,
              [&](Bytes& to, std::int16_t value) {
                  to.push_back(0);
                  add(to, value);
              }},
             {1, 32,
              [&](Bytes& to, std::int16_t value) { add(to, static_cast<std::int32_t>(value) * 65536); }},
             {3, 32, [&](Bytes& to, std::int16_t value) { add(to, static_cast<float>(value) / 32768); }},
         }) {
        Bytes content;
        for (const std::int16_t sample : samples)
            write(content, sample);
        const auto file = voice_codec()->open(wav(format, bits, 8000, content));
        ASSERT_TRUE(file) << bits;
        EXPECT_EQ(file->rate(), 8000);
        EXPECT_NEAR(file->length(), 0.5, 0.001);
        const Samples sound = read_all(*file);
        ASSERT_EQ(sound.size(), samples.size()) << bits;
        for (std::size_t i = 0; i < sound.size(); ++i)
            ASSERT_NEAR(sound[i], samples[i], bits == 8 ? 256 : 1) << bits;
    }
}

TEST(VoiceCodec, RefusesWhatIsNoSound) {
    const Bytes note = encode(tone(440, 1));
    const auto bytes = [](std::string_view text) { return Bytes(text.begin(), text.end()); };
    EXPECT_FALSE(voice_codec()->open({}));
    EXPECT_FALSE(voice_codec()->open(bytes("Just a text")));
    EXPECT_FALSE(voice_codec()->open({note.begin(), note.begin() + 500}));
    EXPECT_FALSE(
        voice_codec()->open(bytes("#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXTINF:1,\nfile:///etc/hostname\n")));
    EXPECT_FALSE(voice_codec()->open(bytes("ffconcat version 1.0\nfile /etc/hostname\n")));
    // Half of the file can still be played.
    const auto half = voice_codec()->open({note.begin(), note.begin() + std::ssize(note) / 2});
    ASSERT_TRUE(half);
    EXPECT_GT(read_all(*half).size(), 10'000U);
}

TEST(VoiceCodec, TakesNoMemoryForWhatAFileOnlyClaims) {
    Bytes note = encode(tone(440, 1));
    const auto claim = [&](std::string_view table, std::size_t place, std::uint32_t value) {
        const auto start = std::ranges::search(note, table).begin() + 4 + static_cast<std::ptrdiff_t>(place);
        for (int i = 0; i < 4; ++i)
            start[i] = static_cast<std::uint8_t>(value >> (24 - 8 * i));
    };
    constexpr std::uint32_t pieces = 80'000'000;
    claim("stsz", 4, 1); // one byte each
    claim("stsz", 8, pieces);
    claim("stts", 8, pieces);
    claim("stsc", 12, pieces);
    const auto most_memory = [] {
        rusage usage{};
        getrusage(RUSAGE_SELF, &usage);
        return usage.ru_maxrss;
    };
    const auto before = most_memory();
    EXPECT_FALSE(voice_codec()->open(note));
    EXPECT_LT(most_memory() - before, 300'000) << "kB";
}

TEST(VoiceCodec, MeasuresFilesThatLieAboutTheirLength) {
    Bytes note = encode(tone(440, 2));
    for (const std::size_t place : {60U, 180U, 276U})
        std::ranges::fill_n(note.begin() + static_cast<std::ptrdiff_t>(place), 4, 0);
    const auto file = voice_codec()->open(note);
    ASSERT_TRUE(file);
    EXPECT_NEAR(file->length(), 2, 0.06);
}

TEST(VoiceRecorder, RecordsTheTone) {
    use_test_tone(440);
    auto recorder = VoiceRecorder::start({}, {}, {});
    ASSERT_TRUE(recorder) << recorder.error();
    while ((*recorder)->seconds() < 0.7)
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    EXPECT_NEAR((*recorder)->take_level(), 0.775, 0.01);
    EXPECT_TRUE((*recorder)->is_listening());
    (*recorder)->stop_listening();
    EXPECT_FALSE((*recorder)->is_listening());
    const double seconds = (*recorder)->seconds();
    const auto note = (*recorder)->finish();
    ASSERT_TRUE(note && *note);
    EXPECT_EQ((*recorder)->seconds(), seconds);
    const Samples sound = read_all(*voice_codec()->open(**note));
    EXPECT_NEAR(static_cast<double>(sound.size()) / sound_rate, seconds, 0.05);
    // A note that couldn't be sent can be sent again.
    EXPECT_EQ((*recorder)->finish(), note);

    // A short recording isn't a note.
    const auto short_one = VoiceRecorder::start({}, {}, {});
    EXPECT_EQ((*short_one)->finish(), std::nullopt);
    use_test_tone(0);
}

} // namespace
} // namespace velmo
