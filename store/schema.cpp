#include "store/schema.h"

#include <fmt/format.h>

#include <array>
#include <string>

namespace velmo::schema {
namespace {

constexpr const char* first_tables = R"sql(
CREATE TABLE meta (
    key TEXT PRIMARY KEY NOT NULL,
    value BLOB NOT NULL
);

CREATE TABLE contact (
    account TEXT PRIMARY KEY NOT NULL,
    ik BLOB NOT NULL,
    name TEXT NOT NULL DEFAULT '',
    state TEXT NOT NULL DEFAULT 'active',
    addedAt INTEGER NOT NULL,
    alias TEXT,
    saveFiles BOOLEAN,
    folder TEXT,
    stranger BOOLEAN NOT NULL DEFAULT 0
);

CREATE TABLE knownPeer (
    account TEXT PRIMARY KEY NOT NULL,
    name TEXT NOT NULL DEFAULT '',
    alias TEXT,
    saveFiles BOOLEAN,
    folder TEXT,
    seenAt INTEGER NOT NULL
);

CREATE TABLE conversation (
    id TEXT PRIMARY KEY NOT NULL,
    kind TEXT NOT NULL,
    title TEXT,
    peer TEXT,
    timer INTEGER NOT NULL DEFAULT 0,
    createdAt INTEGER NOT NULL,
    lastTs INTEGER NOT NULL DEFAULT 0,
    preview TEXT,
    unread INTEGER NOT NULL DEFAULT 0,
    muted BOOLEAN NOT NULL DEFAULT 0,
    myRole TEXT,
    joinedAt INTEGER,
    "left" BOOLEAN NOT NULL DEFAULT 0,
    history BOOLEAN NOT NULL DEFAULT 1,
    rosterTs INTEGER NOT NULL DEFAULT 0,
    syncCursor TEXT,
    histDone BOOLEAN NOT NULL DEFAULT 0,
    invite BOOLEAN NOT NULL DEFAULT 0,
    invitedBy TEXT
);
CREATE INDEX conversation_lastTs ON conversation(lastTs);
CREATE INDEX conversation_peer ON conversation(peer);

CREATE TABLE member (
    conv TEXT NOT NULL,
    account TEXT NOT NULL,
    ik BLOB NOT NULL,
    name TEXT,
    role TEXT,
    addedAt INTEGER,
    PRIMARY KEY (conv, account)
);
CREATE INDEX member_account ON member(account);

CREATE TABLE message (
    id TEXT PRIMARY KEY NOT NULL,
    conv TEXT NOT NULL,
    author TEXT NOT NULL,
    ts INTEGER NOT NULL,
    type TEXT NOT NULL,
    text TEXT,
    fileId TEXT,
    replyTo TEXT,
    fwd TEXT,
    mentions TEXT,
    mentionsMe BOOLEAN NOT NULL DEFAULT 0,
    everyone BOOLEAN NOT NULL DEFAULT 0,
    status TEXT NOT NULL,
    error TEXT,
    expiresAt INTEGER,
    rec BLOB,
    sig BLOB,
    spk BLOB,
    editedAt INTEGER
);
CREATE INDEX message_conv_ts ON message(conv, ts);
CREATE INDEX message_expires ON message(expiresAt);

CREATE TABLE tombstone (
    id TEXT PRIMARY KEY NOT NULL,
    conv TEXT NOT NULL,
    author TEXT NOT NULL,
    ts INTEGER NOT NULL,
    rec BLOB,
    sig BLOB,
    spk BLOB
);
CREATE INDEX tombstone_conv ON tombstone(conv);

CREATE TABLE reaction (
    msg TEXT NOT NULL,
    author TEXT NOT NULL,
    emoji TEXT NOT NULL,
    PRIMARY KEY (msg, author, emoji)
);
CREATE INDEX reaction_msg ON reaction(msg);

CREATE TABLE receipt (
    msg TEXT NOT NULL REFERENCES message(id) ON DELETE CASCADE,
    account TEXT NOT NULL,
    state TEXT NOT NULL,
    ts INTEGER NOT NULL,
    PRIMARY KEY (msg, account)
);

CREATE TABLE messageEdit (
    msg TEXT NOT NULL,
    author TEXT NOT NULL,
    conv TEXT NOT NULL,
    ts INTEGER NOT NULL,
    id TEXT NOT NULL,
    text TEXT NOT NULL,
    mentions TEXT,
    everyone BOOLEAN NOT NULL DEFAULT 0,
    rec BLOB,
    sig BLOB,
    spk BLOB,
    PRIMARY KEY (msg, author)
);
CREATE INDEX messageEdit_conv ON messageEdit(conv);

CREATE TABLE file (
    id TEXT PRIMARY KEY NOT NULL,
    msg TEXT,
    name TEXT NOT NULL,
    mime TEXT NOT NULL,
    size INTEGER NOT NULL,
    kind TEXT NOT NULL,
    sha256 TEXT NOT NULL,
    thumb BLOB,
    preview BLOB,
    key BLOB,
    blob TEXT,
    getToken TEXT,
    state TEXT NOT NULL,
    savedRef TEXT,
    progress DOUBLE NOT NULL DEFAULT 0,
    duration DOUBLE,
    stickerSet TEXT,
    stickerTitle TEXT,
    stickerEmoji TEXT
);

CREATE TABLE fileBlock (
    file TEXT NOT NULL,
    idx INTEGER NOT NULL,
    data BLOB NOT NULL,
    PRIMARY KEY (file, idx)
);

CREATE TABLE outbox (
    seq INTEGER PRIMARY KEY AUTOINCREMENT,
    "to" TEXT NOT NULL,
    kind TEXT NOT NULL,
    envelope BLOB NOT NULL,
    msgId TEXT,
    createdAt INTEGER NOT NULL,
    attempts INTEGER NOT NULL DEFAULT 0
);

CREATE TABLE profilePhoto (
    account TEXT PRIMARY KEY NOT NULL,
    photoId TEXT NOT NULL,
    data BLOB NOT NULL,
    updatedAt INTEGER NOT NULL
);

CREATE TABLE poll (
    msg TEXT PRIMARY KEY NOT NULL,
    conv TEXT NOT NULL,
    options TEXT NOT NULL,
    multi BOOLEAN NOT NULL DEFAULT 0,
    closedAt INTEGER,
    closeId TEXT,
    closeRec BLOB,
    closeSig BLOB,
    closeSpk BLOB
);
CREATE INDEX poll_conv ON poll(conv);

CREATE TABLE pollVote (
    msg TEXT NOT NULL,
    voter TEXT NOT NULL,
    conv TEXT NOT NULL,
    choices TEXT NOT NULL,
    ts INTEGER NOT NULL,
    id TEXT NOT NULL,
    rec BLOB,
    sig BLOB,
    spk BLOB,
    PRIMARY KEY (msg, voter)
);
CREATE INDEX pollVote_conv ON pollVote(conv);

CREATE TABLE deferred (
    seq INTEGER PRIMARY KEY AUTOINCREMENT,
    mid TEXT,
    "from" TEXT NOT NULL,
    kind TEXT NOT NULL,
    senderIk BLOB NOT NULL,
    type TEXT NOT NULL,
    conv TEXT,
    envelope BLOB NOT NULL,
    ts INTEGER NOT NULL,
    receivedAt INTEGER NOT NULL
);
)sql";

constexpr const char* outbox_recipient_key = "ALTER TABLE outbox ADD COLUMN ik BLOB";

// Each entry uses the hidden rowid of its message. VACUUM may renumber the rows, so anybody who runs it must
// rebuild this table afterwards.
constexpr const char* message_search = R"sql(
CREATE VIRTUAL TABLE messageSearch USING fts5(
    body, conv UNINDEXED, ts UNINDEXED, tokenize = 'unicode61 remove_diacritics 2'
);

CREATE TRIGGER messageSearchInsert AFTER INSERT ON message
WHEN new.type IN ('text', 'file', 'poll') BEGIN
    INSERT INTO messageSearch(rowid, body, conv, ts)
    VALUES (new.rowid,
            coalesce(new.text, '') || ' ' || coalesce((SELECT name FROM file WHERE id = new.fileId), ''),
            new.conv, new.ts);
END;

CREATE TRIGGER messageSearchUpdate AFTER UPDATE OF text, fileId, type ON message BEGIN
    DELETE FROM messageSearch WHERE rowid = old.rowid;
    INSERT INTO messageSearch(rowid, body, conv, ts)
    SELECT new.rowid,
           coalesce(new.text, '') || ' ' || coalesce((SELECT name FROM file WHERE id = new.fileId), ''),
           new.conv, new.ts
    WHERE new.type IN ('text', 'file', 'poll');
END;

CREATE TRIGGER messageSearchDelete AFTER DELETE ON message BEGIN
    DELETE FROM messageSearch WHERE rowid = old.rowid;
END;

-- A file's row may come after its message, and its name may change: touching the message indexes it again.
CREATE TRIGGER fileSearchInsert AFTER INSERT ON file BEGIN
    UPDATE message SET fileId = fileId WHERE fileId = new.id;
END;

CREATE TRIGGER fileSearchUpdate AFTER UPDATE OF name ON file BEGIN
    UPDATE message SET fileId = fileId WHERE fileId = new.id;
END;

INSERT INTO messageSearch(rowid, body, conv, ts)
SELECT message.rowid, coalesce(message.text, '') || ' ' || coalesce(file.name, ''), message.conv, message.ts
FROM message LEFT JOIN file ON file.id = message.fileId
WHERE message.type IN ('text', 'file', 'poll');
)sql";

