#pragma once
#include <algorithm>
#include <atomic>
#include <fstream>
#include <string>
#include <string_view>
#include <thread>

namespace velmo::bench {

/// One figure about this process's memory, in MB: "Pss:", "Anonymous:" and so on.
inline double memory(std::string_view figure) {
    std::ifstream file("/proc/self/smaps_rollup");
    for (std::string line; std::getline(file, line);)
        if (line.starts_with(figure))
            return std::stod(line.substr(figure.size())) / 1024;
    return 0;
}

/// Measures the peak of this process's additional memory from now on.
class PeakMemory {
public:
    PeakMemory() : m_watch([this](const std::stop_token& stop) { watch(stop); }) {}
    double growth() const { return m_peak - m_start; }

private:
    static double now() { return memory("Pss:"); }
    void watch(const std::stop_token& stop) {
        for (; !stop.stop_requested(); std::this_thread::sleep_for(std::chrono::milliseconds(20)))
            m_peak = std::max(m_peak.load(), now());
    }

    const double m_start = now();
    std::atomic<double> m_peak = m_start;
    std::jthread m_watch;
};

} // namespace velmo::bench
