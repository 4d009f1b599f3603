#pragma once
#include "core/identity.h"
#include "server/database_queue.h"
#include "server/http.h"

namespace velmo::server {

/// Sealed files that wait for people who are offline. Their content is stored in a folder, one file each;
/// sizes and tokens are in a database beside them.
class Blobs {
public:
    static const char* const schema;
    Blobs(DatabaseQueue& database, std::filesystem::path folder)
        : m_database(database), m_folder(std::move(folder)) {}

    /// A new blob and its tokens: "put" for writing, "get" for reading.
    struct Ticket {
        std::string blob;
        std::string put;
        std::string get;
    };
    void create(AccountId owner, std::int64_t size, Done<Ticket> done);

    /// PUT appends a part, GET reads a range of a complete blob.
    boost::asio::awaitable<HttpReply> answer(const HttpRequest& request, std::string_view id);

    void forget(AccountId owner, Done<bool> done);
    void drop_before(std::int64_t ts);

private:
    boost::asio::awaitable<HttpReply> put(const HttpRequest& request, std::string id);
    boost::asio::awaitable<HttpReply> get(const HttpRequest& request, std::string id);
    template <class Parameter> void remove(std::string_view sql, Parameter parameter, Done<bool> done);

    DatabaseQueue& m_database;
    std::filesystem::path m_folder;
};

/// The size of a file once it is sealed: each block of 256 KiB grows by 16 bytes.
std::int64_t sealed_file_size(std::int64_t size);

} // namespace velmo::server
