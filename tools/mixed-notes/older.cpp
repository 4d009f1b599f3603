#include "messenger/notes/session.h"
#include "messenger/notes/stored_note.h"
#include "person.h"

#include <deque>

/// This is compiled with the headers of the older program, in which `notes` has another name.
namespace velmo::mixed {
namespace {

using namespace notes;

class Older final : public Person {
public:
    Older(World& world, server::Pads& pads, Others& all, std::string name)
        : Person(world, pads, all, std::move(name)) {}

    bool is_open() const override { return m_open != nullptr; }
    std::u16string text() override {
        if (!m_open)
            return m_stored.text;
        m_open->take_edit();
        return m_open->text();
    }
    void open() override {
        m_open = std::make_shared<Session>(pad, m_stored.text, m_stored.known);
        m_open->set_unsent(m_stored.unsent);
        send(m_open->join());
    }
    void leave() override {
        if (!m_open)
            return;
        m_open->leave();
        send({{"t", "pad-leave"}, {"pad", pad}});
        save();
        m_open.reset();
        publish();
    }
    void edit(const TextOp& op) override {
        m_open->take_edit();
        Session::Frames frames;
        if (!m_open->edit(op, frames))
            std::abort();
        send_all(frames);
        save_soon();
    }
    /// It passes over fields that it doesn't know.
    void take_copy(const std::string& writer, const Envelope& copy) override {
        m_mailbox.push_back({writer, Envelope::from_json(bytes_of(copy.to_json())).value()});
        fetch();
    }

private:
    struct Copy {
        std::string writer;
        Envelope envelope;
    };

    void on_link() override {
        fetch();
        if (m_open)
            send(m_open->join());
        else
            merge_copies_and_answer();
    }
    void on_lost_link() override {
        if (!m_open)
            return;
        m_open->disconnect();
        save_soon();
    }
    void forget() override { m_open.reset(); }
    void on_frame(const json::Object& frame) override {
        const auto arrived = arrival(frame);
        if (arrived) {
            merge_copies();
            m_open->mark_known();
            const auto versions = m_open->versions(*arrived);
            return follow(m_open->load(versions, *arrived, merge(versions, *arrived), name));
        }
        const bool comes_or_goes = frame.text("t") == "pad-people";
        if (comes_or_goes)
            m_open->mark_known();
        auto outcome = m_open->on_frame(frame, name);
        if (const auto meeting = std::move(outcome.meeting))
            outcome = m_open->settle(*meeting, merge(*meeting));
        if (comes_or_goes)
            m_open->mark_known();
        follow(outcome);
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
        if (!m_open->unsent())
            return;
        const StoredNote note{.text = m_open->text(), .known = m_open->known(), .common = m_stored.common};
        for (const auto& newcomer : outcome.newcomers)
            for (const auto& other : m_all)
                if (other->name == newcomer)
                    other->take_copy(name, copy_for_newcomer(empty_copy(), note));
    }
    void send_all(const Session::Frames& frames) {
        for (const auto& frame : frames)
            send(frame);
    }

    void save() {
        m_open->mark_known();
        m_stored.text = m_open->text();
        m_stored.known = m_open->known();
        m_stored.unsent = m_open->unsent();
    }
    void save_soon() {
        m_world.after(800, [this, note = m_open] {
            if (note && note == m_open)
                save();
        });
    }

    void publish() {
        if (is_linked() && m_stored.unsent)
            send_to_all(notes::publish(empty_copy(), m_stored));
    }
    void fetch() {
        soon([this] {
            if (m_mailbox.empty())
                return;
            for (auto& copy : std::exchange(m_mailbox, {})) {
                std::erase_if(m_copies, [&](const Copy& older) { return older.writer == copy.writer; });
                m_copies.push_back(std::move(copy));
            }
            const bool is_there = m_open && m_open->connected();
            m_world.after(!is_there            ? 0
                          : m_open->is_first() ? 1000
                                               : 4000,
                          [this] { merge_copies_and_answer(); });
        });
    }
    void merge_copies_and_answer() {
        if (!is_running)
            return;
        merge_copies();
        if (!m_open && m_stored.unsent)
            m_world.after(1000 + static_cast<std::int64_t>(m_world.below(3000)), [this] {
                if (is_running && !m_open)
                    publish();
            });
    }
    void merge_copies() {
        for (const auto& [writer, copy] : std::exchange(m_copies, {})) {
            if (m_open)
                save();
            const auto before = m_stored.text;
            m_stored = with_copy(m_stored, copy);
            m_world.tell("    {} (older) takes {}'s copy {} {} -> {}", name, writer,
                         shown(textop::string_to_utf16(*copy.text)), copy.state.value_or(""),
                         shown(m_stored.text));
            if (!m_open)
                continue;
            m_open->set_known(m_stored.known);
            m_open->set_unsent(m_stored.unsent);
            follow(m_open->take_in(before, diff(before, m_stored.text)));
        }
    }

    std::shared_ptr<Session> m_open;
    StoredNote m_stored;
    std::deque<Copy> m_mailbox; ///< on the server
    std::deque<Copy> m_copies;  ///< that wait to be merged
};

} // namespace

std::unique_ptr<Person> older(World& world, server::Pads& pads, Person::Others& all, std::string name) {
    return std::make_unique<Older>(world, pads, all, std::move(name));
}

} // namespace velmo::mixed
