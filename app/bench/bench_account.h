#pragma once
#include "messenger/samples/sample_account.h"

#include <filesystem>
#include <functional>
#include <string>
#include <string_view>

namespace velmo::bench {

/// The folder of the account, beside this program. It is kept for the next time.
std::filesystem::path account_folder();

/// Keeps this program and its child processes away from the user's keys and settings.
void use_folder_of_its_own();

/// Creates an account in a folder if there is none yet, and prints that with the given title. It opens on its
/// first chat, to which more can be added.
void make_account_once(const std::filesystem::path& folder, std::string_view title,
                       const samples::AccountSize& size,
                       const std::function<void(Store& store, const std::string& chat)>& add_more);

/// Creates the account if there is none yet. It opens on its largest chat.
void make_account();

} // namespace velmo::bench
