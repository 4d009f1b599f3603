#include "core/status.h"

#include "core/record_reader.h"
#include "core/record_writer.h"

#include <algorithm>
#include <array>

namespace velmo {

namespace {

constexpr std::array<std::string_view, 4> state_words = {"online", "idle", "dnd", "invisible"};

} // namespace

std::string_view word_of(StatusState state) { return state_words[static_cast<std::size_t>(state)]; }

std::optional<StatusState> status_state_of(std::string_view word) {
    auto known = std::ranges::find(state_words, word);
    if (known == state_words.end())
        return std::nullopt;
    return static_cast<StatusState>(known - state_words.begin());
}

MyStatus MyStatus::at(std::int64_t time) const {
    auto status = *this;
    if (state_until && *state_until <= time) {
        status.state = StatusState::Online;
        status.state_until.reset();
    }
    if (text_until && *text_until <= time) {
        status.text.reset();
        status.emoji.reset();
        status.text_until.reset();
    }
    return status;
}

std::optional<PeerStatus> MyStatus::for_peers(StatusState automatic, std::int64_t time) const {
    auto status = at(time);
    if (status.state == StatusState::Invisible)
        return std::nullopt;
    return PeerStatus{.state = status.state == StatusState::Online ? automatic : status.state,
                      .text = std::move(status.text),
                      .emoji = std::move(status.emoji),
                      .text_until = status.text_until};
}

std::string MyStatus::to_json() const { return write_record<RecordForm::Wire>(*this); }

MyStatus MyStatus::from_json(std::string_view json) {
    MyStatus status;
    return read_record(json, status) ? status : MyStatus();
}

Envelope status_envelope(const PeerStatus& status) {
    auto envelope = Envelope::make(EnvelopeType::Status);
    envelope.state = word_of(status.state);
    envelope.text = status.text;
    envelope.emoji = status.emoji;
    envelope.until = status.text_until;
    return envelope;
}

} // namespace velmo
