#pragma once
#include "app/content/chat_file.h"
#include "app/model/app_model.h"

#include <QUrl>

#include <filesystem>
#include <functional>
#include <map>

namespace velmo {

/// What can be done with the file of a message. FileDialogs.qml asks the questions.
class FileActions : public QObject {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(AppModel* app READ app WRITE set_app REQUIRED)

public:
    AppModel* app() const { return m_app; }
    void set_app(AppModel* app) { m_app = app; }

    /// Gets it from whoever has it.
    Q_INVOKABLE void fetch(const velmo::ChatFile& file);
    /// In the user's program for it. One that would run something needs a second word.
    Q_INVOKABLE void open(const velmo::ChatFile& file) { open(file.view().id); }
    void open(const std::string& file);
    Q_INVOKABLE void openProgram() { open_path(m_program); }
    Q_INVOKABLE void showInFolder(const velmo::ChatFile& file) { show_in_folder(file.view().id); }
    void show_in_folder(const std::string& file);
    /// Asks for a place first.
    Q_INVOKABLE void saveAs(const velmo::ChatFile& file);
    Q_INVOKABLE void saveTo(const QUrl& place);
    /// Of the file that lies there now; empty without one.
    Q_INVOKABLE QString nameOf(const QUrl& place) const;
    /// Puts the picture in it on the clipboard.
    Q_INVOKABLE void copyPicture(const velmo::ChatFile& file);

Q_SIGNALS:
    /// Opening the file of that name would run it.
    void programFound(const QString& name);
    void placeWanted(const QUrl& suggestion);
    /// How it ended.
    void saved(bool well);
    void copied();
    void notOpened();

private:
    using Path = std::filesystem::path;

    using Then = std::function<void(const Path&)>;

    /// Goes on once the file lies on the disk, in plain. That of a secret account gets there only if the user
    /// says where to.
    void when_on_disk(const std::string& id, Then then);
    void ask_for_place(const std::string& id, const std::string& name, Then then);
    void open_path(const Path& path);

    AppModel* m_app = nullptr;
    Path m_program;                       ///< that waits for the second word
    std::string m_kept;                   ///< the file that waits for its place
    Then m_then;                          ///< what it is wanted for there, if not just to be kept
    std::map<std::string, Path> m_places; ///< that the user has chosen
};

} // namespace velmo
