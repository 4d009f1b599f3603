/*
 * Makes a uniquely named folder for its owner and removes it with its contents on destruction.
 */
#pragma once
#include "core/verify.h"

#include <cstdlib>
#include <filesystem>

namespace velmo {

/// A private folder that is deleted with the test.
class TemporaryFolder {
public:
    TemporaryFolder() {
        // mkdtemp overwrites the six X in place, so this string must be writable.
        auto name = (std::filesystem::temp_directory_path() / "velmo-test-XXXXXX").native();
        VERIFY(::mkdtemp(name.data()));
        m_path = name;
    }
    // A copy would delete the folder under the original.
    TemporaryFolder(const TemporaryFolder&) = delete;
    TemporaryFolder& operator=(const TemporaryFolder&) = delete;
    ~TemporaryFolder() {
        std::error_code ignored;
        std::filesystem::remove_all(m_path, ignored);
    }

    const std::filesystem::path& path() const { return m_path; }

private:
    std::filesystem::path m_path;
};

} // namespace velmo