constexpr const char* stickers = R"sql(
CREATE TABLE stickerSet (
    id TEXT PRIMARY KEY NOT NULL,
    title TEXT NOT NULL,
    added BOOLEAN NOT NULL DEFAULT 0,
    position INTEGER NOT NULL DEFAULT 0,
    createdAt INTEGER NOT NULL,
    updatedAt INTEGER NOT NULL
);

CREATE TABLE sticker (
    "set" TEXT NOT NULL REFERENCES stickerSet(id) ON DELETE CASCADE,
    sha TEXT NOT NULL,
    position INTEGER NOT NULL,
    emoji TEXT,
    mime TEXT NOT NULL,
    w INTEGER NOT NULL,
    h INTEGER NOT NULL,
    animated BOOLEAN NOT NULL DEFAULT 0,
    data BLOB NOT NULL,
    PRIMARY KEY ("set", sha)
);
CREATE INDEX sticker_on_sha ON sticker(sha);

CREATE TABLE stickerUse (
    sha TEXT PRIMARY KEY NOT NULL,
    "set" TEXT NOT NULL,
    usedAt INTEGER NOT NULL
);

CREATE TABLE gif (
    sha TEXT PRIMARY KEY NOT NULL,
    mime TEXT NOT NULL,
    w INTEGER NOT NULL,
    h INTEGER NOT NULL,
    data BLOB NOT NULL,
    addedAt INTEGER NOT NULL
);
)sql";

