#include "core/json.h"
#include "messenger/records/contact_requests.h"
#include "store/store.h"

#include <algorithm>

namespace velmo::contacts {
namespace {

constexpr std::string_view key = "passes";
constexpr std::int64_t admits_for_ms = 10LL * 60 * 1000;
constexpr std::int64_t counts_for_ms = 30LL * 24 * 60 * 60 * 1000; // after the ten minutes
constexpr std::size_t most_passes = 50;

std::optional<Pass> read_pass(const json::Value& value) {
    const auto* members = value.as_object();
    if (!members)
        return std::nullopt;
    const auto intro = members->text("intro");
    const auto until = members->integer("until");
    const auto used = members->flag("used");
    if (!intro || !until || !used)
        return std::nullopt;
    return Pass{.intro = std::string(*intro), .until = *until, .used = *used};
}

} // namespace

bool Pass::counts_at(std::int64_t time) const { return time - until < counts_for_ms; }

sqlite::Result<std::vector<Pass>> load_passes(sqlite::Connection& db) {
    std::vector<Pass> passes;
    const auto stored = TRY(Store::get_meta(db, key));
    const auto list = json::parse(text_of(stored.value_or(Bytes())));
    if (!list || !list->as_array())
        return passes;
    for (const auto& value : *list->as_array()) {
        auto pass = read_pass(value);
        if (!pass)
            return std::vector<Pass>();
        passes.push_back(std::move(*pass));
    }
    return passes;
}

sqlite::Result<void> save_passes(sqlite::Connection& db, const std::vector<Pass>& passes) {
    json::Array list;
    for (const auto& pass : passes)
        list.emplace_back(json::Object{{"intro", pass.intro}, {"until", pass.until}, {"used", pass.used}});
    return Store::set_meta(db, key, bytes_of(json::write(list)));
}

sqlite::Result<void> add_pass(sqlite::Connection& db, std::string intro, std::int64_t now) {
    auto passes = TRY(load_passes(db));
    std::erase_if(passes, [&](const Pass& pass) { return !pass.counts_at(now); });
    passes.push_back({.intro = std::move(intro), .until = now + admits_for_ms});
    if (passes.size() > most_passes)
        passes.erase(passes.begin(), passes.end() - most_passes);
    return save_passes(db, passes);
}

} // namespace velmo::contacts
