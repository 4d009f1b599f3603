#pragma once
#include "selftest/run.h"

#include <QElapsedTimer>
#include <QObject>
#include <QStringList>
#include <QTimer>
#include <QtQml/qqmlregistration.h>

#include <optional>

namespace velmo {

/// A run of the self-test, as shown by its window.
class SelfTest : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the program makes it")
    Q_PROPERTY(bool done READ is_done NOTIFY changed)
    Q_PROPERTY(bool failed READ has_failed NOTIFY changed)
    /// The current state, on one line.
    Q_PROPERTY(QString status READ status NOTIFY statusChanged)
    /// The lines of the report, or the first ones while it isn't complete.
    Q_PROPERTY(QStringList report READ report NOTIFY changed)
    Q_PROPERTY(bool saved READ is_saved NOTIFY changed)
    /// Where the report was saved, or why it couldn't be; empty until then.
    Q_PROPERTY(QString savingNote READ saving_note NOTIFY changed)
    /// The report was copied a moment ago.
    Q_PROPERTY(bool copied READ was_copied NOTIFY copiedChanged)

public:
    /// The exit code of the program.
    enum Status : std::uint8_t { AllWell = 0, SomethingFailed = 1, NotFinished = 2 };

    SelfTest();

    /// Runs the checks in the background for the server at this address. The report is saved in the folder.
    void start(const std::string& server, const std::filesystem::path& data_folder);
    void finish(selftest::SelfTestSummary summary);

    Status exit_status() const;
    const std::optional<selftest::SelfTestSummary>& summary() const { return m_summary; }

    bool is_done() const { return m_summary.has_value(); }
    bool has_failed() const { return m_summary && m_summary->failures > 0; }
    QString status() const;
    QStringList report() const;
    bool is_saved() const { return m_summary && m_summary->written; }
    QString saving_note() const;
    bool was_copied() const { return m_copied.isActive(); }

    Q_INVOKABLE void copy();
    /// Shows it in the file manager.
    Q_INVOKABLE void showFile() const;
    Q_INVOKABLE void close() { Q_EMIT closed(); }

Q_SIGNALS:
    void changed();
    void statusChanged();
    void copiedChanged();
    /// The user has closed the window.
    void closed();

private:
    std::optional<selftest::SelfTestSummary> m_summary;
    QElapsedTimer m_running;
    QTimer m_tick;
    QTimer m_copied;
};

} // namespace velmo
