#include "app/model/report.h"

#include <cstdio>

namespace velmo {

void report(const json::Object& line) {
    const auto text = json::write(line) + '\n';
    std::fwrite(text.data(), 1, text.size(), stdout);
    std::fflush(stdout);
}

} // namespace velmo
