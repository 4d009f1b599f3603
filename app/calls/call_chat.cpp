/*
 * Turns the messages and files of a call into lines for the window, and passes what the user
 * writes, sends or saves on to the messenger. The call's people come in through show_names() and
 * the whole chat through show(), which rebuilds all lines and counts the new ones. Actions run as
 * operations whose callbacks update the state here or emit told() with a short message. Names must
 * be known before show() builds a line, otherwise its sender is a guest.
 */
#include "app/calls/call_chat.h"

#include "app/files/file_texts.h"
#include "app/locale/texts.h"
#include "app/model/report.h"
#include "app/model/window_thread.h"
#include "core/log.h"
#include "messenger/files.h"
#include "platform/desktop/opening.h"

#include <QFileInfo>

#include <ranges>

namespace velmo {
namespace {

// A path that ends in a slash has no file name, so its parent is asked: "/a/b" and "/a/b/" both
// give "b". The root and an empty path have no name at all and give "velmo".
QString last_folder_of(const std::filesystem::path& folder) {
    const auto name = (folder.has_filename() ? folder : folder.parent_path()).filename();
    return name.empty() ? "velmo" : shown_file_name(QString::fromStdString(name.native()));
}

// The order matters: a file that isn't complete counts as coming, whatever its other fields hold.
CallChat::Step step_of(const CallFile& file) {
    if (file.own)
        return CallChat::NoStep;
    return !file.complete ? CallChat::Coming : file.saved_as ? CallChat::Saved : CallChat::Arrived;
}

/// CHOSEN: whether the user chooses where files are saved, which may be outside of velmo's folder.
QString status_of(const CallFile& file, bool chosen) {
    QString size = format_size(file.size);
    // A failure is looked at before completeness, so a failed file never reads as sent.
    if (file.own)
        return size + (file.failed ? " · not sent" : file.complete ? " · sent" : " · sending");
    if (!file.saved_as)
        return size;
    return size + (chosen ? " · in " : " · in velmo › ") + last_folder_of(file.saved_as->parent_path());
}

} // namespace

CallChat::CallChat(AppModel& app, bool scripted) : m_app(&app), m_scripted(scripted) {}

void CallChat::set_open(bool open) {
    m_open = open;
    if (open)
        m_unread = 0;
    Q_EMIT changed();
}

QString CallChat::folder() const { return last_folder_of(views::downloads_folder(m_app->messenger())); }

void CallChat::show_names(const Call& call) {
    // People who have left are kept, because their messages still need a name.
    for (const CallMember& member : call.members) {
        // Removing the old entry first keeps one entry for each peer and takes over a changed
        // name.
        std::erase_if(m_people, [&](const CallMember& known) { return known.peer == member.peer; });
        m_people.push_back(member);
    }
}

// CHAT is the whole chat each time, not just what is new. It has to grow only at its end, because
// the unread count relies on positions.
void CallChat::show(const std::vector<events::CallChat>& chat, std::vector<CallFile> files) {
    // The files are replaced first, because file() looks them up here while the lines are built.
    m_files = std::move(files);
    std::vector<CallLine> lines;
    for (const events::CallChat& line : chat) {
        const CallFile* sent = line.file ? file(*line.file) : nullptr;
        // Somebody else's failed file gets no line. tell_broken_files() tells the user about it
        // instead.
        if (sent && sent->failed && !sent->own)
            continue;
        lines.push_back(line_of(line));
        describe(lines.back(), sent);
    }
    // Skips the lines that earlier calls have counted: with 5 seen and 7 now, only the last two
    // are looked at. The count of seen lines moves on even while the chat is open, so these lines
    // don't become unread after it closes.
    for (const events::CallChat& line : chat | std::views::drop(std::exchange(m_seen, chat.size())))
        m_unread += !m_open && !line.own;
    m_lines.show(std::move(lines));
    Q_EMIT changed();
    tell_broken_files();
}

CallLine CallChat::line_of(const events::CallChat& line) const {
    const auto sender = std::ranges::find(m_people, line.peer, &CallMember::peer);
    CallLine shown;
    shown.id = QString::fromStdString(line.id);
    shown.peer = QString::fromStdString(line.peer);
    if (sender != m_people.end()) {
        shown.sender = one_line(sender->name);
        shown.account = QString::fromStdString(sender->account.value_or(""));
    }
    // Covers both an unknown peer and a name that is empty once it is reduced to one line.
    if (shown.sender.isEmpty())
        shown.sender = "Guest";
    shown.text = QString::fromStdString(line.text);
    shown.own = line.own;
    return shown;
}

void CallChat::describe(CallLine& line, const CallFile* file) const {
    if (!file)
        return;
    line.file = QString::fromStdString(file->id);
    line.text = shown_file_name(QString::fromStdString(file->name));
    line.status = status_of(*file, asks_for_folder());
    line.step = step_of(*file);
    line.progress = file->progress;
}

// The pointer leads into m_files and is valid only until the next show() replaces them. It is null
// for an unknown id.
const CallFile* CallChat::file(const std::string& id) const {
    const auto found = std::ranges::find(m_files, id, &CallFile::id);
    return found == m_files.end() ? nullptr : &*found;
}

void CallChat::tell_broken_files() {
    for (const CallFile& file : m_files) {
        // The insertion comes last in the condition, so only failed files of others are
        // remembered. It succeeds once for each id, which keeps repeated calls of show() from
        // telling the user again.
        if (file.failed && !file.own && m_told.insert(file.id).second)
            Q_EMIT told(in_its_own_direction(shown_file_name(QString::fromStdString(file.name))) +
                        " didn't finish coming.");
    }
}

void CallChat::send() {
    const QString text = m_draft.trimmed();
    // A second call while a message is under way does nothing, so a double press can't send the
    // text twice.
    if (text.isEmpty() || m_sending)
        return;
    m_sending = true;
    Q_EMIT changed();
    // The draft is captured untrimmed, to be compared with the field later. If the user has typed
    // on in the meantime, the two differ and the new text stays. After a failure the draft stays
    // too, so that it can be sent again.
    when_done(operations::write_in_call(m_app->messenger(), text.toStdString()), this,
              [this, sent = m_draft](const Result<>& written) {
                  m_sending = false;
                  if (!written)
                      Q_EMIT told("Couldn't send it: " + QString::fromStdString(written.error().message()));
                  else if (m_draft == sent)
                      m_draft.clear();
                  Q_EMIT draftChanged();
                  Q_EMIT changed();
              });
}

/// Sends the files one after the other, because several at once would arrive out of order.
void CallChat::sendFiles(const QList<QUrl>& files) {
    if (files.isEmpty())
        return;
    const QString path = files.first().toLocalFile();
    const QList<QUrl> others = files.sliced(1);
    const QString name = in_its_own_direction(shown_file_name(QFileInfo(path).fileName()));
    if (QFileInfo(path).isDir()) {
        Q_EMIT told(name + " is a folder: send folders in a chat.");
        // A folder is skipped and the rest still goes out. The recursion ends with the empty list.
        return sendFiles(others);
    }
    when_done(operations::send_call_file(m_app->messenger(), path.toStdString()), this,
              [this, name, others](const Result<>& sent) {
                  // The next file starts before the result is looked at, so one failure doesn't
                  // hold up the others.
                  sendFiles(others);
                  if (sent)
                      return;
                  log::warn("velmo::call", "call file: {}", sent.error().message());
                  Q_EMIT told(sent.error().kind() == MessengerError::TooBig
                                  ? name + " is too big for a call (up to 200 MB): send it in a chat."
                                  : "Couldn't read " + name + ".");
              });
}

void CallChat::save(const QString& id) {
    // Without a chosen folder, the messenger decides on the place. Otherwise the id waits in
    // m_kept until saveInto(); another save() before that replaces it.
    if (!asks_for_folder())
        return keep(id, {});
    m_kept = id;
    Q_EMIT folderWanted();
}

void CallChat::saveInto(const QUrl& folder) { keep(m_kept, folder.toLocalFile().toStdString()); }

void CallChat::keep(const QString& id, std::optional<std::filesystem::path> folder) {
    // The name is copied before the operation starts, because m_files may have been replaced by
    // the time it ends.
    const CallFile* saved = file(id.toStdString());
    const QString name =
        saved ? in_its_own_direction(shown_file_name(QString::fromStdString(saved->name))) : QString();
    when_done(operations::save_call_file(m_app->messenger(), id.toStdString(), std::move(folder)), this,
              [this, name](const Result<std::filesystem::path>& path) {
                  if (!path) {
                      log::warn("velmo::call", "save call file: {}", path.error().message());
                      Q_EMIT told("Couldn't save " + name + ".");
                  } else if (m_scripted) {
                      // A scripted run reports the path instead of opening a folder on the
                      // desktop.
                      report({{"call-file-saved", path->native()}});
                  } else {
                      show_in_folder(*path);
                  }
              });
}

void CallChat::alwaysSave(const QString& id) {
    const auto& lines = rows();
    // Searches by the file's id, not the line's, because the line knows the sender's account. An
    // id without a line changes nothing.
    const auto line = std::ranges::find(lines, id, &CallLine::file);
    if (line == lines.end())
        return;
    operations::set_saves_files_of(m_app->messenger(), line->account.toStdString(), true);
    save(id);
}

void CallChat::showInFolder(const QString& id) {
    if (const CallFile* saved = file(id.toStdString()); saved && saved->saved_as)
        show_in_folder(*saved->saved_as);
}

} // namespace velmo
