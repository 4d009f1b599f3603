#include "server/pads.h"

#include "core/base64url.h"
#include "core/secret.h"

#include <algorithm>
#include <bit>

namespace velmo::server {

namespace {

/// In UTF-16 units. More than clients write, and always smaller than the largest frame when written as JSON.
constexpr std::size_t longest_text = 150'000;
constexpr std::size_t most_pads = 50;

void refuse(Connection& connection, const std::string& pad, std::string_view code) {
    connection.send({{"t", "error"}, {"pad", pad}, {"code", code}});
}

/// Two positions, or null.
json::Value to_json(const std::optional<std::pair<std::int64_t, std::int64_t>>& selection) {
    return selection ? json::Value(json::Array{selection->first, selection->second}) : json::Value();
}

std::optional<std::pair<std::int64_t, std::int64_t>> selection_of(const json::Object& frame) {
    const auto* ends = frame.array("sel");
    if (!ends || ends->size() != 2)
        return std::nullopt;
    auto first = (*ends)[0].as_integer(), second = (*ends)[1].as_integer();
    if (!first || !second || *first < 0 || *second < 0)
        return std::nullopt;
    return std::pair(*first, *second);
}

LetterName any_name() {
    LetterName name{.writer = 0, .count = 1};
    while (name.writer == 0)
        name.writer = std::bit_cast<std::uint64_t>(random_bytes<8>());
    return name;
}

SharedText unnamed(std::u16string_view units) {
    TextOp op;
    op.insert(units);
    SharedText text;
    auto next = any_name();
    text.edit(op, next);
    return text;
}

} // namespace

/// Somebody who joins names the letters that the text had at this revision.
void Pads::Pad::take_names(const json::Object& frame) {
    const auto names = frame.text("runs");
    if (is_named || !names || frame.integer("rev").value_or(0) != revision)
        return;
    if (auto named = SharedText::read(text.units(), *names)) {
        text = std::move(*named);
        is_named = true;
    }
}

Pads::Editor* Pads::Pad::find(const Connection& connection) {
    auto editor = std::ranges::find(editors, &connection, &Editor::connection);
    return editor == editors.end() ? nullptr : &*editor;
}

json::Array Pads::Pad::people() const {
    json::Array people;
    for (const auto& editor : editors) {
        json::Object person = {{"s", editor.id}, {"a", editor.account}};
        if (editor.selection)
            person.set("sel", to_json(editor.selection));
        people.emplace_back(std::move(person));
    }
    return people;
}

void Pads::Pad::tell_others(const Connection& connection, const json::Object& frame) const {
    for (const auto& editor : editors)
        if (editor.connection != &connection)
            editor.connection->send(frame);
}

bool Pads::receive(Connection& connection, const AccountId& account, const json::Object& frame) {
    auto type = frame.text("t").value_or("");
    if (!type.starts_with("pad-"))
        return false;
    // The names of notes can't be guessed, so anybody who knows one may join.
    std::string id(frame.text("pad").value_or(""));
    if (!b64url_array<32>(id))
        return false;
    if (type == "pad-join")
        join(connection, account, id, frame);
    else if (type == "pad-op")
        edit(connection, id, frame);
    else if (type == "pad-sel")
        select(connection, id, frame);
    else if (type == "pad-leave")
        leave(connection, id);
    else
        return false;
    return true;
}

void Pads::join(Connection& connection, const AccountId& account, const std::string& id,
                const json::Object& frame) {
    auto pad = m_pads.find(id);
    if (pad == m_pads.end()) {
        if (open_in(connection).size() >= most_pads)
            return refuse(connection, id, "too_many");
        const auto seed = textop::string_to_utf16(frame.text("seed").value_or(""));
        if (seed.size() > longest_text)
            return refuse(connection, id, "too_long");
        pad = m_pads.emplace(id, Pad{.text = unnamed(seed)}).first;
    }
    pad->second.take_names(frame);
    auto& [text, is_named, revision, editors] = pad->second;
    const bool is_new = !pad->second.find(connection), knows_names = frame.text("runs").has_value();
    if (is_new)
        editors.push_back({.connection = &connection,
                           .id = b64url(random_bytes<9>()),
                           .account = account,
                           .knows_names = knows_names,
                           .next = any_name()});
    auto people = pad->second.people();
    json::Object answer{{"t", "pad"},
                        {"pad", id},
                        {"text", textop::utf16_to_string(text.units())},
                        {"rev", revision},
                        {"people", people}};
    if (knows_names)
        answer.set("runs", is_named ? text.names() : "");
    connection.send(answer);
    if (is_new)
        pad->second.tell_others(connection,
                                {{"t", "pad-people"}, {"pad", id}, {"people", std::move(people)}});
    drop_slow_editors(id);
}

void Pads::edit(Connection& connection, const std::string& id, const json::Object& frame) {
    auto entry = m_pads.find(id);
    if (entry == m_pads.end() || !entry->second.find(connection))
        return refuse(connection, id, "not_open");
    auto& pad = entry->second;
    auto base = frame.integer("base").value_or(-1);
    if (base >= 0 && base < pad.revision)
        return connection.send({{"t", "pad-stale"}, {"pad", id}, {"rev", pad.revision}});

    const auto* edit = frame.find("op");
    auto op = edit ? TextOp::from_json(*edit) : std::nullopt;
    if (!op || base != pad.revision || op->base_len() != pad.text.units().size())
        return refuse(connection, id, "bad_op");
    if (op->target_len() > std::max(longest_text, pad.text.units().size()))
        return refuse(connection, id, "too_long");

    std::string names(frame.text("runs").value_or(""));
    if (names.empty() || !pad.is_named) {
        const auto before = pad.text;
        pad.text.edit(*op, pad.find(connection)->next);
        names = pad.text.names_since(before);
    } else if (!pad.text.apply(*op, names)) {
        return refuse(connection, id, "bad_op");
    }
    ++pad.revision;
    for (auto& editor : pad.editors)
        if (auto& selection = editor.selection)
            selection = {op->transform_position(selection->first), op->transform_position(selection->second)};
    connection.send({{"t", "pad-ack"}, {"pad", id}, {"rev", pad.revision}});
    const json::Object news{{"t", "pad-op"}, {"pad", id}, {"op", *edit}, {"rev", pad.revision}};
    auto named = news;
    named.set("runs", std::move(names));
    for (const auto& editor : pad.editors)
        if (editor.connection != &connection)
            editor.connection->send(editor.knows_names ? named : news);
    drop_slow_editors(id);
}

void Pads::select(Connection& connection, const std::string& id, const json::Object& frame) {
    auto pad = m_pads.find(id);
    auto* editor = pad == m_pads.end() ? nullptr : pad->second.find(connection);
    if (!editor)
        return;
    editor->selection = selection_of(frame);
    pad->second.tell_others(
        connection, {{"t", "pad-sel"}, {"pad", id}, {"s", editor->id}, {"sel", to_json(editor->selection)}});
    drop_slow_editors(id);
}

void Pads::leave(Connection& connection, const std::string& id) {
    take_out(connection, id);
    drop_slow_editors(id);
}

void Pads::take_out(Connection& connection, const std::string& id) {
    auto pad = m_pads.find(id);
    if (pad == m_pads.end())
        return;
    auto& editors = pad->second.editors;
    if (std::erase_if(editors, [&](const Editor& editor) { return editor.connection == &connection; }) == 0)
        return;
    if (editors.empty())
        m_pads.erase(pad);
    else
        pad->second.tell_others(connection,
                                {{"t", "pad-people"}, {"pad", id}, {"people", pad->second.people()}});
}

void Pads::leave_all(Connection& connection) {
    for (const auto& id : open_in(connection))
        leave(connection, id);
}

void Pads::drop_slow_editors(const std::string& id) {
    const auto is_slow = [](const Editor& editor) { return editor.connection->backlog() > most_behind; };
    for (auto pad = m_pads.find(id); pad != m_pads.end(); pad = m_pads.find(id)) {
        const auto slow = std::ranges::find_if(pad->second.editors, is_slow);
        if (slow == pad->second.editors.end())
            return;
        auto& connection = *slow->connection;
        take_out(connection, id);
        refuse(connection, id, "behind");
    }
}

std::vector<std::string> Pads::open_in(const Connection& connection) {
    std::vector<std::string> ids;
    for (auto& [id, pad] : m_pads)
        if (pad.find(connection))
            ids.push_back(id);
    return ids;
}

} // namespace velmo::server
