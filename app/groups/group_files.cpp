#include "app/groups/group_files.h"

#include "app/locale/dates.h"
#include "app/locale/texts.h"

#include <algorithm>

namespace velmo {
namespace {

constexpr std::size_t most = 500;

QString heading_over(std::size_t files) { return QString("%1 file%2").arg(files).arg(files == 1 ? "" : "s"); }

} // namespace

QString GroupFileRow::line() const {
    const QString sender = message->mine ? "You"
                           : message->author_name.empty()
                               ? "Someone"
                               : in_its_own_direction(one_line(message->author_name));
    return QStringList{sender, locale::time_label(message->ts), format_size(message->file->size)}.join(" · ");
}

GroupFiles::GroupFiles() {
    m_pause.setSingleShot(true);
    m_pause.setInterval(std::chrono::milliseconds(300));
    connect(&m_pause, &QTimer::timeout, this, &GroupFiles::read);
}

void GroupFiles::follow(Group* group) {
    m_group = group;
    AppModel& app = *group->app();
    connect(&app, &AppModel::messagesChanged, this, [this](const QString& chat) {
        if (chat == m_group->chat())
            read_soon();
    });
    connect(&app, &AppModel::refreshed, this, &GroupFiles::read_soon);

    const auto refresh = [this](const auto& event) { this->refresh(event.file); };
    app.follow(this, [refresh](const events::FileDone& event) { refresh(event); });
    app.follow(this, [refresh](const events::FileFailed& event) { refresh(event); });
    app.follow(this, [refresh](const events::FileSaved& event) { refresh(event); });
    // Rows follow the progress themselves. Only a transfer that begins needs a refresh.
    app.follow(this, [this, refresh](const events::FileProgress& event) {
        if (!is_underway(event.file))
            refresh(event);
    });
    Q_EMIT followed();
    read();
}

/// Combines several changes into one read, since many messages arrive while the user catches up.
void GroupFiles::read_soon() {
    if (!m_pause.isActive())
        m_pause.start();
}

void GroupFiles::read() {
    auto messages =
        views::messages_with_files(m_group->app()->messenger(), m_group->chat().toStdString(), most);
    if (!messages)
        return;
    std::vector<GroupFileRow> rows;
    for (MessageEntry& message : *messages)
        rows.push_back({.message = std::make_shared<const MessageEntry>(std::move(message))});
    if (!rows.empty()) {
        rows.front().heading = heading_over(rows.size());
        rows.back().footnote = "Files that aren't here yet come from the members who are online.";
    }
    m_rows.show(std::move(rows));
}

void GroupFiles::refresh(std::string_view file) {
    const auto row =
        std::ranges::find(m_rows.rows(), file, [](const auto& row) { return row.message->file->id; });
    if (row == m_rows.rows().end())
        return;
    auto message = views::message(m_group->app()->messenger(), row->message->id);
    if (!message || !message->file)
        return;
    GroupFileRow next = *row;
    next.message = std::make_shared<const MessageEntry>(std::move(*message));
    m_rows.set(row - m_rows.rows().begin(), std::move(next));
}

bool GroupFiles::is_underway(std::string_view file) const {
    return std::ranges::any_of(m_rows.rows(), [file](const GroupFileRow& row) {
        return row.message->file->id == file && ChatFile{row.message}.is_underway();
    });
}

} // namespace velmo
