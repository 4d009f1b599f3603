#pragma once
#include "core/base64url.h"
#include "core/envelope.h"
#include "core/text_op.h"
#include "server/pads.h"
#include <array>
#include <deque>
#include <functional>
#include <map>
#include <random>
namespace velmo::mixed {
inline const std::string pad = b64url(std::array<unsigned char, 32>{});
class World {
public:
    std::mt19937 dice;

    explicit World(unsigned seed) : dice(seed) {}
    std::int64_t now() const { return m_now; }
    void after(std::int64_t pause, std::function<void()> step) {
        m_steps.emplace(std::pair(m_now + pause, ++m_count), std::move(step));
    }
    std::size_t below(std::size_t limit) { return dice() % limit; }
    void pass(std::int64_t time) {
        const auto end = m_now + time;
        while (!m_steps.empty() && m_steps.begin()->first.first <= end) {
            const auto next = m_steps.extract(m_steps.begin());
            m_now = next.key().first;
            next.mapped()();
        }
        m_now = end;
    }

private:
    std::int64_t m_now = 1'000'000;
    std::int64_t m_count = 0;
    std::map<std::pair<std::int64_t, std::int64_t>, std::function<void()>> m_steps;
};


struct Person : server::Connection {
    using Others = std::vector<std::unique_ptr<Person>>;
    bool online = true, running = true, is_older = false;
    std::string name;
    virtual bool is_open() const = 0;
    virtual std::u16string text() = 0;
    virtual void open() = 0;
    virtual void write(const std::u16string& now) = 0;
    virtual void set_link(bool is_on) = 0;
    virtual void start() = 0;
    virtual void kill() = 0;
    virtual void take(const std::string& writer, const Envelope& copy) = 0;
};
std::unique_ptr<Person> older(World& world, server::Pads& pads, Person::Others& all, std::string name);
std::unique_ptr<Person> newer(World& world, server::Pads& pads, Person::Others& all, std::string name);
}