constexpr const char* todos_and_notes = R"sql(
CREATE TABLE todo (
    id TEXT PRIMARY KEY NOT NULL,
    conv TEXT NOT NULL DEFAULT '',
    text TEXT NOT NULL,
    msg TEXT,
    doneAt INTEGER,
    createdAt INTEGER NOT NULL
);
CREATE INDEX todo_on_conv ON todo(conv);

CREATE TABLE todoList (
    id TEXT PRIMARY KEY NOT NULL,
    conv TEXT NOT NULL DEFAULT '',
    title TEXT NOT NULL,
    createdAt INTEGER NOT NULL
);
CREATE INDEX todoList_on_conv ON todoList(conv);

CREATE TABLE sharedNote (
    conv TEXT PRIMARY KEY NOT NULL,
    text TEXT NOT NULL,
    updatedAt INTEGER NOT NULL
);
)sql";

constexpr const char* indexes_for_long_chats = R"sql(
CREATE INDEX message_conv_ts_id ON message(conv, ts, id);
DROP INDEX message_conv_ts;
CREATE INDEX message_unread ON message(conv, mentionsMe) WHERE status = 'received';
CREATE INDEX message_files ON message(conv, ts, id) WHERE fileId IS NOT NULL;
CREATE INDEX message_fileId ON message(fileId) WHERE fileId IS NOT NULL;
)sql";

