#pragma once
#include "platform/files.h"

#include <filesystem>
#include <string>

namespace velmo {

/// The right to a data folder: one running program at a time has it, and loses it when it ends in any way.
class Instance {
public:
    /// Makes the folder when there is none. The error says EWOULDBLOCK when another velmo has the folder.
    static FileResult<Instance> take(const std::filesystem::path& folder);

    /// Where later starts ask this one to come forward (see ShowPort). Empty when there is no port to be had:
    /// velmo works without it.
    Descriptor take_show_port() { return std::move(m_show_port); }

private:
    Instance(Descriptor lock, Descriptor show_port);

    Descriptor m_lock;
    Descriptor m_show_port;
};

/// Asks the velmo that has the folder to come forward. With the token that the desktop gave to this program,
/// if any, it may.
void call_running_instance(const std::filesystem::path& folder, const std::string& activation_token);

} // namespace velmo
