/*
 * Turns the recipients of a file into text for QML. A new file id, a progress event and a timer
 * all lead to read(), which takes a fresh snapshot into m_people and emits changed. people() and
 * summary() are computed from that snapshot and query nothing themselves.
 */
#include "app/content/file_holders.h"

#include <algorithm>
#include <cmath>

namespace velmo {
namespace {

using State = FileRecipient::State;

QString words_for(const FileRecipient& person) {
    switch (person.state) {
    case State::Receiving:
        // Progress is clamped before it is rounded: 0.456 gives 46%, and 1.2 gives 100%.
        return QString::number(std::lround(100 * std::clamp(person.progress, 0.0, 1.0))) + "%";
    case State::Paused:
        return "paused";
    case State::Waiting:
        return "waiting";
    case State::HasIt:
        return "Has it";
    }
    return {};
}

} // namespace

FileHolders::FileHolders() {
    m_pause.setSingleShot(true);
    m_pause.setInterval(std::chrono::seconds(17));
    connect(&m_pause, &QTimer::timeout, this, &FileHolders::read);
}

void FileHolders::set_file(const QString& file) {
    if (std::exchange(m_file, file) != file)
        read();
}

void FileHolders::componentComplete() {
    m_app->follow(this, [this](const events::RecipientProgress& event) {
        if (event.file == m_file.toStdString())
            read();
    });
    read();
}

void FileHolders::read() {
    // set_file() may run before the app is set; componentComplete() reads again.
    if (!m_app)
        return;
    m_people = views::file_recipients(m_app->messenger(), m_file.toStdString())
                   .value_or(std::vector<FileRecipient>());
    // Each read restarts the 17 seconds, so the timer expires only after that long without one.
    // While anybody is still receiving, that read starts it again.
    if (std::ranges::count(m_people, State::Receiving, &FileRecipient::state) > 0)
        m_pause.start();
    else
        m_pause.stop();
    Q_EMIT changed();
}

QVariantList FileHolders::people() const {
    QVariantList people;
    for (const FileRecipient& person : m_people)
        people += QVariant::fromValue(
            FileHolder{.name = person.name.empty() ? "Someone" : QString::fromStdString(person.name),
                       .state = words_for(person),
                       .has_it = person.state == State::HasIt});
    return people;
}

QString FileHolders::summary() const {
    const auto have_it = std::ranges::count(m_people, State::HasIt, &FileRecipient::state);
    if (have_it == std::ssize(m_people))
        return "Everyone has it";
    return QStringLiteral("%1 of %2 have it").arg(have_it).arg(m_people.size());
}

} // namespace velmo
