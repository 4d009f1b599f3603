#include "app/files/folder_packer.h"

#include "app/files/folder_archive.h"
#include "core/file_names.h"
#include "core/log.h"
#include "platform/file_io.h"

#include <QPromise>
#include <QString>

#include <cerrno>
#include <cstring>
#include <optional>

namespace velmo {

namespace fs = std::filesystem;

namespace {

constexpr auto component = "velmo::files";

fs::path place_in(const fs::path& account_folder) { return account_folder / "archives"; }

/// Makes a folder with a unique name, so that two archives may have the same name.
std::optional<fs::path> make_folder_in(const fs::path& place) {
    if (const auto made = files::create_private_folder(place); !made) {
        log::warn(component, "{}", made.error().text());
        return {};
    }
    auto name = (place / "XXXXXX").native();
    if (!::mkdtemp(name.data())) {
        log::warn(component, "can't make a folder for an archive: {}", std::strerror(errno));
        return {};
    }
    return name;
}

std::optional<fs::path> pack_into(const fs::path& place, const fs::path& folder, const std::stop_token& end) {
    const auto free = make_folder_in(place);
    if (!free)
        return {};
    auto name = (folder.has_filename() ? folder.filename() : folder.parent_path().filename()).native();
    if (name.empty())
        name = "Folder";
    // Writing appends to the file's name for a while, so it must be short.
    const auto unfinished = *free / "new";
    if (const auto packed = pack_folder(folder, name, unfinished, end); !packed) {
        log::warn(component, "can't pack a folder: {}", packed.error());
        return {};
    }
    auto archive = *free / numbered_name(name + ".zip");
    std::error_code error;
    fs::rename(unfinished, archive, error);
    if (error) {
        log::warn(component, "can't name an archive: {}", error.message());
        return {};
    }
    return archive;
}

} // namespace

FolderPacker::FolderPacker(const fs::path& account_folder) : m_place(place_in(account_folder)) {
    m_worker.setMaxThreadCount(1);
}

FolderPacker::~FolderPacker() { m_end.request_stop(); }

QFuture<std::vector<fs::path>> FolderPacker::pack(std::vector<fs::path> folders) {
    const auto promise = std::make_shared<QPromise<std::vector<fs::path>>>();
    promise->start();
    m_worker.start([promise, place = m_place, folders = std::move(folders), end = m_end.get_token()] {
        std::vector<fs::path> archives;
        for (const fs::path& folder : folders) {
            if (auto archive = pack_into(place, folder, end))
                archives.push_back(std::move(*archive));
        }
        promise->addResult(std::move(archives));
        promise->finish();
    });
    return promise->future();
}

void FolderPacker::clear(const fs::path& account_folder) {
    if (const auto emptied = files::remove_folder(place_in(account_folder)); !emptied)
        log::warn(component, "{}", emptied.error().text());
}

} // namespace velmo