constexpr const char* index_for_newest_messages = "CREATE INDEX message_ts_id ON message(ts, id)";

constexpr const char* parked_envelopes = "ALTER TABLE outbox ADD COLUMN parked BOOLEAN NOT NULL DEFAULT 0";

/// The last text that others had, too. What differs from it was written by the user.
constexpr const char* common_text_of_notes =
    "ALTER TABLE sharedNote ADD COLUMN common TEXT NOT NULL DEFAULT ''";

// Lets members agree on the state of a group even if several of them change it at the same time.
constexpr const char* groups_that_agree = R"sql(
ALTER TABLE conversation ADD COLUMN heardTs INTEGER NOT NULL DEFAULT 0;
ALTER TABLE conversation ADD COLUMN photoId TEXT NOT NULL DEFAULT '';
ALTER TABLE conversation ADD COLUMN answerAt INTEGER;

CREATE TABLE groupPerson (
    conv TEXT NOT NULL,
    account TEXT NOT NULL,
    ik BLOB NOT NULL,
    refusedAt INTEGER,
    answeredAt INTEGER,
    answers INTEGER NOT NULL DEFAULT 0,
    PRIMARY KEY (conv, account)
);

CREATE TABLE groupNews (
    conv TEXT NOT NULL,
    account TEXT NOT NULL,
    ik BLOB NOT NULL,
    photo BOOLEAN NOT NULL DEFAULT 0,
    ts INTEGER,
    due INTEGER NOT NULL DEFAULT 0,
    PRIMARY KEY (conv, account)
);

CREATE TABLE goneChat (
    conv TEXT PRIMARY KEY NOT NULL,
    ts INTEGER NOT NULL,
    timer INTEGER NOT NULL DEFAULT 0,
    leftAt INTEGER,
    goodbyes INTEGER NOT NULL DEFAULT 0
);

ALTER TABLE messageEdit ADD COLUMN expiresAt INTEGER;
CREATE INDEX messageEdit_expiresAt ON messageEdit(expiresAt) WHERE expiresAt IS NOT NULL;

-- What members who catch up are sent.
CREATE INDEX tombstone_record ON tombstone(conv, ts, id) WHERE rec IS NOT NULL;
CREATE INDEX messageEdit_record ON messageEdit(conv, ts, id) WHERE rec IS NOT NULL;
CREATE INDEX pollVote_record ON pollVote(conv, ts, id) WHERE rec IS NOT NULL;
CREATE INDEX poll_record ON poll(conv, closedAt, closeId) WHERE closeRec IS NOT NULL;
)sql";

/// Covers the list of GIFs, which would otherwise be read across the pictures stored in each row.
constexpr const char* index_for_gifs = "CREATE INDEX gif_addedAt ON gif(addedAt, sha, w, h)";

constexpr const char* index_for_files_on_their_way = "CREATE INDEX file_state ON file(state)";
/// Keeps answers below their questions on both sides, whatever the clocks say.
constexpr const char* times_as_written =
    "ALTER TABLE conversation ADD COLUMN writtenTs INTEGER NOT NULL DEFAULT 0";

/// Finds marks against repeated messages, which expire.
constexpr const char* index_for_old_marks = "CREATE INDEX tombstone_ts ON tombstone(ts) WHERE rec IS NULL";

/// Covers what a grid of stickers needs before it has their pictures, which are stored in the same rows.
constexpr const char* index_for_stickers =
    "CREATE INDEX sticker_position ON sticker(\"set\", position, sha, emoji, w, h, animated)";

