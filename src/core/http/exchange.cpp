/*
 * Turns a Message into options of a libcurl handle and passes on to the Transfer what libcurl
 * hears. prepare comes before the handle runs; the static callbacks then find the exchange through
 * the pointers that were set there, so it must stay where it is in memory. finish reports the
 * result, and forget lets go of the transfer and the body, after which prepare can take the next
 * message.
 */
#include "core/http/exchange.h"

namespace http {

Exchange::Exchange() : handle_(curl_easy_init()) {
    if (handle_ == nullptr) throw std::bad_alloc();
}

Exchange::~Exchange() {
    curl_easy_cleanup(handle_);
    curl_slist_free_all(headers_);
}

void Exchange::prepare(const Message& message, std::shared_ptr<Transfer> transfer,
                       const NetworkSettings& settings) {
    transfer_ = std::move(transfer);
    head_.clear();
    sent_ = false;
    // An error's text from the last message would otherwise be told for this one, since finish
    // prefers it to the general words for the code.
    reason_[0] = 0;

    // Takes back all options of the last message, such as a HEAD's missing body, while the handle
    // itself is used again.
    curl_easy_reset(handle_);
    auto set = [this](CURLoption option, auto value) { curl_easy_setopt(handle_, option, value); };
    set(CURLOPT_PRIVATE, this);
    set(CURLOPT_ERRORBUFFER, reason_);
    set(CURLOPT_HEADERFUNCTION, &hear_header);
    set(CURLOPT_HEADERDATA, this);
    set(CURLOPT_WRITEFUNCTION, &hear_body);
    set(CURLOPT_WRITEDATA, this);
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_QUICK_EXIT, 1L); // giving up a slow look-up of a name would else hold up all other transfers
    set(CURLOPT_BUFFERSIZE, 65536L);
    set(CURLOPT_PROTOCOLS_STR, "http,https");
    set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
    set(CURLOPT_PIPEWAIT, 1L);
    settings.apply(handle_, message.url);

    set(CURLOPT_URL, message.url.c_str());
    // libcurl takes 0 for no limit at all, so the shortest limit is 1 ms.
    if (message.time_limit) set(CURLOPT_TIMEOUT_MS, std::max<long>(1, message.time_limit->count()));
    if (!message.plain_bytes) set(CURLOPT_ACCEPT_ENCODING, "");

    bool safe = message.method == "GET" || message.method == "HEAD";
    if (!safe) {
        // libcurl silently sends a request again when a connection that it used before turns out dead, or
        // when the server refuses it unread. What may buy or spend something gets a new connection and one
        // attempt.
        set(CURLOPT_FRESH_CONNECT, 1L);
        set(CURLOPT_PREREQFUNCTION, &before_sending);
        set(CURLOPT_PREREQDATA, this);
    }
    bool has_body = message.body.has_value() || message.method == "POST" || message.method == "PUT" ||
                    message.method == "PATCH";
    if (message.method == "HEAD") set(CURLOPT_NOBODY, 1L);
    if (has_body) {
        // libcurl keeps only a pointer to these bytes, so they are copied into a member that lives
        // until forget. Their size is given too, as a body may contain zero bytes.
        body_ = message.body.value_or("");
        set(CURLOPT_POSTFIELDS, body_.c_str());
        set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(body_.size()));
    }
    // Changes just the word in the request line, so PUT and PATCH travel as a POST does. For HEAD
    // the word alone would leave libcurl waiting for a body.
    if (message.method != "HEAD") set(CURLOPT_CUSTOMREQUEST, message.method.c_str());

    // The reset above has already taken the old list away from the handle, so it can be freed.
    curl_slist_free_all(std::exchange(headers_, nullptr));
    auto add = [this](const std::string& line) { headers_ = curl_slist_append(headers_, line.c_str()); };
    if (has_body) {
        // libcurl's own values go; one of the caller's stands after them and holds.
        add("Expect:");
        add("Content-Type:");
    }
    // libcurl sends "Name;" as a header with an empty value, whereas "Name:" would remove the
    // header.
    for (const auto& [name, value] : message.headers) add(value.empty() ? name + ";" : name + ": " + value);
    set(CURLOPT_HTTPHEADER, headers_);
}

void Exchange::finish(CURLcode result) {
    if (result == CURLE_OK) return transfer_->finish(Transfer::End::whole, {});
    auto how = result == CURLE_OPERATION_TIMEDOUT ? Transfer::End::timed_out : Transfer::End::failed;
    transfer_->finish(how, reason_[0] != 0 ? reason_ : curl_easy_strerror(result));
}

void Exchange::forget() {
    transfer_.reset();
    body_ = {};
}

std::size_t Exchange::hear_header(char* line, std::size_t, std::size_t size, void* exchange) {
    auto& self = *static_cast<Exchange*>(exchange);
    std::string_view text(line, size);
    if (self.transfer_->status != 0) return size; // a trailer
    // Each status line begins a new head, so the lines of an interim answer don't get into the
    // final one.
    if (text.starts_with("HTTP/")) self.head_.clear();
    self.head_ += text;
    if (text == "\r\n" || text == "\n") {
        long status = 0;
        curl_easy_getinfo(self.handle_, CURLINFO_RESPONSE_CODE, &status);
        // An answer below 200 is only interim: after a 103 the transfer's status stays 0 and the
        // next head is awaited.
        if (status >= 200) self.transfer_->set_head(static_cast<int>(status), std::move(self.head_));
    }
    return size;
}

std::size_t Exchange::hear_body(char* bytes, std::size_t, std::size_t size, void* exchange) {
    auto& self = *static_cast<Exchange*>(exchange);
    // On a pause libcurl keeps these bytes and delivers them again when the transfer is resumed.
    return self.transfer_->add({bytes, size}) ? size : CURL_WRITEFUNC_PAUSE;
}

int Exchange::before_sending(void* exchange, char*, char*, int, int) {
    auto& self = *static_cast<Exchange*>(exchange);
    // libcurl asks this before each sending. The first call sets sent_ and goes ahead; a silent
    // repetition finds it set and is broken off.
    return std::exchange(self.sent_, true) ? CURL_PREREQFUNC_ABORT : CURL_PREREQFUNC_OK;
}

} // namespace http
