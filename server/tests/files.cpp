#include "server/tests/fixture.h"
#include "server/tests/test_http.h"

#include <fstream>

namespace velmo::server::test {

namespace {

constexpr std::size_t block = 262'160;   ///< a sealed block of a file
constexpr std::size_t part = 16 * block; ///< what a client uploads at a time

/// Content without any repetition.
std::string content(std::size_t size) {
    std::string bytes(size, '\0');
    for (std::size_t i = 0; i < size; ++i)
        bytes[i] = static_cast<char>(i * i / 251 + i / 7);
    return bytes;
}

} // namespace

class Files : public ServerTest {
protected:
    struct Blob {
        std::string path;
        std::string put;
        std::string get;
    };
    Blob create(TestClient& client, std::size_t size) {
        auto reply = client.ask({{"t", "blob-new"}, {"size", static_cast<std::int64_t>(size)}});
        auto text = [&](std::string_view key) { return std::string(reply.text(key).value_or("")); };
        return {"/blob/" + text("blob"), text("put"), text("get")};
    }
    unsigned put(const Blob& blob, std::size_t offset, const std::string& bytes) {
        return http(server->port(), "PUT", blob.path,
                    {{"x-velmo-token", blob.put}, {"x-velmo-offset", std::to_string(offset)}}, bytes)
            .status;
    }
    Answer get(const Blob& blob, const std::string& range) {
        return http(server->port(), "GET", blob.path, {{"x-velmo-token", blob.get}, {"Range", range}});
    }
};

TEST_F(Files, WaitOnTheServerAlsoAcrossARestart) {
    auto client = connect(anna);
    auto bytes = content(part + 17);
    auto blob = create(client, bytes.size());
    EXPECT_EQ(put(blob, 0, bytes.substr(0, part)), 200U);
    EXPECT_EQ(get(blob, "bytes=0-15").status, 404U) << "it isn't complete";
    client.vanish();
    restart();
    EXPECT_EQ(put(blob, part, bytes.substr(part)), 200U);

    auto first = get(blob, "bytes=0-" + std::to_string(block - 1));
    EXPECT_EQ(first.status, 206U);
    EXPECT_TRUE(first.body == bytes.substr(0, block));
    EXPECT_EQ(first.headers["Content-Range"], "bytes 0-262159/4194577");
    EXPECT_TRUE(get(blob, "bytes=4194560-4194576").body == bytes.substr(part));
}

TEST_F(Files, RefuseWrongTokensPathsAndOffsets) {
    auto client = connect(anna);
    auto blob = create(client, 100);
    auto bytes = content(100);
    auto other = create(client, 100);
    Blob wrong_token = blob;
    wrong_token.put = other.put;
    Blob unknown = blob;
    unknown.path = "/blob/../messages.db";

    EXPECT_EQ(put(wrong_token, 0, bytes), 404U);
    EXPECT_EQ(put(unknown, 0, bytes), 404U);
    EXPECT_EQ(put(blob, 1, bytes), 409U);
    EXPECT_EQ(put(blob, 0, bytes + "more"), 413U);
    EXPECT_EQ(put(blob, 0, bytes), 200U);
    EXPECT_EQ(put(blob, 0, bytes), 409U);

    auto large = create(client, 2 * part);
    EXPECT_EQ(put(large, 0, content(part + 1)), 413U) << "more than one part at a time";

    wrong_token = blob;
    wrong_token.get = blob.put;
    EXPECT_EQ(get(wrong_token, "bytes=0-9").status, 404U);
    for (const auto* range : {"", "bytes=9-0", "bytes=100-100", "bytes=-5", "bytes=0-99999999999999999999",
                              "bytes=0-9223372036854775807", "0-9"})
        EXPECT_EQ(get(blob, range).status, 416U) << range;

    // The largest allowed file is larger once it is sealed.
    server->hooks().set_limit("blob_max", 262'145);
    client.next();
    EXPECT_EQ(client.outcome({{"t", "blob-new"}, {"size", 262'177}}), "ok");
    EXPECT_EQ(client.outcome({{"t", "blob-new"}, {"size", 262'178}}), "too_big");
    EXPECT_EQ(client.outcome({{"t", "blob-new"}, {"size", "5"}}), "bad_request");
}

TEST_F(Files, AreDeletedWithTheirAccount) {
    auto client = connect(anna);
    auto blob = create(client, 5);
    EXPECT_EQ(put(blob, 0, "bytes"), 200U);
    EXPECT_EQ(client.outcome({{"t", "delete"}}), "ok");
    EXPECT_TRUE(client.is_ended());
    EXPECT_EQ(get(blob, "bytes=0-4").status, 404U);
    EXPECT_TRUE(std::filesystem::is_empty(folder.path / "blobs"));
}

TEST_F(Files, StickerSetsComeFromAFolder) {
    std::filesystem::create_directories(folder.path / "stickers/Cats");
    std::ofstream(folder.path / "stickers/Cats/😺.png") << "a cat";
    std::ofstream(folder.path / "stickers/Cats/moving.webm") << "a film";

    auto client = connect(anna);
    auto set = client.ask({{"t", "tg-set"}, {"name", "cATS"}}); // upper and lower case don't matter
    EXPECT_EQ(set.text("title"), "Cats");
    ASSERT_TRUE(set.array("stickers") && set.array("stickers")->size() == 2);
    EXPECT_EQ(set.array("stickers")->at(0).as_object()->text("format"), "video");
    const auto& cat = *set.array("stickers")->at(1).as_object();
    EXPECT_EQ(cat.text("emoji"), "😺");
    auto picture = [&](std::string_view token) {
        return http(server->port(), "GET", "/tg/file/" + std::string(*cat.text("file")),
                    {{"x-velmo-token", std::string(token)}});
    };
    EXPECT_EQ(picture(*cat.text("get")).body, "a cat");
    EXPECT_EQ(picture("").status, 404U);
    EXPECT_EQ(client.outcome({{"t", "tg-set"}, {"name", "Dogs"}}), "not_found");
    EXPECT_EQ(client.outcome({{"t", "tg-set"}, {"name", ".."}}), "bad_request");
}

TEST_F(Files, HealthCheckTellsTheTime) {
    auto health = http(server->port(), "GET", "/healthz");
    EXPECT_EQ(health.status, 200U);
    EXPECT_TRUE(health.headers["Date"].ends_with(" GMT"));
    EXPECT_EQ(http(server->port(), "GET", "/").status, 404U);
}

} // namespace velmo::server::test
