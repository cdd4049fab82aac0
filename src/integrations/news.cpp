/*
 * Offers the command fetch_news, which asks the site for one page of articles and returns them.
 * The two records describe the expected answer, and read_answer() checks status and size and
 * decodes the body into them. The command keeps a reference to the given Web, which must outlive
 * it.
 */
#include "integrations/news.h"

#include "core/text/text.h"
#include "core/torvane_services.h"
#include "integrations/read_answer.h"

namespace {

// In bytes, 16 MiB: a longer body is an error, not a shortened list.
constexpr std::size_t longest_answer = 16 << 20;

struct NewsArticle {
    std::string id;
    std::string title;
    std::string body;
    std::optional<std::string> imageUrl;
    std::string category;
    std::optional<std::string> authorName;
    std::optional<std::string> publishedAt;
};

struct NewsResponse {
    std::vector<NewsArticle> articles;
};

} // namespace

// A specialisation has to stand in a namespace that encloses json. That is why the records are in
// an unnamed namespace at the top level and not inside integrations.
template <>
struct json::Describe<NewsArticle> {
    using R = NewsArticle;
    static constexpr Field fields[] = {
        field<&R::id>(),       field<&R::title>(),      field<&R::body>(),        field<&R::imageUrl>(),
        field<&R::category>(), field<&R::authorName>(), field<&R::publishedAt>(),
    };
    static constexpr Info info{"NewsArticle", fields};
};

template <>
struct json::Describe<NewsResponse> {
    static constexpr Field fields[] = {field<&NewsResponse::articles>()};
    static constexpr Info info{"NewsResponse", fields};
};

void integrations::add_news_commands(Commands& commands, http::Web& web) {
    commands.add("fetch_news", {"limit", "offset", "category"},
                 [&web](std::stop_token stop, std::uint32_t limit, std::uint32_t offset,
                        std::optional<std::string> category) {
                     std::string url = TorvaneServices::get().site +
                                       "/api/news?limit=" + std::to_string(limit) +
                                       "&offset=" + std::to_string(offset);
                     // Encoded, as an & in the category would otherwise begin another parameter.
                     // Without a category the parameter is left out altogether; the two numbers
                     // need no encoding.
                     if (category) url += "&category=" + percent_encode(*category);
                     const http::Client client{.time_limit = std::chrono::seconds(10)};
                     return read_answer<NewsResponse>(web.send_guarded_request(client, {.url = url}, stop),
                                                      longest_answer)
                         .articles;
                 });
}
