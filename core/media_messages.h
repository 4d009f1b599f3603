#pragma once
#include "core/protobuf.h"

#include <vector>

/// The messages between a participant of a call and the media server that hosts it: the part of LiveKit's
/// published protocol that calls need. Each participant has an "identity", which stays the same, and an id
/// for the current stay ("sid"). Everything they send is a track with an id of its own.
namespace velmo::media {

enum class TrackType : std::int32_t { Audio, Video, Data };
enum class TrackSource : std::int32_t { Unknown, Camera, Microphone, Screen, ScreenSound };
enum class Quality : std::int32_t { Low, Medium, High, Off };
enum class Encryption : std::int32_t { None, Gcm, Custom };
/// Which of a participant's two connections: the one they send on, or the one they receive on.
enum class Target : std::int32_t { Publisher, Subscriber };

/// One of the sizes that a video is sent in.
struct Layer {
    Quality quality{};
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    std::uint32_t bitrate = 0;
    std::uint32_t ssrc = 0;
    std::int32_t spatial_layer = 0;
    std::string rid{};
};
struct Codec {
    std::string mime;
    std::string parameters{};
};
struct TrackCodec {
    std::string mime;
    std::string mid{};
    std::string cid{};
    std::vector<Layer> layers{};
};
struct Track {
    std::string sid;
    TrackType type{};
    std::string name{};
    bool muted = false;
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    bool simulcast = false;
    bool disable_dtx = false;
    TrackSource source{};
    std::vector<Layer> layers{};
    std::string mime{};
    std::string mid{};
    std::vector<TrackCodec> codecs{};
    bool stereo = false;
    bool disable_red = false;
    Encryption encryption{};
    std::string stream{};
};
struct Permission {
    bool can_subscribe = false;
    bool can_publish = false;
    bool can_publish_data = false;
};
struct Participant {
    enum class State : std::int32_t { Joining, Joined, Active, Disconnected };
    std::string sid;
    std::string identity{};
    State state{};
    std::vector<Track> tracks{};
    std::int64_t joined_at = 0;
    std::string name{};
    std::uint32_t version = 0;
    std::optional<Permission> permission{};
    bool is_publisher = false;
    std::int32_t disconnect_reason = 0;
};
struct RoomInfo {
    std::string sid;
    std::string name{};
    std::uint32_t max_participants = 0;
    std::int64_t creation_time = 0;
    std::vector<Codec> enabled_codecs{};
    std::uint32_t num_participants = 0;
};
struct IceServer {
    std::vector<std::string> urls;
    std::string username{};
    std::string credential{};
};
struct ServerInfo {
    std::int32_t edition = 0;
    std::string version{};
    std::int32_t protocol = 0;
};

/// A session description.
struct Description {
    std::string type; ///< "offer" or "answer"
    std::string sdp;
    std::uint32_t id = 0; ///< an answer repeats the id of its offer
};
struct Offer : Description {};
struct Answer : Description {};
struct Trickle {
    std::string candidate; ///< a candidate as browsers write it, in JSON
    Target target{};
    bool final = false;
};
struct Mute {
    std::string sid;
    bool muted = false;
};
struct Leave {
    enum class Reason : std::int32_t {
        Unknown,
        ByClient,
        DuplicateIdentity,
        ServerShutdown,
        Removed,
        RoomDeleted,
        StateMismatch,
        JoinFailure,
    };
    /// What the client should do next.
    enum class Action : std::int32_t { Disconnect, Resume, Rejoin };
    bool can_reconnect = false;
    Reason reason{};
    Action action{};
};
struct Ping {
    std::int64_t timestamp = 0;
    std::int64_t round_trip = 0;
};
struct Pong {
    std::int64_t last_ping = 0;
    std::int64_t timestamp = 0;
};

struct SimulcastCodec {
    std::string codec;
    std::string cid{};
    std::vector<Layer> layers{};
};
struct AddTrack {
    std::string cid; ///< the client's own id for the track, also used in its description
    std::string name{};
    TrackType type{};
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    bool muted = false;
    bool disable_dtx = false;
    TrackSource source{};
    std::vector<Layer> layers{};
    std::vector<SimulcastCodec> codecs{};
    std::string sid{};
    bool stereo = false;
    bool disable_red = false;
    Encryption encryption{};
    std::string stream{};
    /// Only for our own server: the track is known already, and begins anew for the others.
    bool again = false;
};
struct ParticipantTracks {
    std::string participant;
    std::vector<std::string> tracks{};
};
struct Subscription {
    std::vector<std::string> tracks;
    bool subscribe = false;
    std::vector<ParticipantTracks> participant_tracks{};
};
/// How a participant wants to receive tracks.
struct TrackSettings {
    std::vector<std::string> tracks;
    bool disabled = false;
    Quality quality{};
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    std::uint32_t rate = 0;
};
struct UpdateSelf {
    std::string metadata{};
    std::string name{};
};

struct Join {
    std::optional<RoomInfo> room{};
    Participant participant{};
    std::vector<Participant> others{};
    std::string server_version{};
    std::vector<IceServer> ice_servers{};
    bool subscriber_primary = false;
    std::int32_t ping_timeout = 0;
    std::int32_t ping_interval = 0; ///< both in seconds
    std::optional<ServerInfo> server_info{};
    std::string unencrypted_trailer{}; ///< marks the end of frames that the server made itself
    std::vector<Codec> enabled_codecs{};
    bool fast_publish = false;
    /// Only our own server says so: the others don't see a muted screen, nor its sound, and a track can be
    /// announced again.
    bool hides_muted = false;
};
/// The answer to a participant who reconnects within the same stay.
struct Reconnect {
    std::vector<IceServer> ice_servers{};
    std::optional<ServerInfo> server_info{};
    std::uint32_t last_message = 0;
};
struct Update {
    std::vector<Participant> participants;
};
struct TrackPublished {
    std::string cid;
    Track track;
};
struct TrackUnpublished {
    std::string sid;
};
/// Somebody has started to receive the track.
struct TrackSubscribed {
    std::string sid;
};
struct Speaker {
    std::string sid;
    float level = 0;
    bool active = false;
};
struct Speakers {
    std::vector<Speaker> speakers;
};
struct SubscribedQuality {
    Quality quality{};
    bool enabled = false;
};
struct SubscribedCodec {
    std::string codec;
    std::vector<SubscribedQuality> qualities{};
};
/// Which sizes of a video are being watched by anybody.
struct SubscribedQualities {
    std::string track;
    std::vector<SubscribedQuality> qualities{};
    std::vector<SubscribedCodec> codecs{};
};

struct DataChannel {
    std::string label;
    std::uint32_t id = 0;
    Target target{};
};
/// What a reconnecting participant remembers of the stay.
struct SyncState {
    std::optional<Answer> answer{};
    std::optional<Subscription> subscription{};
    std::vector<TrackPublished> published{};
    std::vector<DataChannel> channels{};
    std::optional<Offer> offer{};
    std::vector<std::string> disabled{};
};

/// From a participant to the server.
struct Request {
    std::variant<std::monostate, Offer, Answer, Trickle, AddTrack, Mute, Subscription, TrackSettings, Leave,
                 SyncState, std::int64_t, UpdateSelf, Ping>
        content; ///< the number is the time in a ping of older clients
};
/// From the server to a participant.
struct Response {
    std::variant<std::monostate, Join, Answer, Offer, Trickle, Update, TrackPublished, Leave, Mute, Speakers,
                 SubscribedQualities, std::string, TrackUnpublished, std::int64_t, Reconnect, Pong,
                 TrackSubscribed>
        content; ///< the text is a new access token; the number is the time in an answer to an older ping
};

/// What participants send each other over the data channels "_reliable" and "_lossy".
struct UserData {
    std::string participant{};
    std::string payload{};
    std::optional<std::string> topic{};
    std::string identity{};
    std::optional<std::string> id{};
};
/// The server adds the sender by appending a second message to the bytes: if a field occurs twice, the last
/// one counts.
struct Data {
    std::int32_t kind = 0;
    std::string identity{};                  ///< the sender's, as the server knows it
    std::vector<std::string> destinations{}; ///< empty: for everybody
    std::optional<UserData> user{};
    std::uint32_t sequence = 0;
    std::string participant{}; ///< the sender's id
};

} // namespace velmo::media

