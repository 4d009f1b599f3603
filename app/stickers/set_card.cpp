/*
 * Shows the sticker set that a sample belongs to, and requests it if it isn't here. Fetch events,
 * changes of the collection and refreshes of the app all lead to read(), which loads the set anew
 * and emits changed. The fetch state, the import's result and the stored set together decide the
 * texts that the card offers.
 */
#include "app/stickers/set_card.h"

#include "app/locale/texts.h"
#include "app/stickers/telegram_link.h"

namespace velmo {
namespace {

SetCard::State state_of(events::StickerFetch::State fetch) {
    switch (fetch) {
    case events::StickerFetch::State::Asked:
        return SetCard::Asking;
    case events::StickerFetch::State::Downloading:
        return SetCard::Arriving;
    case events::StickerFetch::State::Stored:
        return SetCard::Here;
    case events::StickerFetch::State::NoAnswer:
        return SetCard::NobodyOnline;
    case events::StickerFetch::State::Failed:
        return SetCard::Incomplete;
    }
    // Reached only by a value outside the enumerators. Without a default case, compilers can warn
    // when a new state isn't handled.
    return SetCard::Asking;
}

} // namespace

SetCard::SetCard(AppModel& app, StickerCollection& collection, Sample sample)
    : m_collection(&collection), m_sample(std::move(sample)) {
    app.follow(this, [this](const events::StickerFetch& event) {
        // Events for other sets arrive here as well.
        if (event.set != m_sample.set)
            return;
        m_fetch = state_of(event.state);
        m_fraction = event.fraction;
        read();
    });
    connect(&collection, &StickerCollection::changed, this, &SetCard::read);
    connect(&app, &AppModel::refreshed, this, &SetCard::read);
    // Read before deciding, so that a set which is already here isn't requested.
    read();
    if (count() == 0)
        ask();
}

// A card that goes away before its set has come withdraws the request.
SetCard::~SetCard() {
    if (count() == 0)
        operations::give_up_sticker_set(m_collection->messenger(), m_sample.set);
}

void SetCard::read() {
    const Messenger& messenger = m_collection->messenger();
    m_set = views::sticker_set(messenger, m_sample.set);
    std::vector<TileRow> rows;
    // A set can be known while it has no stickers yet; it then gets no section.
    if (m_set && m_set->count > 0)
        add_section(rows, "card", {},
                    views::stickers_of(messenger, m_sample.set).value_or(std::vector<Sticker>()), m_columns);
    m_stickers.show(std::move(rows));
    // The count is tested first, so the flag from remove() survives reads that still find the set.
    // Once the set is gone, exchange clears the flag, and the card requests the set a single time.
    if (count() == 0 && std::exchange(m_asks_when_gone, false))
        ask();
    Q_EMIT changed();
}

void SetCard::set_columns(int columns) {
    // The rows are laid out by column count, so a new count needs a new read; the same one is
    // ignored.
    if (std::exchange(m_columns, columns) != columns)
        read();
}

QString SetCard::title() const { return m_set ? QString::fromStdString(m_set->title) : m_sample.title; }

QString SetCard::subtitle() const {
    if (count() == 0)
        return is_from_telegram(m_sample.set) ? telegram_link(m_sample.set) : "Sticker set";
    // For example "1 sticker" or "12 stickers · yours", followed by what an import reported as
    // missing.
    QString subtitle = QString("%1 sticker%2").arg(count()).arg(count() == 1 ? "" : "s");
    if (is_added())
        subtitle += " · yours";
    return subtitle + m_missing;
}

QString SetCard::explanation() const {
    const bool is_nameless = m_sample.sender.isEmpty();
    const QString sender = is_nameless ? "them" : in_its_own_direction(m_sample.sender);
    switch (state()) {
    case Asking:
        return "Asking " + sender + "…";
    case Arriving:
        return "Getting it from " + sender + "…";
    case NobodyOnline:
        return "Nobody who has it is online. It comes when " + (is_nameless ? "they are." : sender + " is.");
    case Incomplete:
        return "It didn't come whole.";
    case Here:
        break;
    }
    return {};
}

// Importing is offered only for sets from Telegram, and only once the request has found nobody or
// has failed.
bool SetCard::is_importable() const {
    return is_from_telegram(m_sample.set) && (state() == NobodyOnline || state() == Incomplete);
}

void SetCard::add() { m_collection->addSet(QString::fromStdString(m_sample.set)); }

void SetCard::remove() {
    // Set before the removal, so that a read during the call already sees it.
    m_asks_when_gone = true;
    m_collection->removeSet(QString::fromStdString(m_sample.set));
}

void SetCard::ask() {
    // Replaces the outcome of an earlier request, such as NobodyOnline, while the new one runs.
    m_fetch = Asking;
    operations::request_sticker_set(m_collection->messenger(), m_sample.message);
    Q_EMIT changed();
}

void SetCard::importSet() {
    // Drops the part up to the first colon: "x:cats" gives "cats". Without a colon, npos + 1 wraps
    // to 0 and the whole id is the name.
    const auto name = m_sample.set.substr(m_sample.set.find(':') + 1);
    m_is_importing = true;
    m_failure.clear();
    Q_EMIT changed();
    m_collection->import_set(
        name, [self = QPointer(this), name](const StickerCollection::Imported& imported) {
            // The card may be destroyed before the import ends. QPointer is null then, and the
            // result is dropped.
            if (!self)
                return;
            self->m_is_importing = false;
            if (imported)
                self->m_missing = missing_from(*imported);
            else
                self->m_failure = import_failure(imported.error(), QString::fromStdString(name));
            Q_EMIT self->changed();
        });
}

} // namespace velmo