/// The new stickers of a set that is being replaced are stored under another row's name, and then take effect
/// all at once.
constexpr const char* versions_of_sticker_sets = R"sql(
ALTER TABLE stickerSet ADD COLUMN version TEXT;

CREATE VIEW stickerOfSet AS
SELECT shown.id AS "set", sha, sticker.position, emoji, w, h, animated, data
FROM stickerSet AS shown JOIN sticker ON sticker."set" = coalesce(shown.version, shown.id)
WHERE shown.title <> '';
)sql";

/// Notes that the user changed but that velmo may not have sent before it ended.
constexpr const char* unsent_notes = R"sql(
ALTER TABLE sharedNote ADD COLUMN unsent BOOLEAN NOT NULL DEFAULT 0;
CREATE INDEX sharedNote_unsent ON sharedNote(conv) WHERE unsent;
)sql";

/// When the user's messages to a group were last sent, and when people left the group. With this, people who
/// joined before the user heard of it are sent what they missed.
constexpr const char* words_in_groups = R"sql(
CREATE TABLE groupWord (
    conv TEXT NOT NULL,
    ts INTEGER NOT NULL,
    leftAt INTEGER,
    PRIMARY KEY (conv, ts)
) WITHOUT ROWID;
ALTER TABLE groupPerson ADD COLUMN goneAt INTEGER;
)sql";

/// Thousands of envelopes can be waiting for people who are offline.
constexpr const char* indexes_for_long_outboxes = R"sql(
CREATE INDEX outbox_msgId ON outbox(msgId);
CREATE INDEX outbox_to ON outbox("to");
CREATE INDEX outbox_untried ON outbox("to") WHERE parked = 0 AND attempts = 0 AND msgId IS NOT NULL;
)sql";

/// Earlier versions of a note that others had, since they may send changes based on them.
constexpr const char* versions_of_notes = R"sql(
CREATE TABLE noteVersion (
    conv TEXT NOT NULL,
    mark TEXT NOT NULL,
    text TEXT NOT NULL,
    writer TEXT NOT NULL,
    ts INTEGER NOT NULL,
    UNIQUE (conv, mark)
);
)sql";

/// Rejected envelopes wait for the user, so the search for what can be sent must not read through them.
constexpr const char* index_for_waiting_envelopes =
    "CREATE INDEX outbox_waiting ON outbox(\"to\") WHERE parked = 0";

/// The index holds texts as `search_words` gives them; see Connection::open.
constexpr const char* folded_search = R"sql(
DROP TRIGGER messageSearchInsert;
DROP TRIGGER messageSearchUpdate;
DROP TRIGGER messageSearchDelete;
DROP TABLE messageSearch;

CREATE VIRTUAL TABLE messageSearch USING fts5(
    body, conv UNINDEXED, ts UNINDEXED,
    tokenize = "unicode61 remove_diacritics 2 categories 'L* M* N* Co'"
);

CREATE TRIGGER messageSearchInsert AFTER INSERT ON message
WHEN new.type IN ('text', 'file', 'poll') BEGIN
    INSERT INTO messageSearch(rowid, body, conv, ts)
    VALUES (new.rowid,
            search_words(coalesce(new.text, '') || ' ' || coalesce((SELECT name FROM file WHERE id = new.fileId), '')),
            new.conv, new.ts);
END;

CREATE TRIGGER messageSearchUpdate AFTER UPDATE OF text, fileId, type ON message BEGIN
    DELETE FROM messageSearch WHERE rowid = old.rowid;
    INSERT INTO messageSearch(rowid, body, conv, ts)
    SELECT new.rowid,
           search_words(coalesce(new.text, '') || ' ' || coalesce((SELECT name FROM file WHERE id = new.fileId), '')),
           new.conv, new.ts
    WHERE new.type IN ('text', 'file', 'poll');
END;

CREATE TRIGGER messageSearchDelete AFTER DELETE ON message BEGIN
    DELETE FROM messageSearch WHERE rowid = old.rowid;
