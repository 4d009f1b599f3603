/*
 * Starts several clients as child processes, lets them talk in one call and checks what each of
 * them hears and sees. Everybody sends a tone of their own, so that a frequency in the played
 * sound tells who is heard. A velmo client is this same program, started again with only the test
 * `CallMember`: it reads commands from its standard input and prints facts as lines of JSON, which
 * `Ears` derives from the sound and `Eyes` from the state of the call. `LargeCallTest` starts the
 * clients, sends the commands and waits for matching facts.
 */
#include "core/base64url.h"
#include "messenger/call_media.h"
#include "messenger/calls.h"
#include "messenger/messenger.h"
#include "messenger/own_account.h"
#include "messenger/subscription.h"
#include "platform/sound/microphone.h"
#include "platform/sound/tests/test_sounds.h"
#include "platform/tests/network.h"
#include "platform/tests/temporary_folder.h"
#include "rtc/signaling.h"
#include "rtc/sound.h"
#include "server/media/tests/official/official_member.h"
#include "server/server.h"
#include "store/store.h"

#include <boost/asio/thread_pool.hpp>
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <future>
#include <iostream>
#include <set>

/// People with different clients in one server call. Each runs in a separate process, because a process can
/// only tell what it plays itself.
namespace velmo {
namespace {

using test::OfficialMember;
using test::Witness;
using Fact = json::Object;

// The tones in hertz; `Shared` is the one that belongs to shared sound. A new pitch must also be
// added to the list in `Ears::play`, or nobody will report it. The strings "300" and
// `"hertz":1000` in the test below repeat the values of `Official` and `Eve`.
enum Pitch { Official = 300, Ada = 380, Ben = 520, Shared = 660, Cleo = 800, Eve = 1000 };

// Prints one object per line, since the readers split the log at line ends. Standard output is
// buffered when it isn't a terminal, so without the flush a fact could stay unseen while the test
// waits for it.
void say(const Fact& fact) {
    fmt::print("{}\n", json::write(fact));
    std::fflush(stdout);
}

/// Reports which participants' tones start and stop being played.
class Ears : public rtc::Speaker {
    // Samples of the two ears alternate, starting with the left. They are collected until there is
    // a tenth of a second for each ear, then measured for every pitch and thrown away.
    bool play(std::span<const std::int16_t> samples) override {
        for (std::size_t i = 0; i < samples.size(); ++i)
            (i % 2 ? m_right : m_left).push_back(samples[i]);
        if (m_left.size() >= sound_rate / 10) {
            for (const int pitch : {Official, Ada, Ben, Shared, Cleo, Eve})
                hear(pitch, share_of(pitch, m_left), share_of(pitch, m_right));
            m_left.clear();
            m_right.clear();
        }
        return false; // at normal speed
    }

    // A tone counts as heard from its first audible piece, but as missing only after ten silent
    // pieces in a row, about one second. Nine silent pieces followed by an audible one set the
    // count back to 0 and report nothing.
    void hear(int pitch, double left, double right) {
        constexpr double audible = 2000;
        auto& missed = m_missed[pitch];
        if (std::max(left, right) < audible) {
            // On a busy machine, the sound may be interrupted for a moment.
            if (missed && ++*missed == 10) {
                missed.reset();
                say({{"t", "misses"}, {"hertz", pitch}});
            }
            return;
        }
        // Which ears hear the tone is decided once, when it starts. With 6000 on the left, 4000 on
        // the right means "both", while 2500 is less than half and means "left".
        if (!missed)
            say({{"t", "hears"}, {"hertz", pitch}, {"ears", right > left / 2 ? "both" : "left"}});
        missed = 0;
    }

    Samples m_left, m_right;
    /// Consecutive pieces without the tone; nothing: it can't be heard.
    std::map<int, std::optional<int>> m_missed;
};

/// Reports what somebody sees of the call whenever it changes.
class Eyes {
public:
    explicit Eyes(const Messenger& messenger) : m_messenger(messenger), m_events(messenger.subscribe()) {}

