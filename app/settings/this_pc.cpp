/*
 * Handles what velmo changes on this computer and which server it uses next. Work on the desktop's
 * entries goes through `run` to a worker thread, and the outcome comes back to a handler that
 * updates the state and tells the user. Script runs call the same handlers directly with a
 * successful outcome, so the state changes in the same way. Choices that must outlast the run are
 * kept in `Settings`, and `changed` is sent after they are set.
 */
#include "app/settings/this_pc.h"

#include "app/model/report.h"
#include "app/model/window_thread.h"
#include "app/settings/server_host.h"
#include "core/log.h"
#include "net/server_address.h"
#include "platform/desktop/opening.h"

#include <QProcess>
#include <QUrl>

#include <utility>

namespace velmo {
namespace {

constexpr auto component = "velmo::settings";

} // namespace

// `m_server` is made from `m_server_address`, as `server` has been moved from by then. This works
// because the class declares the address before the host; members are initialised in the order of
// their declaration.
ThisPc::ThisPc(Settings& settings, std::filesystem::path folder, std::string server, ProgramEntries entries,
               bool scripted)
    : m_settings(&settings), m_folder(std::move(folder)), m_server_address(std::move(server)),
      m_entries(std::move(entries)), m_scripted(scripted),
      m_server(QString::fromStdString(server_host_label(m_server_address))) {
    m_worker.setMaxThreadCount(1);
}

template <class Result>
void ThisPc::run(std::function<Result(const ProgramEntries&)> work, std::function<void(const Result&)> then) {
    // The job gets its own copy of the entries, so the worker doesn't read this object's fields.
    // Callers name `Result` themselves, because it can't be deduced from a lambda.
    m_worker.start(job_for(
        this, [entries = m_entries, work = std::move(work)] { return work(entries); }, std::move(then)));
}

void ThisPc::set_tray(bool there) {
    if (std::exchange(m_has_tray, there) != there)
        Q_EMIT changed();
}

void ThisPc::refresh_menu() {
    // The user didn't ask for this update, so a failure goes to the log without a notice.
    if (!m_scripted && in_menu())
        run<Outcome>(&ProgramEntries::add, [](const Outcome& added) {
            if (!added)
                log::warn(component, "the app menu: {}", added.error().text);
        });
}

void ThisPc::addToMenu() {
    if (!m_scripted)
        return run<Outcome>(&ProgramEntries::add, [this](const Outcome& added) { take_addition(added); });
    report({{"pc", "add"}});
    take_addition({});
}

void ThisPc::take_addition(const Outcome& added) {
    if (!added) {
        log::warn(component, "this PC: {}", added.error().text);
        // The error's own text is shown only if it is meant as advice. Otherwise the user gets a
        // general sentence, and the details stay in the log.
        Q_EMIT noticed(added.error().advice ? QString::fromStdString(added.error().text)
                                            : "Couldn't add velmo to the app menu.");
        return;
    }
    // Reached only after success: a failed addition leaves the flag alone. `in_menu` reads the
    // flag, so it must be set before `changed` goes out.
    m_settings->change([](Prefs& prefs) { prefs.off_this_pc = false; });
    Q_EMIT changed();
    Q_EMIT noticed("velmo is in the app menu again.");
}

void ThisPc::removeFromMenu() {
    if (!m_scripted)
        return run<Outcome>(&ProgramEntries::remove,
                            [this](const Outcome& removed) { take_removal(removed); });
    report({{"pc", "remove"}});
    take_removal({});
}

void ThisPc::take_removal(const Outcome& removed) {
    if (!removed)
        log::warn(component, "this PC: {}", removed.error().text);
    // The removal is recorded even if part of it failed. Otherwise `in_menu` would stay true, and
    // `refresh_menu` would put the entry back.
    m_opens_at_login = false;
    m_settings->change([](Prefs& prefs) { prefs.off_this_pc = true; });
    Q_EMIT changed();
    Q_EMIT noticed(
        removed ? "velmo is out of the app menu and your login items. Your account and messages are still "
                  "here; to remove velmo itself, delete its folder."
                : "Couldn't take all of it away (the log says what's left).");
}

void ThisPc::setOpensAtLogin(bool on) {
    const auto take = [this, on](const Outcome& done) {
        if (done) {
            m_opens_at_login = on;
        } else {
            log::warn(component, "open at login: {}", done.error().text);
            Q_EMIT noticed(done.error().advice ? QString::fromStdString(done.error().text)
                                               : "Couldn't change that.");
        }
        // Sent after a failure too, so that a switch in the window goes back to the value that
        // still holds.
        Q_EMIT changed();
    };
    if (m_scripted) {
        report({{"pc", "open-at-login"}, {"on", on}});
        take({});
    } else if (on && !in_menu()) {
        // Only switching on needs the menu entry; switching off works without it.
        Q_EMIT noticed("Add velmo to the app menu first.");
    } else {
        run<Outcome>([on](const ProgramEntries& entries) { return entries.open_at_login(on); }, take);
    }
}

void ThisPc::setKeepsRunning(bool on) {
    // The setting is stored the other way round: to keep running means not to quit on close.
    m_settings->change([on](Prefs& prefs) { prefs.quit_on_close = !on; });
    Q_EMIT changed();
}

QString ThisPc::server_host() const {
    const auto& host = m_settings->prefs().server_host;
    return host ? QString::fromStdString(*host) : m_server;
}

QString ThisPc::usual_server_host() const {
    // Empty text contains no host, so `server_url_of` gives the built-in server's address, which
    // is then cut down to its host.
    return QString::fromStdString(server_host_label(server_url_of({})));
}

QString ThisPc::website() const {
    // Follows the host of this run, so a newly saved host doesn't change the website until the
    // next start.
    return net::is_local_host(m_server.toStdString()) ? QString("http://%1:5273").arg(m_server)
                                                      : "https://" + m_server;
}

void ThisPc::openWebsite() const { open_link(QUrl(website())); }

void ThisPc::setServerHost(const QString& typed) {
    const auto host = normalise_host_input(typed.toStdString());
    if (!host)
        return show_server_hint("That isn't a server's name.");
    // `change` runs the edit before it returns, so capturing `host` by reference is enough. The
    // hint waits for the file to be written; with `this` as context, it is set on this object's
    // thread.
    m_settings->change([&](Prefs& prefs) { prefs.server_host = *host; })
        .then(this, [this](const FileResult<void>& kept) {
            show_server_hint(kept ? "Takes effect the next time velmo opens." : "Couldn't change that.");
        });
}

void ThisPc::show_server_hint(const QString& hint) {
    m_server_hint = hint;
    Q_EMIT changed();
}

void ThisPc::runSelfTest() {
    if (m_scripted)
        report({{"selftest", "launched"}});
    // In script runs the condition is already true, so no process is started.
    show_self_test_hint(m_scripted || start_self_test() ? "The self-test opens in a window of its own."
                                                        : "The self-test couldn't start.");
}

bool ThisPc::start_self_test() const {
    QProcess process;
    process.setProgram(QString::fromStdString(m_entries.program().native()));
    // The new process gets the folder and the full address of this run, not the host saved for the
    // next one.
    process.setArguments({"--selftest", "--data", QString::fromStdString(m_folder.native()), "--server",
                          QString::fromStdString(m_server_address)});
    // A detached process lives on when `process` is destroyed at the end of this function. Success
    // means only that it was launched, not that the test passed.
    if (process.startDetached())
        return true;
    log::warn(component, "self-test: {}", process.errorString().toStdString());
    return false;
}

void ThisPc::show_self_test_hint(const QString& hint) {
    m_self_test_hint = hint;
    Q_EMIT changed();
}

void ThisPc::lookForLoginItem() {
    // No setting stores the login state: it is false after each start until the desktop's answer
    // arrives here.
    if (!m_scripted)
        run<bool>(&ProgramEntries::opens_at_login, [this](const bool& opens) {
            if (std::exchange(m_opens_at_login, opens) != opens)
                Q_EMIT changed();
        });
}

} // namespace velmo
