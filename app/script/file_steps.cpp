#include "app/chat/attachments.h"
#include "app/chat/chat_view.h"
#include "app/content/full_picture.h"
#include "app/script/message_hand.h"
#include "app/script/step.h"
#include "core/json.h"
#include "core/print.h"
#include "messenger/files.h"
#include "messenger/storage_limit.h"
#include "platform/desktop/pictures.h"
#include "platform/file_io.h"

#include <QMimeData>

#include <cctype>
#include <cstring>
#include <ranges>

namespace velmo {
namespace {

bool has_file(const ChatItem& item) { return item.message->file.has_value(); }
bool is_their_file(const ChatItem& item) { return has_file(item) && !item.mine(); }
bool is_own_file(const ChatItem& item) { return has_file(item) && item.mine(); }
bool is_picture(const ChatItem& item) {
    return has_file(item) && item.message->file->kind == FileKind::Image;
}

/// Drops files on the open chat.
Routine<StepResult> attach(Actor& actor, std::string paths) {
    if (!co_await go_to_chat(actor))
        co_return {};
    actor.hand().drop(middle_of(*find_element(actor.window(), "messages")), files_of(paths));
    co_return {};
}

Routine<StepResult> write_caption(Actor& actor, std::string text) {
    if (!co_await actor.write("caption", QString::fromStdString(text)))
        co_return std::unexpected("no send box");
    co_return {};
}

Routine<StepResult> click_in_box(Actor& actor, QString button) {
    if (!co_await actor.click(std::move(button)))
        co_return std::unexpected("no send box");
    co_return {};
}
Routine<StepResult> send_box(Actor& actor, std::string) {
    co_return co_await click_in_box(actor, "box-send");
}
Routine<StepResult> cancel_box(Actor& actor, std::string) {
    co_return co_await click_in_box(actor, "box-cancel");
}

/// Pastes a picture without using the clipboard, which somebody else may need.
Routine<StepResult> paste_image(Actor& actor, std::string path) {
    const auto content = files::read(path);
    if (!content || !*content)
        co_return std::unexpected(std::strerror(content ? ENOENT : content.error().number));
    const auto format = pictures::format_of(**content);
    if (!format)
        co_return std::unexpected("not a picture");
    if (!co_await go_to_chat(actor))
        co_return {};
    QMimeData copied;
    copied.setData(pictures::media_type(*format),
                   QByteArray(reinterpret_cast<const char*>((*content)->data()), std::ssize(**content)));
    actor.chat()->attachments()->paste(copied);
    co_return {};
}

/// A picture that hasn't arrived yet opens with its preview.
Routine<StepResult> open_picture(Actor& actor, std::string) {
    const auto message = co_await find_newest(actor, is_picture);
    if (!message)
        co_return std::unexpected("no picture");
    const bool is_here = ChatFile{message->message}.is_here();
    if (!is_here || !co_await reveal(actor, *message) ||
        !co_await actor.click("pic-" + QString::fromStdString(message->message->file->id)))
        actor.home().openPicture(QVariant::fromValue(*message));
    co_return {};
}

Routine<StepResult> zoom(Actor& actor, std::string argument) {
    auto* picture = qobject_cast<FullPicture*>(find_element(actor.window(), "lightbox-picture"));
    if (!picture)
        co_return std::unexpected("no picture open");
    const auto factor = read_number(argument);
    if (!factor)
        co_return std::unexpected("zoom:F");
    picture->set_zoom(*factor);
    co_return {};
}

/// Requests the newest file from somebody else again. It needn't be in view.
Routine<StepResult> fetch(Actor& actor, std::string) {
    const auto message = co_await find_newest(actor, is_their_file);
    if (!message)
        co_return std::unexpected("no file");
    operations::fetch_file(actor.app().messenger(), message->message->file->id);
    co_return {};
}

Routine<StepResult> open_file(Actor& actor, std::string) {
    const auto message = co_await find_newest(actor, is_their_file);
    if (!message || !co_await choose(actor, *message, "menu-open"))
        co_return std::unexpected("no file");
    co_return {};
}

Routine<StepResult> save_file(Actor& actor, std::string path) {
    const auto message = co_await find_newest(actor, has_file);
    if (!message)
        co_return std::unexpected("no file");
    report_failure(
        actor, "export",
        operations::save_file_as(actor.app().messenger(), message->message->file->id, full_path(path)));
    co_return {};
}

/// Shows who has the newest file that the user sent.
Routine<StepResult> show_holders(Actor& actor, std::string) {
    const auto message = co_await find_newest(actor, is_own_file);
    if (!message)
        co_return std::unexpected("no file of ours");
    // With a single recipient, this is always shown.
    co_await unfold(actor, *message, "deliv-" + QString::fromStdString(message->message->file->id));
    co_return {};
}

std::string capitalised(std::string_view word) {
    std::string text(word);
    text.front() = static_cast<char>(std::toupper(text.front()));
    return text;
}

Routine<StepResult> print_files(Actor& actor, std::string) {
    const auto chat = actor.home().chat().toStdString();
    if (chat.empty())
        co_return std::unexpected("no chat");
    constexpr std::size_t most = 200;
    const auto messages = views::message_page(actor.app().messenger(), chat, most);
    json::Array files;
    for (const MessageEntry& message : messages.value_or(std::vector<MessageEntry>()) | std::views::reverse) {
        if (message.file)
            files.push_back(json::Object{{"name", message.file->name},
                                         {"state", std::string(word_of(message.file->state))},
                                         {"size", message.file->size},
                                         {"msg", message.id},
                                         {"mine", message.mine},
                                         {"status", capitalised(word_of(message.status))}});
    }
    print_line(json::write(json::Object{{"files", std::move(files)}}));
    co_return {};
}

/// Does the same as the switch on the person's info page.
Routine<StepResult> save_their_files(Actor& actor, std::string argument) {
    const ChatEntry* chat = actor.app().chat(actor.home().chat().toStdString());
    if (actor.home().chat().isEmpty())
        co_return std::unexpected("no chat");
    if (!chat || chat->kind == ChatKind::Group || !chat->peer)
        co_return std::unexpected("not a chat of two");
    operations::set_saves_files_of(actor.app().messenger(), *chat->peer, argument == "on");
    co_return {};
}

Routine<StepResult> limit_storage(Actor& actor, std::string argument) {
    const auto bytes = read_count(argument);
    if (!bytes && argument != "none")
        co_return std::unexpected("limit-storage:BYTES|none");
    const auto limited = co_await actor.outcome_of(operations::limit_storage(actor.app().messenger(), bytes));
    if (!limited)
        co_return std::unexpected(limited.error().message());
    co_return {};
}

} // namespace

std::span<const Step> file_steps() {
    static constexpr Step steps[] = {
        {"attach", attach},
        {"caption", write_caption},
        {"box-send", send_box},
        {"box-cancel", cancel_box},
        {"paste-image", paste_image},
        {"picture", open_picture},
        {"zoom", zoom},
        {"fetch", fetch},
        {"open-file", open_file},
        {"export", save_file},
        {"deliveries", show_holders},
        {"print-files", print_files},
        {"save-files", save_their_files},
        {"limit-storage", limit_storage},
    };
    return steps;
}

} // namespace velmo
