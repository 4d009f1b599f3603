#include "platform/desktop/file_chooser.h"

#include "platform/desktop/bus_call.h"

#include <QDBusObjectPath>
#include <QFileInfo>
#include <QGuiApplication>
#include <QWindow>

namespace velmo {

namespace {

constexpr auto service = "org.freedesktop.portal.Desktop";
constexpr auto path = "/org/freedesktop/portal/desktop";
constexpr auto interface = "org.freedesktop.portal.FileChooser";
constexpr auto request_interface = "org.freedesktop.portal.Request";

/// The desktop names its object for a question after who asks, and a word of theirs. Known before, it can be
/// listened to before the answer comes.
QString object_of(const QString& token) {
    const QString program = QDBusConnection::sessionBus().baseService().mid(1).replace('.', '_');
    return QString("%1/request/%2/%3").arg(path, program, token);
}

QString name_of(const QWindow* window) {
    const bool is_on_x11 = QGuiApplication::platformName() == "xcb";
    return window && is_on_x11 ? "x11:" + QString::number(window->winId(), 16) : QString();
}

QString title_of(FileChooser::Kind kind) {
    switch (kind) {
    case FileChooser::Files:
        return "Choose Files";
    case FileChooser::File:
        return "Choose a File";
    case FileChooser::Folder:
        return "Choose a Folder";
    case FileChooser::NewFile:
        return "Save File";
    }
    return {};
}

} // namespace

FileChooser::~FileChooser() { close(); }

void FileChooser::ask(Kind kind, const QString& accept_label, QWindow* over, const QUrl& suggestion) {
    close();
    static int count = 0;
    const QString token = "velmo" + QString::number(++count);
    m_question = object_of(token);
    QDBusConnection::sessionBus().connect(service, m_question, request_interface, "Response", this,
                                          SLOT(take_answer(uint, QVariantMap, QDBusMessage)));
    QVariantMap options{{"handle_token", token},
                        {"accept_label", accept_label},
                        {"multiple", kind == Files},
                        {"directory", kind == Folder}};
    if (!suggestion.isEmpty()) {
        const QFileInfo suggested(suggestion.toLocalFile());
        options["current_name"] = suggested.fileName();
        options["current_folder"] = suggested.path().toLocal8Bit() + '\0';
    }
    auto request =
        QDBusMessage::createMethodCall(service, path, interface, kind == NewFile ? "SaveFile" : "OpenFile");
    request << name_of(over) << title_of(kind) << options;
    call_on_bus(this, request, [this, asked = m_question](const QDBusPendingReply<QDBusObjectPath>& taken) {
        if (taken.isValid() || asked != m_question)
            return;
        forget_question();
        Q_EMIT missing();
    });
}

void FileChooser::close() {
    if (m_question.isEmpty())
        return;
    QDBusConnection::sessionBus().send(
        QDBusMessage::createMethodCall(service, m_question, request_interface, "Close"));
    forget_question();
}

void FileChooser::forget_question() {
    QDBusConnection::sessionBus().disconnect(service, m_question, request_interface, "Response", this,
                                             SLOT(take_answer(uint, QVariantMap, QDBusMessage)));
    m_question.clear();
}

void FileChooser::take_answer(uint outcome, const QVariantMap& results, const QDBusMessage& answer) {
    constexpr uint chose = 0, gave_up = 1;
    if (answer.path() != m_question) // it was on its way when the next question was asked
        return;
    forget_question();
    QList<QUrl> files;
    for (const auto& file : results["uris"].toStringList())
        files << QUrl(file, QUrl::StrictMode);
    if (outcome == chose && !files.isEmpty())
        Q_EMIT chosen(files);
    else if (outcome != chose && outcome != gave_up) // what the desktop opens its dialogs with doesn't work
        Q_EMIT missing();
}

} // namespace velmo
