#include "person.h"
#include "messenger/notes/session.h"
namespace velmo::mixed {
using namespace velmo::notes;
namespace {
class PC final : public Person {
public:
    /// An older program knows nothing about names.
    PC(World& world, server::Pads& pads, Others& all, std::string name, bool is_older)
        : m_world(world), m_pads(pads), m_all(all), m_name(name) { this->name = name; this->is_older = is_older;
        m_session->set_next_name(new_name());
    }


    bool is_open() const override { return m_is_open; }
    std::u16string text() override { return m_session->note().text.units(); }
    void open() override {
        m_is_open = true;
        if (const auto next = std::exchange(m_next, std::nullopt))
            m_session->set_next_name(*next);
        send(m_session->join());
    }
    void close() override {
        if (!std::exchange(m_is_open, false))
            return;
        m_session->disconnect();
        send({{"t", "pad-leave"}, {"pad", pad}});
        m_next = m_session->give_up_next_name();
        tell();
        save();
    }
    void write(const std::u16string& now) override {
        m_session->take_edit();
        Session::Frames frames;
        // exact, as in the window: words are inserted and deleted whole
        const auto old = text();
        auto [start, end] = textop::common_ends(old, now);
        auto sp = [](char16_t c) { return c == ' ' || c == '\n'; };
        for (std::size_t k = 0; k <= start; ++k) {
            const auto at = start - k; // slide left
            const auto e = end + k;
            if (at + e > old.size() && at + e > now.size()) break;
            if (old.substr(0, at) != now.substr(0, at) || old.substr(old.size() - e) != now.substr(now.size() - e)) break;
            const auto& longer = old.size() > now.size() ? old : now;
            const auto gone = longer.substr(at, longer.size() - at - e);
            if (!gone.empty() && (at == 0 || sp(longer[at - 1]) || sp(gone[0])) && (e == 0 || sp(gone.back()) || sp(longer[longer.size() - e]))) { start = at; end = e; break; }
        }
        TextOp op; op.retain(start); op.insert(std::u16string_view(now).substr(start, now.size() - start - end)); op.remove(old.size() - start - end); op.retain(end);
        if (!m_session->edit(op, frames)) std::abort();
        if (std::getenv("DUMP")) std::printf("%ld %s %s -> %s\n", m_world.now(), m_name.c_str(), json::write(*op.to_json()).c_str(), json::write(textop::utf16_to_string(text())).c_str());
        send_all(frames);
        save_soon();
    }
    void set_link(bool is_on) override {
        online = is_on;
        is_on ? connect() : disconnect();
    }
    void start() override {
        running = true;
        connect();
    }
    /// What wasn't stored is gone.
    void kill() override {
        running = m_is_open = false;
        disconnect();
        m_session = std::make_shared<Session>(pad, m_stored);
        m_session->set_next_name(new_name());
    }

    void take(const std::string& writer, const Envelope& copy) override { m_mailbox[writer] = copy; fetch(); }
private:
    /// The same ones whenever a history is played.
    LetterName new_name() const { return {.writer = 1 + m_world.dice(), .count = 1}; }
    bool is_linked() const { return online && running; }
    std::int64_t way() { return 1 + static_cast<std::int64_t>(m_world.below(12)); }

    void connect() {
        m_world.after(20, [this, link = ++m_link] {
            if (link != m_link || !is_linked())
                return;
            fetch();
            if (m_is_open)
                send(m_session->join());
            else
                tell();
        });
    }
    void disconnect() {
        ++m_link;
        m_pads.leave_all(*this);
        m_session->disconnect();
    }

    /// Frames arrive in their order, or with the link not at all.
    void on_its_way(std::int64_t& last, std::function<void()> arrive) {
        last = std::max(last, m_world.now() + way());
        m_world.after(last - m_world.now(), [this, link = m_link, arrive = std::move(arrive)] {
            if (link == m_link && is_linked())
                arrive();
        });
    }
    json::Object understood(const json::Object& frame) const {
        json::Object rest;
        for (const auto& [key, value] : frame.members())
            if (key != "runs" || !is_older)
                rest.set(key, value);
        return rest;
    }
    void send(const json::Object& frame) {
        if (is_linked())
            on_its_way(m_last_up, [this, frame = understood(frame)] { m_pads.receive(*this, m_name, frame); });
    }
    void send_all(const Session::Frames& frames) {
        for (const auto& frame : frames)
            send(frame);
    }
    void send_text(std::string frame) override {
        on_its_way(m_last_down, [this, frame = std::move(frame)] {
            if (m_is_open)
                if (std::getenv("DUMP")) std::printf("  %ld %s gets %s\n", m_world.now(), m_name.c_str(), frame.substr(0,260).c_str()), follow(m_session->take(understood(json::parse_object(frame).value()), m_name)), std::printf("     -> %s\n", json::write(textop::utf16_to_string(text())).c_str()); else follow(m_session->take(understood(json::parse_object(frame).value()), m_name));
        });
    }
    void follow(const Session::Outcome& outcome) {
        using Join = Session::Outcome::Join;
        send_all(outcome.frames);
        if (outcome.join == Join::Now)
            send(m_session->join());
        else if (outcome.join == Join::Later)
            m_world.after(3000, [this, session = m_session] {
                if (session == m_session && m_is_open && !session->joining() && !session->connected())
                    send(session->join());
            });
        if (outcome.text)
            save_soon();
    }

    void save_soon() {
        m_world.after(800, [this, session = m_session] {
            if (session == m_session)
                save();
        });
    }
    void save() { m_stored = m_session->note(); }

    void tell() {
        if (!is_linked() || m_is_open || !m_session->note().unsent)
            return;
        auto copy = Envelope::make(EnvelopeType::Note);
        copy.ts = m_world.now();
        copy = m_session->publish(copy);
        save();
        if (is_older)
            copy.ids.reset();
        for (const auto& other : m_all)
            if (other.get() != this) {
                other->take(m_name, copy);
            }
    }
    void fetch() {
        if (is_linked())
            m_world.after(way(), [this, link = m_link] {
                if (link != m_link || m_mailbox.empty())
                    return;
                for (auto& [writer, copy] : std::exchange(m_mailbox, {})) {
                    if (is_older)
                        copy.ids.reset();
                    follow(m_session->take_copy(copy)); if (std::getenv("DUMP")) std::printf("  %ld %s takes copy %s state %s ids %d -> %s\n", m_world.now(), m_name.c_str(), json::write(*copy.text).c_str(), copy.state.value_or("none").c_str(), copy.ids.has_value(), json::write(textop::utf16_to_string(text())).c_str());
                }
                save();
                m_world.after(1000 + static_cast<std::int64_t>(m_world.below(3000)), [this] { tell(); });
            });
    }

    std::string own_address() const override { return {}; }
    std::size_t backlog() const override { return 0; }
    void cut() override {}
    void abandon() override {}

    World& m_world;
    server::Pads& m_pads;
    Others& m_all;
    const std::string m_name;
    bool m_is_open = false;
    int m_link = 0;
    std::int64_t m_last_up = 0, m_last_down = 0;
    StoredNote m_stored;
    std::shared_ptr<Session> m_session = std::make_shared<Session>(pad, StoredNote());
    std::optional<LetterName> m_next;
    std::map<std::string, Envelope> m_mailbox; ///< on the server, by their writers
};


}
std::unique_ptr<Person> newer(World& world, server::Pads& pads, Person::Others& all, std::string name) { return std::make_unique<PC>(world, pads, all, name, false); }
}
