#pragma once
#include "core/base64url.h"
#include "core/envelope.h"
#include "core/text_op.h"
#include "server/pads.h"

#include <fmt/format.h>

#include <array>
#include <functional>
#include <map>
#include <memory>
#include <random>
#include <string>
#include <vector>

namespace velmo::mixed {

inline const std::string pad = b64url(std::array<unsigned char, 32>{});

/// Time, which passes at once, and chance, which is the same whenever a history is played.
class World {
public:
    std::mt19937 dice;
    bool is_told = false; ///< prints what happens

    explicit World(unsigned seed) : dice(seed) {}
    std::int64_t now() const { return m_now; }
    std::size_t below(std::size_t limit) { return dice() % limit; }
    void after(std::int64_t pause, std::function<void()> step) {
        m_steps.emplace(std::pair(m_now + pause, ++m_count), std::move(step));
    }
    void pass(std::int64_t time) {
        const auto end = m_now + time;
        while (!m_steps.empty() && m_steps.begin()->first.first <= end) {
            const auto next = m_steps.extract(m_steps.begin());
            m_now = next.key().first;
            next.mapped()();
        }
        m_now = end;
    }
    template <class... Values> void tell(fmt::format_string<Values...> format, Values&&... values) const {
        if (is_told)
            fmt::print("{} {}\n", m_now, fmt::format(format, std::forward<Values>(values)...));
    }

private:
    std::int64_t m_now = 1'000'000;
    std::int64_t m_count = 0;
    std::map<std::pair<std::int64_t, std::int64_t>, std::function<void()>> m_steps;
};

/// On a single line.
inline std::string shown(std::u16string_view text) {
    auto line = textop::utf16_to_string(text);
    std::ranges::replace(line, '\n', '/');
    return line;
}

/// Somebody who writes in the note, and their link to the server. What the program does beside that in
/// threads, timers and rows is only as much as the histories need.
class Person : public server::Connection {
public:
    using Others = std::vector<std::unique_ptr<Person>>;
    Person(World& world, server::Pads& pads, Others& all, std::string name)
        : name(std::move(name)), m_world(world), m_pads(pads), m_all(all) {}

    const std::string name;
    bool is_online = true, is_running = true;

    virtual bool is_open() const = 0;
    virtual std::u16string text() = 0;
    virtual void open() = 0;
    virtual void leave() = 0;
    virtual void edit(const TextOp& op) = 0;
    virtual void take_copy(const std::string& writer, const Envelope& copy) = 0;

    void start() {
        is_running = true;
        connect();
    }
    /// What wasn't stored is gone.
    void kill() {
        is_running = false;
        disconnect();
        forget();
    }
    void set_online(bool is_on) {
        is_online = is_on;
        is_on ? connect() : disconnect();
    }

protected:
    virtual void on_link() = 0;
    virtual void on_lost_link() = 0;
    virtual void on_frame(const json::Object& frame) = 0;
    virtual void forget() = 0;

    bool is_linked() const { return is_online && is_running; }
    /// Does something that takes as long as a way to the server, if the link lasts.
    void soon(std::function<void()> step) { after_link(way(), std::move(step)); }
    void send(const json::Object& frame) {
        if (is_linked())
            in_order(m_last_up, [this, frame] { m_pads.receive(*this, name, frame); });
    }
    void send_to_all(const Envelope& copy) {
        for (const auto& other : m_all)
            if (other.get() != this)
                other->take_copy(name, copy);
    }
    Envelope empty_copy() const {
        auto copy = Envelope::make(EnvelopeType::Note);
        copy.ts = m_world.now();
        return copy;
    }

    World& m_world;
    server::Pads& m_pads;
    Others& m_all;

private:
    std::int64_t way() { return 1 + static_cast<std::int64_t>(m_world.below(12)); }
    void after_link(std::int64_t pause, std::function<void()> step) {
        m_world.after(pause, [this, link = m_link, step = std::move(step)] {
            if (link == m_link && is_linked())
                step();
        });
    }
    void connect() {
        ++m_link;
        after_link(20, [this] { on_link(); });
    }
    void disconnect() {
        ++m_link;
        m_pads.leave_all(*this);
        on_lost_link();
    }
    /// Frames arrive in their order, or with the link not at all.
    void in_order(std::int64_t& last, std::function<void()> arrive) {
        last = std::max(last, m_world.now() + way());
        after_link(last - m_world.now(), std::move(arrive));
    }

    void send_text(std::string text) override {
        in_order(m_last_down, [this, text = std::move(text)] {
            if (!is_open())
                return;
            on_frame(json::parse_object(text).value());
            m_world.tell("    {} gets {} -> {}", name, text, shown(this->text()));
        });
    }
    std::string own_address() const override { return {}; }
    std::size_t backlog() const override { return 0; }
    void close() override {}
    void cut() override {}
    void abandon() override {}

    int m_link = 0;
    std::int64_t m_last_up = 0, m_last_down = 0;
};

/// Somebody with today's program, and somebody with one that doesn't name letters.
std::unique_ptr<Person> newer(World& world, server::Pads& pads, Person::Others& all, std::string name);
std::unique_ptr<Person> older(World& world, server::Pads& pads, Person::Others& all, std::string name);

} // namespace velmo::mixed
