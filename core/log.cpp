#include "core/log.h"

#include "core/log_silence.h"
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
std::atomic<int> silences = 0;

Sink& open_sink() {
    auto* chosen = current.load();
    return chosen ? *chosen : standard_error();
}

class ProgramAlone final : public Sink {
public:
    bool wants(Level level, std::string_view target) const override {
        return target == "velmo" && open_sink().wants(level, target);
    }
    void write(Level level, std::string_view target, std::string_view text) override {
        open_sink().write(level, target, text);
    }
};

} // namespace

Silence::Silence() { ++silences; }
Silence::~Silence() { --silences; }

void set_sink(Sink& sink) { current = &sink; }

Sink& sink() {
    static ProgramAlone program_alone;
    return silences > 0 ? program_alone : open_sink();
}

} // namespace velmo::log