END;

INSERT INTO messageSearch(rowid, body, conv, ts)
SELECT message.rowid, search_words(coalesce(message.text, '') || ' ' || coalesce(file.name, '')), message.conv, message.ts
FROM message LEFT JOIN file ON file.id = message.fileId
WHERE message.type IN ('text', 'file', 'poll');
)sql";

/// Finds the reactions of one person, because the number of those that wait for their message is limited. The
/// index that this drops only repeated the beginning of the table's key.
constexpr const char* index_for_reactions = R"sql(
CREATE INDEX reaction_author ON reaction(author);
DROP INDEX reaction_msg;
)sql";

/// When people who are no longer in a group were last added. If a record lists them with that time, its
/// author doesn't know yet that they are gone.
constexpr const char* last_arrivals_in_groups = "ALTER TABLE groupPerson ADD COLUMN addedAt INTEGER";

/// Receipts that the senders of messages haven't received yet.
constexpr const char* untold_receipts = R"sql(
CREATE TABLE untoldReceipt (
    msg TEXT PRIMARY KEY NOT NULL REFERENCES message(id) ON DELETE CASCADE,
    account TEXT NOT NULL,
    state TEXT NOT NULL
);
CREATE INDEX untoldReceipt_account ON untoldReceipt(account);
)sql";

/// Lets the newest of the names count that somebody gave themselves.
constexpr const char* times_of_names = R"sql(
ALTER TABLE knownPeer ADD COLUMN namedAt INTEGER NOT NULL DEFAULT 0;
INSERT OR IGNORE INTO knownPeer(account, name, seenAt)
SELECT m.account, m.name, 0 FROM member m JOIN conversation c ON c.id = m.conv WHERE NOT c.invite AND m.name <> '';
)sql";

/// Somebody may give a message or file the same id as somebody else's (see messenger/records/sent_ids.h).
constexpr const char* ids_as_sent = R"sql(
ALTER TABLE message ADD COLUMN sentId TEXT;
ALTER TABLE message ADD COLUMN answered TEXT;
ALTER TABLE file ADD COLUMN sentId TEXT;
CREATE INDEX message_sentId ON message(sentId) WHERE sentId IS NOT NULL;
CREATE INDEX file_sentId ON file(sentId) WHERE sentId IS NOT NULL;
)sql";

/// Records that members passed on from people whom the user hasn't met yet, and the time up to which the user
/// has deleted a group.
constexpr const char* groups_against_inventions = R"sql(
CREATE TABLE earlyRecord (
    conv TEXT NOT NULL,
    author TEXT NOT NULL,
    ts INTEGER NOT NULL,
    rec BLOB NOT NULL,
    sig BLOB NOT NULL,
    spk BLOB NOT NULL,
    PRIMARY KEY (conv, sig)
);
CREATE TABLE deletedGroup (
    conv TEXT PRIMARY KEY NOT NULL,
    ts INTEGER NOT NULL
);
)sql";

/// Copies of notes that haven't been merged into the text yet. They say themselves which words their writers
/// deleted.
constexpr const char* copies_of_notes = R"sql(
DROP TABLE noteVersion;
CREATE TABLE noteCopy (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    conv TEXT NOT NULL,
    writer TEXT NOT NULL,
    envelope BLOB NOT NULL,
    UNIQUE (conv, writer)
);
ALTER TABLE sharedNote ADD COLUMN known TEXT NOT NULL DEFAULT '';
ALTER TABLE sharedNote ADD COLUMN deleted TEXT NOT NULL DEFAULT '';
UPDATE sharedNote SET known = common;
)sql";

constexpr const char* bases_of_group_changes = "ALTER TABLE conversation ADD COLUMN rosterSince INTEGER";

