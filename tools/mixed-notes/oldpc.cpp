#include "person.h"
#include "messenger/notes/session.h"
#include "messenger/notes/stored_note.h"
#undef NDEBUG
#include <cassert>
namespace velmo::mixed {
using namespace velmo::notes;
namespace {
class PC final : public Person {
public:
    PC(World& world, server::Pads& pads, Others& all, std::string name)
        : m_world(world), m_pads(pads), m_all(all), m_name(name) { this->name = name; is_older = true; }


    bool is_open() const override { return m_open != nullptr; }
    const StoredNote& stored() const { return m_stored; }
    std::u16string text() override {
        if (!m_open) return m_stored.text;
        m_open->take_edit();
        return m_open->text();
    }
    void open() override {
        m_open = std::make_shared<Session>(pad, m_stored.text, m_stored.known);
        m_open->set_unsent(m_stored.unsent);
        send(m_open->join());
    }
    void close() override {
        if (!m_open)
            return;
        m_open->leave();
        send({{"t", "pad-leave"}, {"pad", pad}});
        save();
        m_open.reset();
        if (m_stored.unsent)
            publish();
    }
    void write(const std::u16string& now) override { /*OLDDUMP*/ if (std::getenv("DUMP")) std::printf("%ld OLD %s writes %s\n", m_world.now(), m_name.c_str(), json::write(textop::utf16_to_string(now)).c_str());
        Session::Frames frames;
        m_open->take_edit();
        assert(m_open->edit(textop::diff(m_open->text(), now), frames));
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
    void kill() override {
        m_open.reset();
        disconnect();
        running = false;
    }

private:
    struct Copy {
        std::string writer;
        Envelope envelope;
    };
    bool is_linked() const { return online && running; }
    std::int64_t way() { return 1 + static_cast<std::int64_t>(m_world.dice() % 12); }

    void connect() {
        m_world.after(20, [this, link = ++m_link] {
            if (link != m_link || !is_linked())
                return;
            fetch();
            if (m_open)
                send(m_open->join());
            else
                take_copies();
        });
    }
    void disconnect() {
        ++m_link;
        m_pads.leave_all(*this);
        if (m_open) {
            m_open->disconnect();
            save_soon();
        }
    }

    /// Frames arrive in their order, or with the link not at all.
    void on_its_way(std::int64_t& last, std::function<void()> arrive) {
        last = std::max(last, m_world.now() + way());
        m_world.after(last - m_world.now(), [this, link = m_link, arrive = std::move(arrive)] {
            if (link == m_link && is_linked())
                arrive();
        });
    }
    void send(const json::Object& frame) {
        if (is_linked())
            on_its_way(m_last_up, [this, frame] { m_pads.receive(*this, m_name, frame); });
    }
    void send_all(const Session::Frames& frames) {
        for (const auto& frame : frames)
            send(frame);
    }
    void send_text(std::string frame) override {
        on_its_way(m_last_down, [this, frame = std::move(frame)] {
            if (m_open)
                receive(json::parse_object(frame).value());
        });
    }
    void receive(const json::Object& frame) {
        const auto arrived = arrival(frame);
        if (!arrived) {
            const bool comes_or_goes = frame.text("t") == "pad-people";
            if (comes_or_goes)
                m_open->note_known();
            auto outcome = m_open->take(frame, m_name);
            if (const auto meeting = std::move(outcome.meeting))
                outcome = m_open->settle(*meeting, merge(*meeting));
            if (comes_or_goes)
                m_open->note_known();
            return follow(outcome);
        }
        merge_copies();
        m_open->note_known();
        const auto versions = m_open->versions(*arrived);
        follow(m_open->load(versions, *arrived, merge(versions, *arrived), m_name));
    }
    void follow(const Session::Outcome& outcome) {
        using Join = Session::Outcome::Join;
        send_all(outcome.frames);
        if (outcome.join == Join::Now)
            send(m_open->join());
        else if (outcome.join != Join::No)
            m_world.after(outcome.join == Join::Soon ? 1000 : 3000, [this, note = m_open] {
                if (note == m_open && !note->joining() && !note->connected())
                    send(note->join());
            });
        if (outcome.text)
            save_soon();
        if (m_open->unsent())
            for (const auto& newcomer : outcome.newcomers)
                deliver(newcomer, copy_for_newcomer(empty_copy(), {.text = m_open->text(),
                                                                   .known = m_open->known(),
                                                                   .common = m_stored.common}));
    }

    void save_soon() {
        m_world.after(800, [this, note = m_open] {
            if (note == m_open)
                save();
        });
    }
    void save() {
        m_open->note_known();
        m_stored.text = m_open->text();
        m_stored.known = m_open->known();
        m_stored.unsent = m_open->unsent();
    }

    Envelope empty_copy() const {
        auto copy = Envelope::make(EnvelopeType::Note);
        copy.ts = m_world.now();
        return copy;
    }
    void publish() {
        if (!is_linked())
            return;
        const auto copy = notes::publish(empty_copy(), m_stored);
        for (const auto& other : m_all)
            if (other.get() != this)
                deliver(other->name, copy);
    }
    void deliver(const std::string& account, const Envelope& copy) {
        (*std::ranges::find(m_all, account, [](const auto& pc) { return pc->name; }))->take(m_name, copy);
    }
public:
    void take(const std::string& writer, const Envelope& copy) override {
        auto known = Envelope::from_json(bytes_of(copy.to_json())).value();
        m_mailbox.push_back({writer, known});
        fetch();
    }
private:
    void fetch() {
        if (is_linked())
            m_world.after(way(), [this, link = m_link] {
                if (link != m_link || m_mailbox.empty())
                    return;
                for (auto& copy : std::exchange(m_mailbox, {})) {
                    std::erase_if(m_copies, [&](const Copy& older) { return older.writer == copy.writer; });
                    m_copies.push_back(std::move(copy));
                }
                const bool is_there = m_open && m_open->connected();
                m_world.after(!is_there ? 0 : m_open->is_first() ? 1000 : 4000, [this] { take_copies(); });
            });
    }
    void take_copies() {
        if (!running)
            return;
        merge_copies();
        if (!m_open && m_stored.unsent)
            m_world.after(1000 + m_world.dice() % 3000, [this] {
                if (running && !m_open && m_stored.unsent)
                    publish();
            });
    }
    void merge_copies() {
        for (const auto& copy : std::exchange(m_copies, {})) {
            if (m_open)
                save();
            const auto before = m_stored.text;
            m_stored = with_copy(m_stored, copy.envelope);
            if (!m_open)
                continue;
            m_open->set_known(m_stored.known);
            m_open->set_unsent(m_stored.unsent);
            follow(m_open->take_in(before, diff(before, m_stored.text)));
        }
    }

    std::string own_address() const override { return {}; }
    std::size_t backlog() const override { return 0; }
    void cut() override {}
    void abandon() override {}

    World& m_world;
    server::Pads& m_pads;
    Others& m_all;
    const std::string m_name;
    int m_link = 0;
    std::int64_t m_last_up = 0, m_last_down = 0;
    std::shared_ptr<Session> m_open;
    StoredNote m_stored;
    std::deque<Copy> m_mailbox; ///< on the server
    std::deque<Copy> m_copies;  ///< that wait to be merged
};


}
std::unique_ptr<Person> older(World& world, server::Pads& pads, Person::Others& all, std::string name) { return std::make_unique<PC>(world, pads, all, name); }
}
