#include "messenger/engine/sending.h"
#include "messenger/notes/session.h"
#include "messenger/records/conversations.h"
#include "person.h"

namespace velmo {

/// Stored notes need these, but not here.
std::int64_t conversations::credible_time(std::int64_t time) { return time; }
sqlite::Result<void> queue_envelope(sqlite::Connection&, const std::vector<AccountId>&, const Envelope&,
                                    const std::optional<std::string>&) {
    return {};
}

namespace mixed {
namespace {

using namespace notes;

class Newer final : public Person {
public:
    using Person::Person;

    bool is_open() const override { return m_is_open; }
    std::u16string text() override { return m_session->note().text.units(); }
    void open() override {
        m_is_open = true;
        send(m_session->join());
    }
    void leave() override {
        if (!std::exchange(m_is_open, false))
            return;
        send(m_session->leave());
        publish();
        save();
    }
    void edit(const TextOp& op) override {
        m_session->take_edit();
        Session::Frames frames;
        if (!m_session->edit(op, frames))
            std::abort();
        send_all(frames);
        save_soon();
    }
    void take_copy(const std::string& writer, const Envelope& copy) override {
        m_mailbox[writer] = copy;
        fetch();
    }

private:
    void on_link() override {
        fetch();
        if (m_is_open)
            send(m_session->join());
        else
            publish();
    }
    void on_lost_link() override { m_session->disconnect(); }
    void forget() override {
        m_is_open = false;
        m_session = std::make_shared<Session>(pad, m_stored);
    }
    void on_frame(const json::Object& frame) override { follow(m_session->on_frame(frame, name)); }
    void follow(const Session::Outcome& outcome) {
        send_all(outcome.frames);
        if (outcome.joins_later)
            m_world.after(3000, [this, session = m_session] {
                if (session == m_session && m_is_open && !session->joining() && !session->connected())
                    send(session->join());
            });
        if (outcome.text)
            save_soon();
    }
    void send_all(const Session::Frames& frames) {
        for (const auto& frame : frames)
            send(frame);
    }

    void save() { m_stored = m_session->note(); }
    void save_soon() {
        m_world.after(800, [this, session = m_session] {
            if (session == m_session)
                save();
        });
    }

    void publish() {
        if (!is_linked() || m_is_open || !m_session->note().unsent)
            return;
        const auto copy = m_session->publish(empty_copy());
        save();
        send_to_all(copy);
    }
    void fetch() {
        soon([this] {
            if (m_mailbox.empty())
                return;
            for (const auto& [writer, copy] : std::exchange(m_mailbox, {})) {
                follow(m_session->take_copy(copy));
                m_world.tell("    {} takes {}'s copy {} {} -> {}", name, writer,
                             shown(textop::string_to_utf16(*copy.text)), copy.state.value_or(""),
                             shown(text()));
            }
            save();
            m_world.after(1000 + static_cast<std::int64_t>(m_world.below(3000)), [this] { publish(); });
        });
    }

    bool m_is_open = false;
    StoredNote m_stored;
    std::shared_ptr<Session> m_session = std::make_shared<Session>(pad, m_stored);
    std::map<std::string, Envelope> m_mailbox; ///< on the server, by their writers
};

} // namespace

std::unique_ptr<Person> newer(World& world, server::Pads& pads, Person::Others& all, std::string name) {
    return std::make_unique<Newer>(world, pads, all, std::move(name));
}

} // namespace mixed
} // namespace velmo
