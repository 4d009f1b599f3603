#pragma once
#include "app/model/app_model.h"

namespace velmo {

/// What the server grants the user's account, and how much of it is used up, as text.
class LimitRows : public QObject {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(AppModel* app READ app WRITE set_app REQUIRED)
    /// Each with its title and its value. Empty until the server has reported them.
    Q_PROPERTY(QVariantList rows READ rows NOTIFY changed)
    Q_PROPERTY(QString footnote READ footnote NOTIFY changed)

public:
    using QObject::QObject;

    AppModel* app() const { return m_app; }
    void set_app(AppModel* app);
    QVariantList rows() const;
    QString footnote() const;

    /// The same for limits from another source.
    static std::vector<std::pair<QString, QString>> rows_of(const AccountLimits& limits);

Q_SIGNALS:
    void changed();

private:
    AppModel* m_app = nullptr;
};

} // namespace velmo
