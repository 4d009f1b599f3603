#include "app/files/folder_archive.h"

#include <QString>
#include <fmt/format.h>

#include <algorithm>
#include <memory>
#include <sys/stat.h>
#include <vector>
#include <zip.h>

namespace velmo {

namespace fs = std::filesystem;

namespace {

/// 1 January 1980, the date of every entry: the archive doesn't reveal when the user changed a file.
constexpr zip_uint16_t first_day = 0x0021;
/// Files of this size need a newer form of the format, which some programs can't read.
constexpr std::uintmax_t too_large = 0xFFFFFFFF;

/// Converts the name to UTF-8, since the format takes nothing else.
std::string text_of_name(const fs::path& path) {
    return QString::fromStdString(path.filename().native()).toStdString();
}

class Archive {
public:
    explicit Archive(const fs::path& path) {
        int code = 0;
        m_zip = zip_open(path.c_str(), ZIP_CREATE | ZIP_EXCL, &code);
        if (!m_zip)
            m_failure = fmt::format("can't make {}: error {}", path.native(), code);
    }
    Archive(const Archive&) = delete;
    Archive& operator=(const Archive&) = delete;
    ~Archive() {
        if (m_zip)
            zip_discard(m_zip);
    }

    /// Reads the folders now, but the files only in `write()`.
    void add_tree(const fs::path& root, const std::string& name) {
        std::vector<Folder> waiting{{root, name}};
        while (!waiting.empty() && m_failure.empty()) {
            const Folder folder = std::move(waiting.back());
            waiting.pop_back();
            add_folder(folder, waiting);
        }
    }

    std::expected<void, std::string> write(const std::stop_token& end) {
        if (!m_failure.empty())
            return std::unexpected(m_failure);
        zip_register_cancel_callback_with_state(
            m_zip,
            [](zip_t*, void* token) {
                return int(static_cast<const std::stop_token*>(token)->stop_requested());
            },
            nullptr, const_cast<std::stop_token*>(&end));
        if (zip_close(m_zip) != 0)
            return std::unexpected(zip_strerror(m_zip));
        m_zip = nullptr;
        return {};
    }

private:
    struct Folder {
        fs::path path;
        std::string name; ///< in the archive
    };

    void add_folder(const Folder& folder, std::vector<Folder>& waiting) {
        std::error_code error;
        std::vector<fs::path> entries;
        for (fs::directory_iterator i(folder.path, error), end; !error && i != end; i.increment(error))
            entries.push_back(i->path());
        if (error)
            return fail("read", folder.path, error.message());
        const auto name = free_name(folder.name, "/");
        mark(zip_dir_add(m_zip, name.c_str(), ZIP_FL_ENC_UTF_8), S_IFDIR | 0755U);
        std::ranges::sort(entries);
        for (const fs::path& path : entries) {
            const auto kind = fs::symlink_status(path, error).type();
            if (kind == fs::file_type::directory)
                waiting.emplace_back(path, name + text_of_name(path));
            else if (kind == fs::file_type::regular)
                add_file(path, free_name(name + text_of_name(path)));
        }
    }

    void add_file(const fs::path& path, const std::string& name) {
        std::error_code error;
        if (fs::file_size(path, error) >= too_large && !error)
            return fail("pack", path, "it is too large");
        // Opened only when it is written, so that a large folder doesn't use up the file descriptors.
        auto* source = zip_source_file(m_zip, path.c_str(), 0, -1);
        const auto entry = source ? zip_file_add(m_zip, name.c_str(), source, ZIP_FL_ENC_UTF_8) : -1;
        if (entry < 0)
            zip_source_free(source);
        mark(entry, S_IFREG | 0644U);
    }

    void mark(zip_int64_t entry, std::uint32_t mode) {
        const auto index = static_cast<zip_uint64_t>(entry);
        if (entry < 0 ||
            zip_file_set_external_attributes(m_zip, index, 0, ZIP_OPSYS_UNIX, mode << 16U) != 0 ||
            zip_file_set_dostime(m_zip, index, 0, first_day, 0) != 0)
            m_failure = zip_strerror(m_zip);
    }

    /// Finds a name that isn't taken. Names that differ only in invalid UTF-8 become the same here.
    std::string free_name(const std::string& name, const char* end = "") const {
        const auto extension = fs::path(name).extension().native();
        const auto stem = name.substr(0, name.size() - extension.size());
        auto free = name + end;
        for (int number = 2; zip_name_locate(m_zip, free.c_str(), 0) >= 0; ++number)
            free = fmt::format("{} ({}){}{}", stem, number, extension, end);
        return free;
    }

    void fail(const char* tried, const fs::path& path, std::string_view reason) {
        m_failure = fmt::format("can't {} {}: {}", tried, path.native(), reason);
    }

    zip_t* m_zip;
    std::string m_failure;
};

} // namespace

std::expected<void, std::string> pack_folder(const fs::path& folder, const std::string& name,
                                             const fs::path& archive, const std::stop_token& end) {
    Archive packed(archive);
    packed.add_tree(folder, text_of_name(name));
    return packed.write(end);
}

} // namespace velmo
