#include "platform/file_io.h"
#include "selftest/run.h"

#include <fmt/format.h>

#include <array>
#include <cstdlib>

namespace velmo::selftest {
namespace {

namespace fs = std::filesystem;

std::string duration_text(std::optional<double> ms) {
    if (!ms)
        return {};
    return *ms < 10 ? fmt::format("{:.1f} ms", *ms) : fmt::format("{:.0f} ms", *ms);
}

std::expected<fs::path, std::string> write(const std::string& text, const fs::path& folder) {
    auto file = folder / "velmo-selftest.txt";
    auto written = files::create_private_folder(folder);
    if (written)
        written = files::replace(file, bytes_of(text));
    if (!written)
        return std::unexpected(written.error().text());
    return file;
}

/// Returns the path even if the folder doesn't exist; the standard library's function would fail.
fs::path temporary_folder() {
    const char* chosen = std::getenv("TMPDIR");
    return chosen && *chosen ? chosen : "/tmp";
}

/// The report of a run that ended without one.
SelfTestReport broken_off() {
    SelfTestReport report;
    report.checks.add("self-test", Outcome::Fail, {}, "it stopped");
    return report;
}

} // namespace

std::string headline() {
    return fmt::format("velmo {} ({} build) for {}", VELMO_VERSION, VELMO_BUILD, VELMO_SYSTEM);
}

std::string text_of(const SelfTestReport& report) {
    constexpr std::array words{"OK  ", "FAIL", "SKIP"};
    const auto& checks = report.checks;
    auto text = fmt::format("{}\nvelmo self-test, {} (engine {})\n{} OK, {} FAIL, {} SKIP\n", headline(),
                            report.when, report.engine, checks.count(Outcome::Ok),
                            checks.count(Outcome::Fail), checks.count(Outcome::Skip));
    for (const auto& check : checks.all())
        text += fmt::format("{}  {:<26} {:>9}  {}\n", words[static_cast<std::size_t>(check.outcome)],
                            check.name, duration_text(check.took_ms), check.detail);
    return text;
}

SelfTestSummary worker(const std::string& server, const fs::path& data_folder) {
    SelfTestReport report;
    try {
        report = run(temporary_folder(), server);
    } catch (const std::exception&) {
        report = broken_off();
    }
    auto text = text_of(report);
    auto written = write(text, data_folder);
    return {std::move(text), std::move(written), report.checks.count(Outcome::Fail),
            report.checks.all().size()};
}

SelfTestSummary stopped() {
    return {headline() + "\nThe self-test stopped before it was done.\n", std::unexpected("nothing to write"),
            1, 0};
}

} // namespace velmo::selftest
