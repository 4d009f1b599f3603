#pragma once
#include "app/model/app_model.h"
#include "app/stickers/sticker_collection.h"

namespace velmo {

/// A sticker set that the user came across through one of its stickers. Shows its contents, or how far
/// fetching it has got.
class SetCard : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the chat view has it")
    Q_PROPERTY(StickerCollection* collection READ collection CONSTANT)
    Q_PROPERTY(QString title READ title NOTIFY changed)
    /// The line under the title: the number of stickers, or where the set comes from.
    Q_PROPERTY(QString subtitle READ subtitle NOTIFY changed)
    Q_PROPERTY(State state READ state NOTIFY changed)
    /// How much of the set has arrived, from 0 to 1.
    Q_PROPERTY(double fraction MEMBER m_fraction NOTIFY changed)
    /// The text shown in place of the stickers while there are none.
    Q_PROPERTY(QString explanation READ explanation NOTIFY changed)
    /// A model of TileRow.
    Q_PROPERTY(QAbstractItemModel* stickers READ stickers CONSTANT)
    Q_PROPERTY(int columns READ columns WRITE set_columns NOTIFY changed)
    Q_PROPERTY(int count READ count NOTIFY changed)
    /// Whether the set is one of the user's own.
    Q_PROPERTY(bool added READ is_added NOTIFY changed)
    /// Whether the set can be imported instead, or is being imported.
    Q_PROPERTY(bool importable READ is_importable NOTIFY changed)
    Q_PROPERTY(bool importing MEMBER m_is_importing NOTIFY changed)
    Q_PROPERTY(QString failure MEMBER m_failure NOTIFY changed)

public:
    enum State { Asking, Arriving, Here, NobodyOnline, Incomplete };
    Q_ENUM(State)

    /// The sticker through which the user came across the set.
    struct Sample {
        std::string message;
        std::string set;
        QString title;
        QString sender; ///< empty if the user sent it
    };
    SetCard(AppModel& app, StickerCollection& collection, Sample sample);
    ~SetCard() override;

    StickerCollection* collection() const { return m_collection; }
    QString title() const;
    QString subtitle() const;
    State state() const { return count() > 0 ? Here : m_fetch; }
    QString explanation() const;
    TileRows* stickers() { return &m_stickers; }
    int columns() const { return m_columns; }
    void set_columns(int columns);
    int count() const { return m_set ? static_cast<int>(m_set->count) : 0; }
    bool is_added() const { return m_set && m_set->added; }
    bool is_importable() const;

    Q_INVOKABLE void add();
    Q_INVOKABLE void remove();
    /// Asks the members of the chat for the set.
    Q_INVOKABLE void ask();
    Q_INVOKABLE void importSet();

Q_SIGNALS:
    void changed();

private:
    void read();

    StickerCollection* m_collection;
    Sample m_sample;
    std::optional<StickerSet> m_set; ///< set once it has arrived
    TileRows m_stickers;
    int m_columns = 5;
    State m_fetch = Asking;
    double m_fraction = 0;
    bool m_asks_when_gone = false; ///< the user has just removed the set, so ask for it again once it's gone
    bool m_is_importing = false;
    QString m_failure;
    QString m_missing; ///< what the last import left out
};

} // namespace velmo
