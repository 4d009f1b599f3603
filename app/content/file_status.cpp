/*
 * Describes a message's file in words. Two free functions choose the text from the file and a
 * FileSituation, while FileStatus gathers that situation from the app and from m_transfer, then
 * emits changed when one of the inputs it follows changes. The text is computed anew on each call,
 * so nothing has to be kept in step with it.
 */
#include "app/content/file_status.h"

#include "app/locale/texts.h"
#include "messenger/files.h"

#include <algorithm>
#include <cmath>

namespace velmo {
namespace {

// Rounds to the nearest percent, so 0.996 already shows as 100%.
QString percentage(double fraction) { return QString::number(std::lround(100 * fraction)) + "%"; }

/// The amount transferred so far and the total.
QString amounts(const FileView& file, double fraction) {
    // Cuts off fractions of a byte: a quarter of 1001 bytes is 250.
    const auto done = static_cast<std::int64_t>(static_cast<double>(file.size) * fraction);
    return format_size(done) + " of " + format_size(file.size);
}

} // namespace

// The first matching reason wins, so the order matters. A failure to save hides all the others,
// and in a group neither the sender's presence nor a partial transfer is mentioned: a group file
// at 0.4 says "Get from a member", not "Paused".
QString fetch_hint(const ChatFile& file, const FileSituation& situation) {
    if (!file.can_be_fetched())
        return {};
    if (file.save_failure() == "disk_full")
        return "Not enough room · Click to try again";
    if (!file.save_failure().isEmpty())
        return "Couldn't be saved here · Click to try again";
    if (situation.in_group)
        return "Get from a member";
    if (!situation.sender_is_online)
        return "Waiting for sender";
    if (situation.fraction > 0 && situation.fraction < 1)
        return "Paused · Click to resume";
    return file.has_failed() ? "Didn't arrive · Click to try again" : "Click to download";
}

QString status_line(const ChatFile& file, const FileSituation& situation) {
    const FileView& view = file.view();
    QString size = format_size(view.size);
    if (file.is_underway()) {
        // A full drive only holds up files that arrive; the user's own are still shown as being
        // sent.
        if (!file.message->mine && situation.drive_is_full)
            return "Waiting for room on the drive · " + amounts(view, situation.fraction);
        const QString doing = file.message->mine ? "Sending " : "Receiving ";
        return doing + percentage(situation.fraction) + " · " + amounts(view, situation.fraction);
    }
    if (view.state == FileState::Saved)
        return "Saved · " + size;
    if (!file.can_be_fetched())
        return size;
    if (file.save_failure() == "disk_full")
        return "Not enough room · " + size;
    if (!file.save_failure().isEmpty())
        return "Couldn't be saved here · " + size;
    // The hint can't be empty here, because files that can't be fetched have returned above.
    return fetch_hint(file, situation) + " · " + size;
}

void FileStatus::set_file(const QVariant& file) {
    const auto next = file.value<ChatFile>();
    if (next.message == m_file.message)
        return;
    m_file = next;
    // The transfer must refer to the new file before recall_progress() stores a fraction in it.
    m_transfer.set_file(next.message ? next.id() : QString());
    recall_progress();
    Q_EMIT changed();
}

void FileStatus::componentComplete() {
    m_transfer.follow(*m_app);
    // The file may have been set before the app, in which case the first attempt to recall its
    // progress did nothing.
    recall_progress();
    connect(&m_transfer, &TransferProgress::changed, this, &FileStatus::changed);
    connect(m_app, &AppModel::diskFullChanged, this, &FileStatus::changed);
    connect(m_app, &AppModel::presenceChanged, this, [this](const QString& account) {
        // Only the author's presence affects the text.
        if (m_file.message && account.toStdString() == m_file.message->author)
            Q_EMIT changed();
    });
}

/// Reads the current progress, since the next event may be far away: a paused transfer sends none.
void FileStatus::recall_progress() {
    if (!m_app || !m_file.message || m_file.is_here())
        return;
    if (const auto details = views::file(m_app->messenger(), m_file.view().id))
        m_transfer.set_fraction(std::clamp(details->progress, 0.0, 1.0));
}

// Requires both an app and a message; line() and hint() check for them first. An unknown chat
// counts as not being a group.
FileSituation FileStatus::situation() const {
    const ChatEntry* chat = m_app->chat(m_file.message->conversation);
    return {.in_group = chat && chat->kind == ChatKind::Group,
            .sender_is_online = views::is_online(m_app->messenger(), m_file.message->author),
            .drive_is_full = m_app->disk_full(),
            .fraction = m_transfer.fraction()};
}

QString FileStatus::line() const {
    return m_app && m_file.message ? status_line(m_file, situation()) : QString();
}

QString FileStatus::hint() const {
    return m_app && m_file.message ? fetch_hint(m_file, situation()) : QString();
}

} // namespace velmo
