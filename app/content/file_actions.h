#pragma once
#include "app/content/chat_file.h"
#include "app/model/app_model.h"

#include <QUrl>

#include <filesystem>
#include <functional>
#include <map>

namespace velmo {

/// Actions on the file of a message. FileDialogs.qml asks the questions.
class FileActions : public QObject {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(AppModel* app READ app WRITE set_app REQUIRED)

public:
    AppModel* app() const { return m_app; }
    void set_app(AppModel* app) { m_app = app; }

    /// Fetches it from anybody who has it.
    Q_INVOKABLE void fetch(const velmo::ChatFile& file);
    /// Opens it in the user's program for it. A file that would be executed requires confirmation.
    Q_INVOKABLE void open(const velmo::ChatFile& file) { open(file.view().id); }
    void open(const std::string& file);
    Q_INVOKABLE void openProgram() { open_path(m_program); }
    Q_INVOKABLE void showInFolder(const velmo::ChatFile& file) { show_in_folder(file.view().id); }
    void show_in_folder(const std::string& file);
    /// Asks for a place first.
    Q_INVOKABLE void saveAs(const velmo::ChatFile& file);
    Q_INVOKABLE void saveTo(const QUrl& place);
    /// The name of the file at this place; empty if there is none.
    Q_INVOKABLE QString nameOf(const QUrl& place) const;
    /// Copies the picture to the clipboard.
    Q_INVOKABLE void copyPicture(const velmo::ChatFile& file);

Q_SIGNALS:
    /// Opening the file of this name would run a program.
    void programFound(const QString& name);
    void placeWanted(const QUrl& suggestion);
    /// Whether it was saved.
    void saved(bool well);
    void copied();
    void notOpened();

private:
    using Path = std::filesystem::path;

    using Then = std::function<void(const Path&)>;

    /// Continues once the file is on disk, unencrypted. Files of a secret account are only put there if the
    /// user says where.
    void when_on_disk(const std::string& id, Then then);
    void ask_for_place(const std::string& id, const std::string& name, Then then);
    void open_path(const Path& path);

    AppModel* m_app = nullptr;
    Path m_program;                       ///< waiting for confirmation
    std::string m_kept;                   ///< the file that is waiting for a place
    Then m_then;                          ///< what to do with it there, unless it should just be saved
    std::map<std::string, Path> m_places; ///< chosen by the user
};

} // namespace velmo
