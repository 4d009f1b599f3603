#include "messenger/transfers/folder_copies.h"

#include "core/file_names.h"
#include "messenger/engine/state.h"
#include "messenger/transfers/folders.h"
#include "platform/file_io.h"

namespace velmo::copies {

namespace fs = std::filesystem;

namespace {

MessengerError failure(const FileError& error) { return StoreError(error); }

/// Writes the copy, which isn't in its final place yet.
awaitable<Result<FileReplacement>> write(std::shared_ptr<MessengerState> state, content::Source source,
                                         fs::path target) {
    auto copy = FileReplacement::create(target);
    if (!copy)
        co_return std::unexpected(failure(copy.error()));
    const auto written =
        co_await content::read_all(state, std::move(source), [&](ByteView block) -> Result<> {
            const auto added = copy->write(block);
            return added ? Result<>() : std::unexpected(failure(added.error()));
        });
    if (!written)
        co_return std::unexpected(written.error());
    co_return std::move(*copy);
}

} // namespace

awaitable<Result<fs::path>> put_into(std::shared_ptr<MessengerState> state, content::Source source,
                                     fs::path folder, std::string name,
                                     std::function<Result<>(const fs::path&)> note) {
    if (const auto made = files::create_private_folder(folder); !made)
        co_return std::unexpected(failure(made.error()));
    name = sanitize_file_name(received_file_name(name));
    std::optional<FileReplacement> copy;
    for (int number = 0;; ++number) {
        auto path = folder / numbered_name(name, number);
        const auto taken = files::exists(path);
        if (!taken)
            co_return std::unexpected(failure(taken.error()));
        if (*taken)
            continue;
        if (const auto noted = note ? note(path) : Result<>(); !noted)
            co_return std::unexpected(noted.error());
        if (!copy) {
            auto written = co_await write(state, source, path);
            if (!written)
                co_return std::unexpected(written.error());
            copy.emplace(std::move(*written));
        }
        // Flushing a large file takes a while.
        const auto placed = co_await on(state->workers, [&] { return copy->finish_as_new(path); });
        if (!placed)
            co_return std::unexpected(failure(placed.error()));
        if (*placed)
            co_return path;
    }
}

awaitable<Result<>> put_at(std::shared_ptr<MessengerState> state, content::Source source, fs::path target) {
    std::error_code error;
    if (!source.saved_copy().empty() && fs::equivalent(source.saved_copy(), target, error))
        co_return Result<>();
    auto copy = co_await write(state, std::move(source), target);
    if (!copy)
        co_return std::unexpected(copy.error());
    const auto placed = co_await on(state->workers, [&] { return copy->finish(); });
    co_return placed ? Result<>() : std::unexpected(failure(placed.error()));
}

} // namespace velmo::copies