    // Called again and again. It gathers all that is true now as lines of JSON and prints those
    // that weren't true last time. A fact that ends is dropped silently, and printed anew if it
    // comes back; only people who leave get a report of their own.
    void look() {
        const auto call = views::call(m_messenger);
        const auto members = call ? call->members : std::vector<CallMember>();
        // A caption carries just the speaker's peer ID, so the name is looked up among the
        // members. The events are drained even without a call, and captions of unknown peers are
        // passed over.
        while (const auto event = m_events->next())
            if (const auto* caption = std::get_if<events::Caption>(&*event))
                for (const auto& member : members)
                    if (member.peer == caption->peer)
                        say({{"t", "reads"}, {"who", member.name}, {"text", caption->text}});
        std::set<std::string> facts;
        if (call && !call->own_peer.empty())
            facts.insert(json::write(Fact{{"t", "joined"}, {"peer", call->own_peer}}));
        for (const auto& member : members) {
            facts.insert(json::write(Fact{{"t", member.mic ? "can hear" : "muted"}, {"who", member.name}}));
            // The size is part of the fact, so a picture that changes its resolution is reported
            // again.
            for (const auto kind : {VideoKind::Camera, VideoKind::Screen})
                if (const auto video = views::call_video(m_messenger, member.peer, kind))
                    if (const auto picture = video->newer_than(0, {}))
                        facts.insert(json::write(
                            Fact{{"t", "sees"},
                                 {"who", member.name},
                                 {"what", kind == VideoKind::Camera ? "camera" : "screen"},
                                 {"size", fmt::format("{}x{}", picture->width, picture->height)}}));
        }
        for (const auto& fact : facts)
            if (!m_facts.contains(fact))
                fmt::print("{}\n", fact);
        // People are compared by name, so everybody in a call needs a different one. When the call
        // itself ends, `names` is empty and all who were there are reported as having left.
        std::set<std::string> names;
        for (const auto& member : members)
            names.insert(member.name);
        for (const auto& name : m_names)
            if (!names.contains(name))
                say({{"t", "left"}, {"who", name}});
        std::fflush(stdout);
        m_facts = std::move(facts);
        m_names = std::move(names);
    }

private:
    const Messenger& m_messenger;
    const std::unique_ptr<Subscription> m_events;
    std::set<std::string> m_facts, m_names;
};

// Carries out one command, waits for it to finish and returns whether it succeeded. Any word that
// isn't a command is taken for the link of a call to join, so a misspelt command shows up as a
// failed attempt to join.
bool follow(Messenger& self, const std::string& word) {
    if (word == "open") {
        const bool opened = operations::start_link_call(self).wait().has_value();
        say({{"t", "opened"}, {"link", views::call(self)->link}});
        return opened;
    }
    if (word == "film" || word == "dark")
        return operations::set_camera(self, word == "film").wait().has_value();
    if (word == "screen")
        return operations::share_screen(self, "test:pattern", ScreenQuality{1280, 15}).wait().has_value();
    if (word == "close")
        return operations::stop_sharing_screen(self).wait().has_value();
    if (word == "sound")
        return operations::share_sound(self).wait().has_value();
    if (word == "mute" || word == "unmute")
        return operations::set_microphone(self, word == "unmute").wait().has_value();
    if (word == "leave")
        return operations::leave_call(self).wait().has_value();
    return operations::join_link_call(self, word).wait().has_value();
}

/// A messenger as a witness. It reads where its account is, who it is, and then what to do.
TEST(CallMember, DISABLED_TakesPart) {
    std::string server, folder, name;
    float pitch = 0;
    // Without these four values on standard input, for instance when somebody runs all disabled
    // tests by hand, there is nothing to do.
    if (!(std::cin >> server >> folder >> name >> pitch))
        GTEST_SKIP();
    // Tone and speaker are set before there is a messenger, so that its calls find them in place
    // from the start.
    use_test_tone(pitch);
    rtc::set_speaker(std::make_shared<Ears>());
    const auto self =
        Messenger::open(Store::open(folder + "/velmo.db", Secret<32>::random()).value(), server).value();
    ASSERT_TRUE(operations::set_name(*self, name).wait());
    self->start();
    ASSERT_TRUE(soon([&] { return self->link_state() == LinkState::Online; }));
    // Declared after `self`, so it is stopped and joined before the messenger that `Eyes` refers
    // to is destroyed.
    const std::jthread watching([&](const std::stop_token& stop) {
        for (Eyes eyes(*self); !stop.stop_requested(); std::this_thread::sleep_for(100ms))
            eyes.look();
    });
    // Each command is finished before the next is read. The process takes part until its standard
    // input is closed.
    for (std::string word; std::cin >> word;)
        EXPECT_TRUE(follow(*self, word)) << word;
}

struct LargeCallTest : testing::Test {
    // Joining the pool waits until it has no more work. The connections in `places` run on it, so
    // they have to go first.
    ~LargeCallTest() override {
        places.clear();
        pool.join();
    }