/// The cursor contained a line "TIME|ID" for each gap. In one of them, the id could be "@" and the time when
/// the user learned that they had come at the first time.
constexpr const char* gaps_in_histories = R"sql(
CREATE TABLE historyGap (
    conv TEXT NOT NULL,
    ts INTEGER NOT NULL,
    id TEXT NOT NULL,
    PRIMARY KEY (conv, ts, id)
);
ALTER TABLE conversation ADD COLUMN arrivedAt INTEGER;
ALTER TABLE conversation ADD COLUMN arrivalHeardAt INTEGER NOT NULL DEFAULT 0;
WITH RECURSIVE line(conv, gap, rest) AS (
    SELECT id, '', syncCursor || char(10) FROM conversation WHERE syncCursor <> ''
    UNION ALL
    SELECT conv, substr(rest, 1, instr(rest, char(10)) - 1), substr(rest, instr(rest, char(10)) + 1)
    FROM line WHERE rest <> '')
INSERT OR IGNORE INTO historyGap
SELECT conv, CAST(substr(gap, 1, instr(gap, '|') - 1) AS INTEGER), substr(gap, instr(gap, '|') + 1)
FROM line WHERE gap LIKE '%|%';
UPDATE conversation SET (arrivedAt, arrivalHeardAt) =
    (SELECT ts, CAST(substr(historyGap.id, 2) AS INTEGER) FROM historyGap
     WHERE conv = conversation.id AND historyGap.id LIKE '@%')
WHERE id IN (SELECT conv FROM historyGap WHERE id LIKE '@%');
DELETE FROM historyGap WHERE id LIKE '@%';
ALTER TABLE conversation DROP COLUMN syncCursor;
)sql";

/// Where to find the contents of sent files that haven't been read yet.
constexpr const char* origins_of_files = R"sql(
CREATE TABLE fileOrigin (
    file TEXT PRIMARY KEY NOT NULL REFERENCES file(id) ON DELETE CASCADE,
    path BLOB NOT NULL,
    modified INTEGER NOT NULL,
    forwarded TEXT NOT NULL
);
)sql";

/// The letters of notes have names. Those of older notes get theirs when they are read.
constexpr const char* names_in_notes = R"sql(
ALTER TABLE sharedNote DROP COLUMN common;
ALTER TABLE sharedNote DROP COLUMN deleted;
ALTER TABLE sharedNote ADD COLUMN names TEXT;
ALTER TABLE sharedNote ADD COLUMN knownNames TEXT;
ALTER TABLE sharedNote ADD COLUMN answered BOOLEAN NOT NULL DEFAULT 0;
)sql";

constexpr std::array steps{
    first_tables,
    outbox_recipient_key,
    message_search,
    stickers,
    todos_and_notes,
    indexes_for_long_chats,
    index_for_newest_messages,
    parked_envelopes,
    common_text_of_notes,
    groups_that_agree,
    index_for_gifs,
    index_for_files_on_their_way,
    times_as_written,
    index_for_old_marks,
    index_for_stickers,
    versions_of_sticker_sets,
    unsent_notes,
    words_in_groups,
    indexes_for_long_outboxes,
    versions_of_notes,
    index_for_waiting_envelopes,
    folded_search,
    index_for_reactions,
    last_arrivals_in_groups,
    untold_receipts,
    times_of_names,
    ids_as_sent,
    groups_against_inventions,
    copies_of_notes,
    bases_of_group_changes,
    gaps_in_histories,
    origins_of_files,
    names_in_notes,
};

} // namespace

std::span<const char* const> migrations() { return steps; }

sqlite::Result<void> migrate(sqlite::Connection& db) {
    auto version = [&] { return db.one<std::int64_t>("PRAGMA user_version"); };
    auto last = static_cast<std::int64_t>(steps.size());
    for (auto taken = TRY(version()); taken >= 0 && taken < last; taken = TRY(version())) {
        auto take_next = [&](sqlite::Connection&) -> sqlite::Result<void> {
            // Another process may have opened the same new database and been faster.
            if (TRY(version()) != taken)
                return {};
            return db.execute(fmt::format("{};\nPRAGMA user_version = {}", steps[taken], taken + 1));
        };
        TRY(db.write(take_next));
    }
    return {};
}

} // namespace velmo::schema
