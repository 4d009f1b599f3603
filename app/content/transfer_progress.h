#pragma once
#include "app/model/app_model.h"

#include <QQmlParserStatus>

namespace velmo {

/// The progress of a file. Each view has its own, so that progress doesn't require reading the message again:
///
///     TransferProgress { id: transfer; app: home.app; file: item.file.id }
class TransferProgress : public QObject, public QQmlParserStatus {
    Q_OBJECT
    QML_ELEMENT
    Q_INTERFACES(QQmlParserStatus)
    Q_PROPERTY(AppModel* app MEMBER m_app REQUIRED)
    Q_PROPERTY(QString file READ file WRITE set_file NOTIFY changed REQUIRED)
    /// From 0 to 1; 0 while nothing is known.
    Q_PROPERTY(double fraction READ fraction NOTIFY changed)

public:
    using QObject::QObject;

    const QString& file() const { return m_file; }
    void set_file(const QString& file);
    double fraction() const { return m_fraction; }
    /// Sets what is known beforehand, such as the progress before an interruption.
    void set_fraction(double fraction);

    /// For objects that aren't created in QML.
    void follow(AppModel& app);

Q_SIGNALS:
    void changed();

private:
    void classBegin() override {}
    void componentComplete() override { follow(*m_app); }

    AppModel* m_app = nullptr;
    QString m_file;
    double m_fraction = 0;
};

} // namespace velmo
