#pragma once
#include "messenger/samples/account.h"

#include <filesystem>
#include <functional>
#include <string>
#include <string_view>

namespace velmo::bench {

/// Where the account is, beside this program. It stays for the next time.
std::filesystem::path account_folder();

/// Keeps this program and those that it starts away from the user's keys and settings.
void use_folder_of_its_own();

/// Makes an account in a folder if there is none yet, and says so with that title. It opens on its first
/// chat, which more can be put into.
void make_account_once(const std::filesystem::path& folder, std::string_view title,
                       const samples::AccountSize& size,
                       const std::function<void(Store& store, const std::string& chat)>& add_more);

/// Makes the account if there is none yet. It opens on its largest chat.
void make_account();

} // namespace velmo::bench
