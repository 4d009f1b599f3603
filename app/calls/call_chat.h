#pragma once
#include "app/model/app_model.h"
#include "app/model/row_list.h"
#include "messenger/calls.h"

#include <QUrl>

#include <set>

namespace velmo {

/// Something that was written in a call, or a file that was sent.
struct CallLine {
    Q_GADGET
    Q_PROPERTY(QString id MEMBER id)
    Q_PROPERTY(QString peer MEMBER peer)
    Q_PROPERTY(QString sender MEMBER sender)
    Q_PROPERTY(QString account MEMBER account)
    Q_PROPERTY(QString text MEMBER text)
    Q_PROPERTY(bool own MEMBER own)
    Q_PROPERTY(QString file MEMBER file)
    Q_PROPERTY(QString status MEMBER status)
    Q_PROPERTY(int step MEMBER step)
    Q_PROPERTY(double progress MEMBER progress)

public:
    QString id;
    QString peer;
    QString sender;  ///< the sender's name
    QString account; ///< the sender's account; may be empty
    QString text;    ///< for a file, its name
    bool own = false;
    QString file; ///< empty for a text
    QString status;
    int step = 0; ///< how far a file has got: a CallChat::Step
    double progress = 0;

    const QString& key() const { return id; }
    bool operator==(const CallLine&) const = default;
};

/// What people write and send each other during a call. It is deleted when the call ends.
class CallChat : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the call has it")
    Q_PROPERTY(QAbstractItemModel* lines READ lines CONSTANT)
    /// Whether it is shown beside the call.
    Q_PROPERTY(bool open READ is_open WRITE set_open NOTIFY changed)
    /// How many lines arrived while it was closed.
    Q_PROPERTY(int unread READ unread NOTIFY changed)
    /// What the user has written but not sent.
    Q_PROPERTY(QString draft MEMBER m_draft NOTIFY draftChanged)
    Q_PROPERTY(bool sending READ sending NOTIFY changed)
    /// A short name for the place where files are saved.
    Q_PROPERTY(QString folder READ folder NOTIFY changed)
    /// A secret account never saves files by itself or without asking for the place.
    Q_PROPERTY(bool asksForFolder READ asks_for_folder CONSTANT)

public:
    /// How far a file from somebody else has got.
    enum Step { NoStep, Coming, Arrived, Saved };
    Q_ENUM(Step)

    CallChat(AppModel& app, bool scripted);

    RowList<CallLine>* lines() { return &m_lines; }
    const std::vector<CallLine>& rows() const { return m_lines.rows(); }
    const std::vector<CallFile>& files() const { return m_files; }
    bool is_open() const { return m_open; }
    void set_open(bool open);
    int unread() const { return m_unread; }
    bool sending() const { return m_sending; }
    QString folder() const;
    bool asks_for_folder() const { return m_app->is_secret(); }

    /// Uses the names of the people in the call.
    void show_names(const Call& call);
    void show(const std::vector<events::CallChat>& chat, std::vector<CallFile> files);

    Q_INVOKABLE void send();
    Q_INVOKABLE void sendFiles(const QList<QUrl>& files);
    /// Saves a received file and shows it in its folder. May ask for the folder first.
    Q_INVOKABLE void save(const QString& file);
    /// Does the same, and from now on saves everything they send.
    Q_INVOKABLE void alwaysSave(const QString& file);
    /// Continues save() after the user has chosen a folder.
    Q_INVOKABLE void saveInto(const QUrl& folder);
    Q_INVOKABLE void showInFolder(const QString& file);

Q_SIGNALS:
    void changed();
    void draftChanged();
    /// A short line for the user.
    void told(const QString& text);
    /// Emitted by save().
    void folderWanted();

private:
    void keep(const QString& id, std::optional<std::filesystem::path> folder);
    CallLine line_of(const events::CallChat& line) const;
    void describe(CallLine& line, const CallFile* file) const;
    const CallFile* file(const std::string& id) const;
    void tell_broken_files();

    AppModel* m_app;
    bool m_scripted;
    RowList<CallLine> m_lines;
    std::vector<CallFile> m_files;
    std::vector<CallMember> m_people;
    std::set<std::string> m_told; ///< failed files that the user has been told about
    QString m_kept;               ///< the file that is waiting for a folder
    QString m_draft;
    std::size_t m_seen = 0;
    int m_unread = 0;
    bool m_open = false;
    bool m_sending = false;
};

} // namespace velmo
