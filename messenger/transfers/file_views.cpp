#include "messenger/transfers/file_views.h"

#include "messenger/engine/state.h"
#include "messenger/transfers/transfers.h"
#include "store/rows.h"

namespace velmo {
namespace {

/// A file without its key and its large preview, which lists of messages don't show.
struct ShownFile : Record<ShownFile>, FileView {
    Word<FileKind> kind_word;
    Word<FileState> state_word;
    std::optional<std::string> sticker_set;
    std::optional<std::string> sticker_title;
    std::optional<std::string> sticker_emoji;

    static constexpr std::string_view table = "file";
    static constexpr std::tuple columns{
        key_column("id", &FileView::id),
        column("name", &FileView::name),
        column("mime", &FileView::mime),
        column("size", &FileView::size),
        column("kind", &ShownFile::kind_word),
        column("sha256", &FileView::sha256),
        column("thumb", &FileView::thumb),
        column("state", &ShownFile::state_word),
        column("duration", &FileView::duration),
        column("stickerSet", &ShownFile::sticker_set),
        column("stickerTitle", &ShownFile::sticker_title),
        column("stickerEmoji", &ShownFile::sticker_emoji),
    };
};

} // namespace

sqlite::Result<std::map<std::string, FileView>> file_views(const MessengerState& state,
                                                           sqlite::Connection& db, const std::string& ids) {
    static const auto sql = ShownFile::select_sql() + " WHERE id IN (SELECT value FROM json_each(?))";
    std::map<std::string, FileView> files;
    auto take = [&](ShownFile&& file) {
        file.kind = file.kind_word;
        file.state = file.state_word;
        if (file.kind == FileKind::Sticker && file.sticker_set && file.sticker_title)
            file.sticker = {std::move(*file.sticker_set), std::move(*file.sticker_title),
                            std::move(file.sticker_emoji)};
        file.error = state.transfers.why_not_kept(file.id);
        if (file.error)
            file.state = FileState::Failed;
        files.emplace(file.id, static_cast<FileView&&>(file));
    };
    TRY(db.each<ShownFile>(take, sql, ids));
    return files;
}

} // namespace velmo
