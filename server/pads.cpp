#include "server/pads.h"

#include "core/base64url.h"
#include "core/secret.h"

#include <algorithm>

namespace velmo::server {

namespace {

/// In UTF-16 units. More than clients write, and always smaller than the largest frame when written as JSON.
constexpr std::size_t longest_text = 150'000;
constexpr std::size_t most_pads = 50;

void refuse(Connection& connection, const std::string& note, std::string_view code) {
    connection.send({{"t", "error"}, {"pad", note}, {"code", code}});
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

/// What programs write that don't name letters. Nobody merges it here, so any names will do.
SharedText plain(std::u16string_view units) {
    SharedText text;
    text.insert(0, units, {1, 1});
    return text;
}

} // namespace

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
    std::string note(frame.text("pad").value_or(""));
    if (!b64url_array<32>(note))
        return false;
    const Key key{note, frame.text("runs") ? Letters::Named : Letters::Plain};
    if (type == "pad-join")
        join(connection, account, key, frame);
    else if (type == "pad-op")
        edit(connection, key, frame);
    else if (type == "pad-sel")
        select(connection, key, frame);
    else if (type == "pad-leave")
        leave(connection, key);
    else
        return false;
    return true;
}

void Pads::join(Connection& connection, const AccountId& account, const Key& key, const json::Object& frame) {
    auto pad = m_pads.find(key);
    if (pad == m_pads.end()) {
        if (open_in(connection).size() >= most_pads)
            return refuse(connection, key.note, "too_many");
        const auto seed = textop::string_to_utf16(frame.text("seed").value_or(""));
        auto text = key.letters == Letters::Plain ? plain(seed)
                                                  : SharedText::read(seed, frame.text("runs").value_or(""));
        if (!text)
            return refuse(connection, key.note, "bad_op");
        if (seed.size() > longest_text)
            return refuse(connection, key.note, "too_long");
        pad = m_pads.emplace(key, Pad{.text = std::move(*text)}).first;
    }
    auto& [text, revision, editors] = pad->second;
    const bool is_new = !pad->second.find(connection);
    if (is_new)
        editors.push_back({&connection, b64url(random_bytes<9>()), account});
    auto people = pad->second.people();
    json::Object answer{{"t", "pad"},
                        {"pad", key.note},
                        {"text", textop::utf16_to_string(text.units())},
                        {"rev", revision},
                        {"people", people}};
    if (key.letters == Letters::Named)
        answer.set("runs", text.names());
    connection.send(answer);
    if (is_new)
        pad->second.tell_others(connection,
                                {{"t", "pad-people"}, {"pad", key.note}, {"people", std::move(people)}});
    drop_slow_editors(key);
}

void Pads::edit(Connection& connection, const Key& key, const json::Object& frame) {
    auto entry = m_pads.find(key);
    if (entry == m_pads.end() || !entry->second.find(connection))
        return refuse(connection, key.note, "not_open");
    auto& pad = entry->second;
    auto base = frame.integer("base").value_or(-1);
    if (base >= 0 && base < pad.revision)
        return connection.send({{"t", "pad-stale"}, {"pad", key.note}, {"rev", pad.revision}});

    const auto* edit = frame.find("op");
    auto op = edit ? TextOp::from_json(*edit) : std::nullopt;
    const auto length = pad.text.units().size();
    if (!op || base != pad.revision || op->base_len() != length)
        return refuse(connection, key.note, "bad_op");
    if (op->target_len() > std::max(longest_text, length))
        return refuse(connection, key.note, "too_long");
    if (key.letters == Letters::Plain)
        pad.text = plain(*op->apply(pad.text.units()));
    else if (!pad.text.apply(*op, frame.text("runs").value_or("")))
        return refuse(connection, key.note, "bad_op");

    ++pad.revision;
    for (auto& editor : pad.editors)
        if (auto& selection = editor.selection)
            selection = {op->transform_position(selection->first), op->transform_position(selection->second)};
    connection.send({{"t", "pad-ack"}, {"pad", key.note}, {"rev", pad.revision}});
    json::Object news{{"t", "pad-op"}, {"pad", key.note}, {"op", *edit}, {"rev", pad.revision}};
    if (key.letters == Letters::Named)
        news.set("runs", std::string(*frame.text("runs")));
    pad.tell_others(connection, news);
    drop_slow_editors(key);
}

void Pads::select(Connection& connection, const Key& key, const json::Object& frame) {
    auto pad = m_pads.find(key);
    auto* editor = pad == m_pads.end() ? nullptr : pad->second.find(connection);
    if (!editor)
        return;
    editor->selection = selection_of(frame);
    pad->second.tell_others(
        connection,
        {{"t", "pad-sel"}, {"pad", key.note}, {"s", editor->id}, {"sel", to_json(editor->selection)}});
    drop_slow_editors(key);
}

void Pads::leave(Connection& connection, const Key& key) {
    take_out(connection, key);
    drop_slow_editors(key);
}

void Pads::take_out(Connection& connection, const Key& key) {
    auto pad = m_pads.find(key);
    if (pad == m_pads.end())
        return;
    auto& editors = pad->second.editors;
    if (std::erase_if(editors, [&](const Editor& editor) { return editor.connection == &connection; }) == 0)
        return;
    if (editors.empty())
        m_pads.erase(pad);
    else
        pad->second.tell_others(connection,
                                {{"t", "pad-people"}, {"pad", key.note}, {"people", pad->second.people()}});
}

void Pads::leave_all(Connection& connection) {
    for (const auto& key : open_in(connection))
        leave(connection, key);
}

void Pads::drop_slow_editors(const Key& key) {
    const auto is_slow = [](const Editor& editor) { return editor.connection->backlog() > most_behind; };
    for (auto pad = m_pads.find(key); pad != m_pads.end(); pad = m_pads.find(key)) {
        const auto slow = std::ranges::find_if(pad->second.editors, is_slow);
        if (slow == pad->second.editors.end())
            return;
        auto& connection = *slow->connection;
        take_out(connection, key);
        refuse(connection, key.note, "behind");
    }
}

std::vector<Pads::Key> Pads::open_in(const Connection& connection) {
    std::vector<Key> keys;
    for (auto& [key, pad] : m_pads)
        if (pad.find(connection))
            keys.push_back(key);
    return keys;
}

} // namespace velmo::server
