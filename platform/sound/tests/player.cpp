/*
 * Tests which sounds the player starts, refuses or replaces, without any audio. A fake server
 * keeps a record for each sound it is asked to play; the tests count these records to see what was
 * started, and change them to pretend that a sound has ended, failed or got further. The last test
 * needs no player and checks the samples of the built-in sounds.
 */
#include "platform/sound/player.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <vector>

namespace velmo {
namespace {

/// Plays nothing; the test says how far each sound has got.
class FakeServer : public SoundServer {
public:
    // Shared by the test and the playback, so it stays valid after the player has dropped the
    // playback.
    struct Sound {
        Playback::State state = Playback::State::Playing;
        double heard = 0;
        bool gone = false;
    };

    std::unique_ptr<Playback> play(std::unique_ptr<SoundSource>) override {
        sounds.push_back(std::make_shared<Sound>());
        return std::make_unique<FakePlayback>(sounds.back());
    }
    std::expected<std::unique_ptr<Listening>, std::string> listen(const std::optional<std::string>&, Listener,
                                                                  const std::stop_token&) override {
        return std::unexpected("no microphone");
    }

    std::vector<std::shared_ptr<Sound>> sounds;

private:
    class FakePlayback : public Playback {
    public:
        explicit FakePlayback(std::shared_ptr<Sound> sound) : m_sound(std::move(sound)) {}
        ~FakePlayback() override { m_sound->gone = true; }
        State state() override { return m_sound->state; }
        std::chrono::duration<double> heard() override {
            return std::chrono::duration<double>(m_sound->heard);
        }

    private:
        std::shared_ptr<Sound> m_sound;
    };
};

class Player : public testing::Test {
protected:
    // The note starts at 2 s and is 10 s long.
    bool play_note(std::string file) {
        return player.play_note(std::move(file), make_sound(OwnSound::Message), 2, 10);
    }

    // Declared before the player, which uses it, and so destroyed after it.
    FakeServer server;
    SoundPlayer player{server};
};

TEST_F(Player, MessageIsLeftOutWhileAnythingElsePlays) {
    player.play(OwnSound::Message);
    player.play(OwnSound::Message);
    // The second message was dropped, not queued: nothing follows when the first one ends.
    EXPECT_EQ(server.sounds.size(), 1U);
    server.sounds.back()->state = Playback::State::Ended;
    player.play(OwnSound::Message);
    EXPECT_EQ(server.sounds.size(), 2U);

    player.ring(OwnSound::IncomingCall);
    player.ring(OwnSound::IncomingCall);
    player.play(OwnSound::Message);
    // One more sound for two calls of ring(): the second changes nothing, and the message is left
    // out during the ring.
    EXPECT_EQ(server.sounds.size(), 3U);
    player.stop_ring();
    ASSERT_TRUE(play_note("note"));
    player.play(OwnSound::Message);
    // The fourth sound is the note. The message after it was left out.
    EXPECT_EQ(server.sounds.size(), 4U);

    // A sound that can't be played doesn't hold up others.
    server.sounds.back()->state = Playback::State::Failed;
    player.play(OwnSound::Message);
    EXPECT_EQ(server.sounds.size(), 5U);
}

TEST_F(Player, RingGoesBeforeNotes) {
    ASSERT_TRUE(play_note("note"));
    player.ring(OwnSound::Calling);
    // The ring has ended the note, and a new one is refused while it lasts.
    EXPECT_EQ(player.voice_note(), std::nullopt);
    EXPECT_FALSE(play_note("note"));
    player.stop_note();
    player.play(OwnSound::Declined);
    // The note, the ring and the declined sound.
    EXPECT_EQ(server.sounds.size(), 3U);
    player.stop_ring(); // The call is over, and its last sound isn't cut off.
    player.play(OwnSound::Message);
    // Still three, because the declined sound plays on after stop_ring() and keeps the message
    // out.
    EXPECT_EQ(server.sounds.size(), 3U);
}

TEST_F(Player, TellsHowFarTheNoteIs) {
    ASSERT_TRUE(play_note("a"));
    ASSERT_TRUE(play_note("b"));
    server.sounds.back()->heard = 3;
    const auto note = player.voice_note();
    ASSERT_TRUE(note);
    EXPECT_EQ(note->file, "b");
    // The start at 2 s plus the 3 s heard since.
    EXPECT_EQ(note->position, 5);
    EXPECT_EQ(note->length, 10);

    server.sounds.back()->state = Playback::State::Failed;
    // A failure is reported once. Asking for it clears the note, so the next call returns nothing.
    EXPECT_TRUE(player.voice_note()->failed);
    EXPECT_FALSE(player.voice_note());
}

TEST_F(Player, DescribesItsSoundsInATestRun) {
    std::vector<std::string> told;
    player.play_silently([&](const std::string& what) { told.push_back(what); });
    player.play(OwnSound::Message);
    player.play(OwnSound::Message);
    player.ring(OwnSound::IncomingCall);
    player.stop_ring();
    ASSERT_TRUE(play_note("note"));
    EXPECT_TRUE(player.voice_note());
    player.stop_note();
    player.stop_note();
    // Two messages and two stops of the note give one entry each, since the repeated calls have no
    // effect.
    const std::vector<std::string> expected{"message", "incoming call (over and over)",
                                            "incoming call: stopped", "voice note note from 2.0 s of 10.0 s",
                                            "voice note note: stopped"};
    EXPECT_EQ(told, expected);
    EXPECT_TRUE(server.sounds.empty());
}

TEST(OwnSounds, HaveNoClicks) {
    for (const auto sound :
         {OwnSound::Message, OwnSound::IncomingCall, OwnSound::Calling, OwnSound::Declined}) {
        const auto source = make_sound(sound);
        Samples samples;
        while (source->read(samples)) {
        }
        // The length is in milliseconds: 250 ms would be 250 * 48'000 / 1000 = 12'000 samples.
        const auto expected = static_cast<std::size_t>(length_of(sound).count()) * sound_rate / 1000;
        EXPECT_EQ(samples.size(), expected) << name_of(sound);
        // There is silence before and after it.
        int last = 0, highest_step = 0, highest = 0;
        // Makes the step from the last sample down to silence count as well. For the first sample,
        // last = 0 does the same.
        samples.push_back(0);
        for (const int sample : samples) {
            highest_step = std::max(highest_step, std::abs(sample - last));
            highest = std::max(highest, std::abs(sample));
            last = sample;
        }
        EXPECT_LT(highest_step, 3500) << name_of(sound);
        EXPECT_GT(highest, 3000) << name_of(sound);
        // A peak at the limit would mean that the sound may be clipped.
        EXPECT_LT(highest, 32767) << name_of(sound);
        // The last sample of the sound itself is at size() - 2, behind it is the added zero.
        EXPECT_LT(std::abs(samples[0]) + std::abs(samples[samples.size() - 2]), 10) << name_of(sound);
    }
}

} // namespace
} // namespace velmo
