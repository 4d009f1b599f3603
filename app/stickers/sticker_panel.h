#pragma once
#include "app/stickers/sticker_collection.h"

#include <QQmlParserStatus>

namespace velmo {

/// A button above the sticker grid that leads to one of its sections.
struct StickerSection {
    Q_GADGET
    Q_PROPERTY(QString title MEMBER title)
    /// The first sticker as a StickerTile. Undefined for an empty set and for the recent stickers.
    Q_PROPERTY(QVariant tile READ first_tile)
    Q_PROPERTY(bool recent MEMBER is_recent)
    /// The section's first row in the grid.
    Q_PROPERTY(int row MEMBER row)

public:
    QString id;
    QString title;
    bool is_recent = false;
    int row = 0;
    std::optional<StickerTile> first;

    QVariant first_tile() const { return first ? QVariant::fromValue(*first) : QVariant(); }
    const QString& key() const { return id; }
    bool operator==(const StickerSection&) const = default;
};

/// The contents of the panel over the composer: the user's stickers, grouped by set, and their GIFs. It opens
/// on the tab that was last open since the program started.
class StickerPanel : public QObject, public QQmlParserStatus {
    Q_OBJECT
    QML_ELEMENT
    Q_INTERFACES(QQmlParserStatus)
    Q_PROPERTY(StickerCollection* collection MEMBER m_collection REQUIRED)
    Q_PROPERTY(Tab tab READ tab WRITE set_tab NOTIFY tabChanged)
    /// The number of stickers or GIFs in a row.
    Q_PROPERTY(int stickerColumns READ sticker_columns WRITE set_sticker_columns NOTIFY changed)
    Q_PROPERTY(int gifColumns READ gif_columns WRITE set_gif_columns NOTIFY changed)
    /// Models of TileRow.
    Q_PROPERTY(QAbstractItemModel* stickers READ stickers CONSTANT)
    Q_PROPERTY(QAbstractItemModel* gifs READ gifs CONSTANT)
    /// A model of StickerSection.
    Q_PROPERTY(QAbstractItemModel* sections READ sections CONSTANT)
    Q_PROPERTY(bool hasSets READ has_sets NOTIFY changed)
    Q_PROPERTY(bool hasGifs READ has_gifs NOTIFY changed)

public:
    enum Tab { Stickers, Gifs };
    Q_ENUM(Tab)

    using QObject::QObject;

    Tab tab() const { return s_tab; }
    void set_tab(Tab tab);
    int sticker_columns() const { return m_sticker_columns; }
    void set_sticker_columns(int columns);
    int gif_columns() const { return m_gif_columns; }
    void set_gif_columns(int columns);
    TileRows* stickers() { return &m_stickers; }
    TileRows* gifs() { return &m_gifs; }
    RowList<StickerSection>* sections() { return &m_sections; }
    bool has_sets() const { return m_has_sets; }
    bool has_gifs() const { return m_gifs.rowCount() > 0; }

Q_SIGNALS:
    void tabChanged();
    void changed();

private:
    void classBegin() override {}
    void componentComplete() override;
    void read();
    void read_stickers();
    void read_gifs();

    static Tab s_tab;
    StickerCollection* m_collection = nullptr;
    bool m_is_complete = false;
    int m_sticker_columns = 5;
    int m_gif_columns = 3;
    TileRows m_stickers;
    TileRows m_gifs;
    RowList<StickerSection> m_sections;
    bool m_has_sets = false;
};

} // namespace velmo