namespace velmo::protobuf {

template <>
inline constexpr auto fields<media::Layer> = std::tuple{
    Field{1, &media::Layer::quality}, Field{2, &media::Layer::width}, Field{3, &media::Layer::height},
    Field{4, &media::Layer::bitrate}, Field{5, &media::Layer::ssrc},  Field{6, &media::Layer::spatial_layer},
    Field{7, &media::Layer::rid},
};
template <>
inline constexpr auto fields<media::Codec> =
    std::tuple{Field{1, &media::Codec::mime}, Field{2, &media::Codec::parameters}};
template <>
inline constexpr auto fields<media::TrackCodec> =
    std::tuple{Field{1, &media::TrackCodec::mime}, Field{2, &media::TrackCodec::mid},
               Field{3, &media::TrackCodec::cid}, Field{4, &media::TrackCodec::layers}};
template <>
inline constexpr auto fields<media::Track> = std::tuple{
    Field{1, &media::Track::sid},          Field{2, &media::Track::type},
    Field{3, &media::Track::name},         Field{4, &media::Track::muted},
    Field{5, &media::Track::width},        Field{6, &media::Track::height},
    Field{7, &media::Track::simulcast},    Field{8, &media::Track::disable_dtx},
    Field{9, &media::Track::source},       Field{10, &media::Track::layers},
    Field{11, &media::Track::mime},        Field{12, &media::Track::mid},
    Field{13, &media::Track::codecs},      Field{14, &media::Track::stereo},
    Field{15, &media::Track::disable_red}, Field{16, &media::Track::encryption},
    Field{17, &media::Track::stream},
};
template <>
inline constexpr auto fields<media::Permission> =
    std::tuple{Field{1, &media::Permission::can_subscribe}, Field{2, &media::Permission::can_publish},
               Field{3, &media::Permission::can_publish_data}};
template <>
inline constexpr auto fields<media::Participant> = std::tuple{
    Field{1, &media::Participant::sid},           Field{2, &media::Participant::identity},
    Field{3, &media::Participant::state},         Field{4, &media::Participant::tracks},
    Field{6, &media::Participant::joined_at},     Field{9, &media::Participant::name},
    Field{10, &media::Participant::version},      Field{11, &media::Participant::permission},
    Field{13, &media::Participant::is_publisher}, Field{16, &media::Participant::disconnect_reason},
};
template <>
inline constexpr auto fields<media::RoomInfo> = std::tuple{
    Field{1, &media::RoomInfo::sid},
    Field{2, &media::RoomInfo::name},
    Field{4, &media::RoomInfo::max_participants},
    Field{5, &media::RoomInfo::creation_time},
    Field{7, &media::RoomInfo::enabled_codecs},
    Field{9, &media::RoomInfo::num_participants},
};
template <>
inline constexpr auto fields<media::IceServer> =
    std::tuple{Field{1, &media::IceServer::urls}, Field{2, &media::IceServer::username},
               Field{3, &media::IceServer::credential}};
template <>
inline constexpr auto fields<media::ServerInfo> =
    std::tuple{Field{1, &media::ServerInfo::edition}, Field{2, &media::ServerInfo::version},
               Field{3, &media::ServerInfo::protocol}};
template <>
inline constexpr auto fields<media::Description> =
    std::tuple{Field{1, &media::Description::type}, Field{2, &media::Description::sdp},
               Field{3, &media::Description::id}};
template <> inline constexpr auto fields<media::Offer> = fields<media::Description>;
template <> inline constexpr auto fields<media::Answer> = fields<media::Description>;
template <>
inline constexpr auto fields<media::Trickle> =
    std::tuple{Field{1, &media::Trickle::candidate}, Field{2, &media::Trickle::target},
               Field{3, &media::Trickle::final}};
template <>
inline constexpr auto fields<media::Mute> =
    std::tuple{Field{1, &media::Mute::sid}, Field{2, &media::Mute::muted}};
template <>
inline constexpr auto fields<media::Leave> = std::tuple{
    Field{1, &media::Leave::can_reconnect}, Field{2, &media::Leave::reason}, Field{3, &media::Leave::action}};
template <>
inline constexpr auto fields<media::Ping> =
    std::tuple{Field{1, &media::Ping::timestamp}, Field{2, &media::Ping::round_trip}};
template <>
inline constexpr auto fields<media::Pong> =
    std::tuple{Field{1, &media::Pong::last_ping}, Field{2, &media::Pong::timestamp}};
template <>
inline constexpr auto fields<media::SimulcastCodec> =
    std::tuple{Field{1, &media::SimulcastCodec::codec}, Field{2, &media::SimulcastCodec::cid},
               Field{4, &media::SimulcastCodec::layers}};
template <>
inline constexpr auto fields<media::AddTrack> = std::tuple{
    Field{1, &media::AddTrack::cid},          Field{2, &media::AddTrack::name},
    Field{3, &media::AddTrack::type},         Field{4, &media::AddTrack::width},
    Field{5, &media::AddTrack::height},       Field{6, &media::AddTrack::muted},
    Field{7, &media::AddTrack::disable_dtx},  Field{8, &media::AddTrack::source},
    Field{9, &media::AddTrack::layers},       Field{10, &media::AddTrack::codecs},
    Field{11, &media::AddTrack::sid},         Field{12, &media::AddTrack::stereo},
    Field{13, &media::AddTrack::disable_red}, Field{14, &media::AddTrack::encryption},
    Field{15, &media::AddTrack::stream},      Field{1000, &media::AddTrack::again},
};
template <>
inline constexpr auto fields<media::ParticipantTracks> =
    std::tuple{Field{1, &media::ParticipantTracks::participant}, Field{2, &media::ParticipantTracks::tracks}};
template <>
inline constexpr auto fields<media::Subscription> =
    std::tuple{Field{1, &media::Subscription::tracks}, Field{2, &media::Subscription::subscribe},
               Field{3, &media::Subscription::participant_tracks}};
template <>
inline constexpr auto fields<media::TrackSettings> = std::tuple{
    Field{1, &media::TrackSettings::tracks},  Field{3, &media::TrackSettings::disabled},
    Field{4, &media::TrackSettings::quality}, Field{5, &media::TrackSettings::width},
    Field{6, &media::TrackSettings::height},  Field{7, &media::TrackSettings::rate},
};
template <>
inline constexpr auto fields<media::UpdateSelf> =
    std::tuple{Field{1, &media::UpdateSelf::metadata}, Field{2, &media::UpdateSelf::name}};
template <>
inline constexpr auto fields<media::Join> = std::tuple{
    Field{1, &media::Join::room},
    Field{2, &media::Join::participant},
    Field{3, &media::Join::others},
    Field{4, &media::Join::server_version},
    Field{5, &media::Join::ice_servers},
    Field{6, &media::Join::subscriber_primary},
    Field{10, &media::Join::ping_timeout},
    Field{11, &media::Join::ping_interval},
    Field{12, &media::Join::server_info},
    Field{13, &media::Join::unencrypted_trailer},
    Field{14, &media::Join::enabled_codecs},
    Field{15, &media::Join::fast_publish},
    Field{1000, &media::Join::hides_muted},
};
template <>
inline constexpr auto fields<media::Reconnect> =
    std::tuple{Field{1, &media::Reconnect::ice_servers}, Field{3, &media::Reconnect::server_info},
               Field{4, &media::Reconnect::last_message}};
template <> inline constexpr auto fields<media::Update> = std::tuple{Field{1, &media::Update::participants}};
template <>
inline constexpr auto fields<media::TrackPublished> =
    std::tuple{Field{1, &media::TrackPublished::cid}, Field{2, &media::TrackPublished::track}};
template <>
inline constexpr auto fields<media::TrackUnpublished> = std::tuple{Field{1, &media::TrackUnpublished::sid}};
template <>
inline constexpr auto fields<media::TrackSubscribed> = std::tuple{Field{1, &media::TrackSubscribed::sid}};
template <>
inline constexpr auto fields<media::Speaker> = std::tuple{
    Field{1, &media::Speaker::sid}, Field{2, &media::Speaker::level}, Field{3, &media::Speaker::active}};
template <> inline constexpr auto fields<media::Speakers> = std::tuple{Field{1, &media::Speakers::speakers}};
template <>
inline constexpr auto fields<media::SubscribedQuality> =
    std::tuple{Field{1, &media::SubscribedQuality::quality}, Field{2, &media::SubscribedQuality::enabled}};
template <>
inline constexpr auto fields<media::SubscribedCodec> =
    std::tuple{Field{1, &media::SubscribedCodec::codec}, Field{2, &media::SubscribedCodec::qualities}};
template <>
inline constexpr auto fields<media::SubscribedQualities> =
    std::tuple{Field{1, &media::SubscribedQualities::track}, Field{2, &media::SubscribedQualities::qualities},
               Field{3, &media::SubscribedQualities::codecs}};
template <>
inline constexpr auto fields<media::DataChannel> =
    std::tuple{Field{1, &media::DataChannel::label}, Field{2, &media::DataChannel::id},
               Field{3, &media::DataChannel::target}};
template <>
inline constexpr auto fields<media::SyncState> = std::tuple{
    Field{1, &media::SyncState::answer},    Field{2, &media::SyncState::subscription},
    Field{3, &media::SyncState::published}, Field{4, &media::SyncState::channels},
    Field{5, &media::SyncState::offer},     Field{6, &media::SyncState::disabled},
};
template <>
inline constexpr auto fields<media::Request> =
    std::tuple{Choice{&media::Request::content, std::array{1, 2, 3, 4, 5, 6, 7, 8, 12, 14, 15, 16}}};
template <>
inline constexpr auto fields<media::Response> = std::tuple{
    Choice{&media::Response::content, std::array{1, 2, 3, 4, 5, 6, 8, 9, 10, 14, 16, 17, 18, 19, 20, 23}}};
template <>
inline constexpr auto fields<media::UserData> = std::tuple{
    Field{1, &media::UserData::participant}, Field{2, &media::UserData::payload},
    Field{4, &media::UserData::topic},       Field{5, &media::UserData::identity},
    Field{8, &media::UserData::id},
};
template <>
inline constexpr auto fields<media::Data> = std::tuple{
    Field{1, &media::Data::kind},      Field{2, &media::Data::user},
    Field{4, &media::Data::identity},  Field{5, &media::Data::destinations},
    Field{16, &media::Data::sequence}, Field{17, &media::Data::participant},
};

} // namespace velmo::protobuf
