#pragma once
#include "app/model/app_model.h"
#include "app/model/errand.h"
#include "app/model/row_list.h"
#include "messenger/call_media.h"

#include <QImage>

#include <map>

namespace velmo {

/// A program whose sound the user can share.
struct SoundSourceRow {
    Q_GADGET
    Q_PROPERTY(double process MEMBER process)
    Q_PROPERTY(QString name MEMBER name)
    Q_PROPERTY(QImage icon MEMBER icon)
    Q_PROPERTY(bool hasIcon READ has_icon)

public:
    double process = 0;
    QString name;
    QImage icon; ///< null if there is none

    bool has_icon() const { return !icon.isNull(); }
    double key() const { return process; }
    bool operator==(const SoundSourceRow& other) const {
        return process == other.process && name == other.name && icon.cacheKey() == other.icon.cacheKey();
    }
};

/// The sound of the user's programs that the others in a call hear.
class SoundShare : public Errand {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the call has it")
    /// The programs that are playing something, as rows of SoundSourceRow.
    Q_PROPERTY(QAbstractItemModel* programs READ programs CONSTANT)

public:
    explicit SoundShare(AppModel& app) : m_app(&app) {}

    RowList<SoundSourceRow>* programs() { return &m_programs; }

    /// Looks for programs that are playing something; found() is emitted when the list is complete.
    Q_INVOKABLE void look();
    Q_INVOKABLE void share(double process);
    /// Shares the sound of the program whose window is shared, otherwise everything that the PC plays.
    Q_INVOKABLE void shareAll();
    Q_INVOKABLE void stop();

Q_SIGNALS:
    void found();
    /// A short line for the user.
    void told(const QString& text);

private:
    void change(Operation<> operation);
    QImage icon_of(const SoundApp& program);

    AppModel* m_app;
    RowList<SoundSourceRow> m_programs;
    std::map<std::string, QImage> m_icons; ///< by program; null for programs without one
};

} // namespace velmo
