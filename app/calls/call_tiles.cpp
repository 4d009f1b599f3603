#include "app/calls/call_tiles.h"

#include "app/locale/texts.h"

namespace velmo {
namespace {

constexpr std::chrono::seconds caption_time{5};
constexpr qsizetype longest_caption = 300;

/// Clips a text to its last characters, without splitting one.
QString last_of(const QString& text) {
    const auto characters = text.toUcs4();
    const auto surplus = std::max<qsizetype>(characters.size() - longest_caption, 0);
    return QString::fromUcs4(reinterpret_cast<const char32_t*>(characters.data()) + surplus,
                             characters.size() - surplus);
}

QString name_of(const CallMember& member) {
    const QString name = one_line(member.name);
    return name.isEmpty() ? "Guest" : name;
}

} // namespace

CallTiles::CallTiles(QString account, QString name) : m_account(std::move(account)), m_name(std::move(name)) {
    m_caption_end.setSingleShot(true);
    connect(&m_caption_end, &QTimer::timeout, this, &CallTiles::show_voices);
}

void CallTiles::show_call(const Call& call) {
    m_own_peer = call.own_peer;
    std::vector<CallTile> tiles;
    CallTile own;
    own.peer = QString::fromStdString(call.own_peer);
    own.account = own.identity = m_account;
    own.name = "You";
    own.avatar_name = m_name;
    own.own = true;
    own.mic = call.mic;
    own.camera = call.camera;
    own.screen = call.shared_screen.has_value();
    own.sound = call.sound;
    m_voices[call.own_peer].speaking = call.speaking;
    tiles.push_back(std::move(own));
    for (const CallMember& member : call.members) {
        CallTile tile;
        tile.peer = QString::fromStdString(member.peer);
        tile.account = QString::fromStdString(member.account.value_or(""));
        tile.identity = tile.account.isEmpty() ? tile.peer : tile.account;
        tile.name = tile.avatar_name = name_of(member);
        tile.mic = member.mic;
        tile.camera = member.camera;
        tile.screen = member.screen;
        tile.sound = member.sound;
        tile.sound_app = one_line(member.sound_app.value_or(""));
        tile.volume = member.volume;
        tile.sound_volume = member.sound_volume;
        m_voices[member.peer].speaking = member.speaking;
        tiles.push_back(std::move(tile));
    }
    for (CallTile& tile : tiles) {
        tile.level = shown_level(tile.peer.toStdString(), tile.mic);
        tile.caption = caption_of(tile.peer.toStdString(), tile.mic);
    }
    show(std::move(tiles));
}

/// The level rises at once and falls slowly, so that the ring around a face doesn't flicker between words.
void CallTiles::on(const events::Levels& levels) {
    constexpr float while_speaking = 0.25F;
    constexpr double fall = 0.7;
    constexpr double silence = 0.03;
    for (auto& [peer, voice] : m_voices)
        voice.level = 0;
    for (const auto& [peer, level] : levels.peers)
        m_voices[peer].level = level;
    m_voices[m_own_peer].level = levels.own;
    for (auto& [peer, voice] : m_voices) {
        const double heard = std::max(voice.level, voice.speaking ? while_speaking : 0);
        voice.shown = heard >= voice.shown ? heard : voice.shown * fall;
        if (voice.shown < silence)
            voice.shown = 0;
    }
    show_voices();
}

void CallTiles::on(const events::Speaking& speaking) { m_voices[speaking.peer].speaking = speaking.on; }

void CallTiles::on(const events::Caption& caption) {
    if (caption.text.empty()) {
        m_captions.erase(caption.peer);
    } else {
        Words words{.text = last_of(QString::fromStdString(caption.text))};
        if (caption.final) {
            words.end = QDeadlineTimer(caption_time);
            m_caption_end.start(caption_time);
        }
        m_captions[caption.peer] = std::move(words);
    }
    show_voices();
}

const CallTile* CallTiles::find(const QString& peer) const {
    const auto found = std::ranges::find(rows(), peer, &CallTile::peer);
    return found == rows().end() ? nullptr : &*found;
}

double CallTiles::shown_level(const std::string& peer, bool mic) const {
    const auto voice = m_voices.find(peer);
    return mic && voice != m_voices.end() ? voice->second.shown : 0;
}

QString CallTiles::caption_of(const std::string& peer, bool mic) const {
    const auto words = m_captions.find(peer);
    if (!mic || words == m_captions.end() || (words->second.end && words->second.end->hasExpired()))
        return {};
    return words->second.text;
}

void CallTiles::show_voices() {
    for (std::size_t place = 0; place < rows().size(); ++place) {
        CallTile tile = rows()[place];
        tile.level = shown_level(tile.peer.toStdString(), tile.mic);
        tile.caption = caption_of(tile.peer.toStdString(), tile.mic);
        set(place, std::move(tile));
    }
}

} // namespace velmo
