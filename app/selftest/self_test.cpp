#include "app/selftest/self_test.h"

#include "app/model/window_thread.h"
#include "core/log.h"
#include "platform/desktop/opening.h"

#include <QClipboard>
#include <QGuiApplication>

#include <chrono>
#include <system_error>
#include <thread>

namespace velmo {

using namespace std::chrono_literals;

SelfTest::SelfTest() {
    m_running.start();
    connect(&m_tick, &QTimer::timeout, this, &SelfTest::statusChanged);
    m_tick.start(500ms);
    m_copied.setSingleShot(true);
    connect(&m_copied, &QTimer::timeout, this, &SelfTest::copiedChanged);
}

void SelfTest::start(const std::string& server, const std::filesystem::path& data_folder) {
    try {
        std::thread(job_for(
                        this, [server, data_folder] { return selftest::worker(server, data_folder); },
                        [this](selftest::SelfTestSummary summary) { finish(std::move(summary)); }))
            .detach();
    } catch (const std::system_error& error) {
        log::error("velmo::selftest", "self-test: no thread for it: {}", error.what());
        finish(selftest::stopped());
    }
}

void SelfTest::finish(selftest::SelfTestSummary summary) {
    m_summary = std::move(summary);
    m_tick.stop();
    Q_EMIT changed();
    Q_EMIT statusChanged();
}

SelfTest::Status SelfTest::exit_status() const {
    if (!m_summary)
        return NotFinished;
    return has_failed() ? SomethingFailed : AllWell;
}

QString SelfTest::status() const {
    if (!m_summary)
        return QString("Running checks… %1 s").arg(m_running.elapsed() / 1000);
    if (has_failed())
        return QString("%1 of %2 checks failed.").arg(m_summary->failures).arg(m_summary->checks);
    return QString("All %1 checks done, none failed.").arg(m_summary->checks);
}

QStringList SelfTest::report() const {
    const auto text = QString::fromStdString(m_summary ? m_summary->text : selftest::headline());
    return text.trimmed().split('\n');
}

QString SelfTest::saving_note() const {
    if (!m_summary)
        return {};
    return m_summary->written ? "Saved as velmo-selftest.txt in velmo's folder."
                              : "Couldn't save it: " + QString::fromStdString(m_summary->written.error());
}

void SelfTest::copy() {
    if (!m_summary)
        return;
    QGuiApplication::clipboard()->setText(QString::fromStdString(m_summary->text));
    m_copied.start(1500ms);
    Q_EMIT copiedChanged();
}

void SelfTest::showFile() const {
    if (is_saved())
        show_in_folder(*m_summary->written);
}

} // namespace velmo
