#include "core/log.h"

#include "core/print.h"

#include <atomic>

namespace velmo::log {
namespace {

class StandardError final : public Sink {
public:
    bool wants(Level level, std::string_view) const override { return level <= Level::Warn; }
    void write(Level, std::string_view target, std::string_view text) override {
        print(stderr, "{}: {}\n", target, text);
    }
};

Sink& standard_error() {
    static StandardError sink;
    return sink;
}

std::atomic<Sink*> current = nullptr;

} // namespace

void set_sink(Sink& sink) { current = &sink; }

Sink& sink() {
    auto* chosen = current.load();
    return chosen ? *chosen : standard_error();
}

} // namespace velmo::log
