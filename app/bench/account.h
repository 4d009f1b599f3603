#pragma once
#include <filesystem>

namespace velmo::bench {

/// Where the account is, beside this program. It stays for the next time.
std::filesystem::path account_folder();

/// Keeps this program and those that it starts away from the user's keys and settings.
void use_folder_of_its_own();

/// Makes the account if there is none yet. It opens on its largest chat.
void make_account();

} // namespace velmo::bench
