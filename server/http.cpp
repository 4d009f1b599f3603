#include "server/http.h"

#include "server/services.h"

namespace velmo::server {

boost::asio::awaitable<HttpReply> answer_http(Services& services, const HttpRequest& request) {
    constexpr std::string_view blob = "/blob/";
    constexpr std::string_view sticker = "/tg/file/";
    std::string_view path = request.path;
    bool reads = request.method == "GET";
    if (path == "/healthz" && reads)
        co_return HttpReply();
    if (path.starts_with(blob) && (reads || request.method == "PUT"))
        co_return co_await services.blobs.answer(request, path.substr(blob.size()));
    if (path.starts_with(sticker) && reads)
        co_return services.stickers.picture(path.substr(sticker.size()), request.token);
    co_return HttpReply{.status = 404};
}

} // namespace velmo::server