    /// Somebody who uses velmo.
    Witness person(const std::string& name, int pitch) const {
        std::filesystem::create_directory(folder.path() / name);
        // The second argument becomes the standard input of the child, in the order in which
        // `CallMember` reads it. The values are separated by spaces, so neither the folder nor the
        // name may contain one.
        return Witness(
            {"/proc/self/exe", "--gtest_also_run_disabled_tests", "--gtest_filter=CallMember.*"},
            fmt::format("{} {} {} {}", server->url(), (folder.path() / name).native(), name, pitch));
    }
    /// Somebody who uses LiveKit's client, with the permissions that everybody needs.
    OfficialMember::Options invite(const Room& room, int hertz) {
        // Enters the room through velmo's signaling to obtain the address and token for the media
        // server. The promise is shared because the callback outlives this function: the
        // connection stays in `places`. The pitch also serves as the name, which is why velmo's
        // users see this guest as "300".
        const auto invited = std::make_shared<std::promise<rtc::room_event::MediaRoom>>();
        places.push_back(std::make_unique<rtc::Signaling>(
            pool.get_executor(), server->url(), room, rtc::random_id(),
            [invited](const rtc::RoomEvent& event, std::size_t) {
                if (const auto* media = std::get_if<rtc::room_event::MediaRoom>(&event))
                    invited->set_value(*media);
            },
            rtc::JoinOptions{.name = fmt::to_string(hertz), .media_server = true}));
        const auto [url, token, is_host] = invited->get_future().get();
        return {.url = url,
                .token = token,
                .key = b64url(room.media_key.view()),
                .hertz = hertz,
                .width = 320,
                .height = 180};
    }

