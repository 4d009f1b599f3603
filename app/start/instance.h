#pragma once
#include "platform/file_io.h"

#include <filesystem>
#include <string>

namespace velmo {

/// The exclusive right to a data folder. Only one running program has it, and loses it however it ends.
class Instance {
public:
    /// Creates the folder if there is none. The error is EWOULDBLOCK if another velmo is using the folder.
    static FileResult<Instance> acquire(const std::filesystem::path& folder);

    /// The socket on which later starts ask this velmo to come forward (see ShowPort). Empty if no port was
    /// available; velmo works without it.
    Descriptor take_show_port() { return std::move(m_show_port); }

private:
    Instance(Descriptor lock, Descriptor show_port);

    Descriptor m_lock;
    Descriptor m_show_port;
};

/// Asks the velmo that is using the folder to come forward. Some desktops allow that only with the activation
/// token that they gave to this program.
void call_running_instance(const std::filesystem::path& folder, const std::string& activation_token);

} // namespace velmo