    TemporaryFolder folder;
    // Declared after the folder that holds its data, so the server is gone before the folder is
    // deleted.
    std::unique_ptr<Server> server = Server::start({.data = folder.path()}).value();
    boost::asio::thread_pool pool{1};
    std::vector<std::unique_ptr<rtc::Signaling>> places;
};

/// Waits until this is somebody's latest report about a tone. On a busy machine it comes and goes.
bool comes_to(const char* what, Pitch pitch, Witness& person) {
    // Reads the whole log anew and lets the last line about this pitch decide. After "hears",
    // "misses", "hears", the answer for "hears" is yes and for "misses" no. If it isn't so yet,
    // the loop waits for another report about the pitch and gives up when none comes.
    const auto is_so = [&] {
        std::optional<Fact> last;
        std::istringstream lines(person.log());
        for (std::string line; std::getline(lines, line);)
            if (auto fact = json::parse_object(line); fact && fact->integer("hertz") == pitch)
                last = std::move(*fact);
        return last && last->text("t") == what;
    };
    while (!is_so())
        if (!person.notices({{"hertz", pitch}}))
            return false;
    return true;
}
bool hears(Pitch pitch, Witness& person) { return comes_to("hears", pitch, person); }
bool misses(Pitch pitch, Witness& person) { return comes_to("misses", pitch, person); }

/// At full or half size: a busy machine receives the smaller picture.
Witness::Fits sees(const std::string& who, const std::string& what, int width, int height) {
    return [=](const Fact& fact) {
        const auto size = fact.text("size");
        return fact.text("t") == "sees" && fact.text("who") == who && fact.text("what") == what &&
               (size == fmt::format("{}x{}", width, height) ||
                size == fmt::format("{}x{}", width / 2, height / 2));
    };
}

/// Whether the last report of somebody on LiveKit's client says that they hear a track.
bool hears_something(const std::string& log) {
    // Keeps the latest pitch for each person and track, where 0 stands for silence. If Ada's
    // microphone was last at 0 but her shared sound at 660, something is still heard.
    std::map<std::string, std::int64_t> heard;
    std::istringstream lines(log);
    for (std::string line; std::getline(lines, line);)
        if (const auto fact = json::parse_object(line); fact && fact->text("t") == "hears")
            heard[fmt::format("{} {}", *fact->text("who"), *fact->text("what"))] = *fact->integer("hertz");
    return std::ranges::any_of(heard, [](const auto& track) { return track.second != 0; });
}

TEST_F(LargeCallTest, PeopleOnDifferentClientsHearAndSeeEachOther) {
    if (!has_network())
        GTEST_SKIP() << "LiveKit's client needs more of a network than loopback";
    auto ada = person("Ada", Ada), ben = person("Ben", Ben), cleo = person("Cleo", Cleo);
    ada.tell("open");
    const auto opened = ada.notices({{"t", "opened"}});
    ASSERT_TRUE(opened) << ada.log();
    const auto link = std::string(opened->text("link").value());
    for (auto* guest : {&ben, &cleo})
        guest->tell(link);
    const auto room = parse_room_link(link).value();
    // Kept apart from the client, because the same invitation is used again when this guest
    // returns near the end.
    const auto invitation = invite(room, Official);
    std::optional<OfficialMember> official(invitation);
    // Eve is let into the room like anybody else but holds a different media key. She may learn
    // who comes and goes, yet must not see or hear anything, nor be heard.
    auto with_another_secret = invite(room, Eve);
    with_another_secret.key = b64url(Secret<32>::random().view());
    OfficialMember eve(with_another_secret);

    const std::vector<std::tuple<Witness*, std::string, Pitch>> people = {
        {&ada, "Ada", Ada}, {&ben, "Ben", Ben}, {&cleo, "Cleo", Cleo}};
    std::map<std::string, std::string> peers;
    for (const auto& [person, name, pitch] : people) {
        const auto joined = person->knows({{"t", "joined"}});
        ASSERT_TRUE(joined) << person->log();
        peers[name] = joined->text("peer").value();
    }

    // LiveKit's client reports people by peer ID, velmo's by name. The IDs are those of the first
    // time each person joined.
    const auto id_of = [&](const std::string& name) { return peers.at(name); };
    for (const auto& [person, own_name, own_pitch] : people) {
        EXPECT_TRUE(hears(Official, *person)) << person->log();
        EXPECT_TRUE(official->knows(
            {{"t", "hears"}, {"who", id_of(own_name)}, {"what", "mic"}, {"hertz", own_pitch}}))
            << official->log();
        // Everybody is checked against everybody else; the comparison skips the person's own tone.
        for (const auto& [other, name, pitch] : people)
            EXPECT_TRUE(other == person || hears(pitch, *person)) << person->log();
    }
    // One after the other, since a busy machine can't film with all of them at once.
    for (const auto& [person, own_name, own_pitch] : people) {
        EXPECT_TRUE(person->knows(sees("300", "camera", 320, 180))) << person->log();
        person->tell("film");
        for (const auto& [other, name, pitch] : people)
            EXPECT_TRUE(other == person || other->knows(sees(own_name, "camera", 640, 480))) << other->log();
        EXPECT_TRUE(official->knows(sees(id_of(own_name), "camera", 640, 480))) << official->log();
        person->tell("dark");
    }
    ada.tell("screen");
    for (auto* person : {&ben, &cleo})
        EXPECT_TRUE(person->knows(sees("Ada", "screen", 1280, 720))) << person->log();
    EXPECT_TRUE(official->knows(sees(id_of("Ada"), "screen", 1280, 720))) << official->log();
    ada.tell("close");
    // Only LiveKit's client can be asked this, as `Eyes` says nothing when a picture ends.
    EXPECT_TRUE(official->notices({{"t", "gone"}, {"who", id_of("Ada")}, {"what", "screen"}}))
        << official->log();
    // Sharing must also work a second time, after the first track has been taken away.
    ada.tell("screen");
    EXPECT_TRUE(official->notices(sees(id_of("Ada"), "screen", 1280, 720))) << official->log();

    // Both kinds of client notice changes.
    cleo.tell("mute");
    EXPECT_TRUE(misses(Cleo, ada)) << ada.log();
    EXPECT_TRUE(ada.knows({{"t", "muted"}, {"who", "Cleo"}})) << ada.log();
    EXPECT_TRUE(official->knows({{"t", "muted"}, {"who", id_of("Cleo")}, {"what", "mic"}}))
        << official->log();
    cleo.tell("sound");
    // The shared tone is on the left side alone, so this also shows that shared sound stays stereo
    // on its way to velmo's clients.
    EXPECT_TRUE(ada.notices({{"t", "hears"}, {"hertz", Shared}, {"ears", "left"}})) << ada.log();
    // Their client plays all sound in mono.
    EXPECT_TRUE(official->knows(
        {{"t", "hears"}, {"who", id_of("Cleo")}, {"what", "screen-sound"}, {"hertz", Shared}}))
        << official->log();
    // Sends the caption as raw data from the other client; Ben's `Eyes` has to match it to a
    // member to report the name.
    official->tell(R"(say {"t":"caption","n":1,"text":"hello","final":true})");
    EXPECT_TRUE(ben.notices({{"t", "reads"}, {"who", "300"}, {"text", "hello"}})) << ben.log();

    cleo.tell("leave");
    EXPECT_TRUE(ada.notices({{"t", "left"}, {"who", "Cleo"}})) << ada.log();
    EXPECT_TRUE(official->notices({{"t", "left"}, {"who", id_of("Cleo")}})) << official->log();
    cleo.tell(link);
    EXPECT_TRUE(hears(Cleo, ada)) << ada.log();
    // Identified by pitch alone, because `id_of` still returns the ID from before Cleo left.
    EXPECT_TRUE(official->notices({{"t", "hears"}, {"what", "mic"}, {"hertz", Cleo}})) << official->log();
    official->tell("leave");
    EXPECT_TRUE(misses(Official, ada)) << ada.log();
    EXPECT_TRUE(ada.knows({{"t", "left"}, {"who", "300"}})) << ada.log();
    // Destroys the client that has left and starts a new one with the same token and key.
    official.emplace(invitation);
    EXPECT_TRUE(hears(Official, ada)) << ada.log();

    // Eve was there the whole time. Her client plays some noise before it notices that it can't open a sound
    // device.
    EXPECT_TRUE(eve.knows({{"t", "left"}, {"who", id_of("Cleo")}})) << eve.log();
    // Each round waits for one more report of silence. The loop ends when the latest report on
    // every track is 0, and the test fails if the reports stop before that.
    while (hears_something(eve.log()))
        ASSERT_TRUE(eve.notices({{"t", "hears"}, {"hertz", 0}})) << eve.log();
    EXPECT_FALSE(eve.log().contains(R"("t":"sees")")) << eve.log();
    // Searches the complete logs, so even a brief moment of Eve's tone would count.
    for (const auto* person : {&ada, &ben, &cleo})
        EXPECT_FALSE(person->log().contains(R"("hertz":1000)")) << "Eve is heard: " << person->log();
}

} // namespace
} // namespace velmo
