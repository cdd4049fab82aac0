// The sign-in window: shows one page and asks before it goes anywhere else.
//
// The first line of its input is the page's address. It writes each address that the page is to go to as a
// line, and goes there when the line that answers is "yes". It ends when its input does, and with code 0 when
// the user closes it.
#include <glib-unix.h>
#include <unistd.h>
#include <webkit2/webkit2.h>

#include <cstdlib>
#include <iostream>
#include <map>
#include <string>
#include <string_view>

namespace {

/// Whether the last navigation sends a form, whose content is lost when its address is loaded again.
bool carries_form = false;

std::string read_line() {
    std::string line;
    if (!std::getline(std::cin, line)) std::_Exit(0); // the launcher is gone
    return line;
}

/// Documents that the page makes itself, for frames inside it.
bool is_made_by_page(std::string_view address) {
    return address.starts_with("data:") || address.starts_with("blob:") || address == "about:srcdoc";
}

gboolean decide(WebKitWebView*, WebKitPolicyDecision* decision, WebKitPolicyDecisionType type, gpointer) {
    // Only once an answer is there does WebKit say whether it is for a frame. So what the page makes itself
    // is let pass at first, and stopped here when it is to take the page's place.
    if (type == WEBKIT_POLICY_DECISION_TYPE_RESPONSE) {
        auto* response = WEBKIT_RESPONSE_POLICY_DECISION(decision);
        WebKitURIRequest* request = webkit_response_policy_decision_get_request(response);
        if (!webkit_response_policy_decision_is_main_frame_main_resource(response) ||
            !is_made_by_page(webkit_uri_request_get_uri(request)))
            return FALSE;
        webkit_policy_decision_ignore(decision);
        return TRUE;
    }

    WebKitURIRequest* request = webkit_navigation_action_get_request(
        webkit_navigation_policy_decision_get_navigation_action(WEBKIT_NAVIGATION_POLICY_DECISION(decision)));
    const char* address = webkit_uri_request_get_uri(request);
    if (is_made_by_page(address)) return FALSE;
    std::cout << address << std::endl;
    if (read_line() != "yes") {
        webkit_policy_decision_ignore(decision);
        return TRUE;
    }
    carries_form = g_strcmp0(webkit_uri_request_get_http_method(request), "POST") == 0;
    return FALSE;
}

/// The certificates that the launcher trusts beside the system's.
GTlsDatabase* read_further_certificates() {
    const char* file = g_getenv("SSL_CERT_FILE");
    if (file == nullptr || *file == '\0') return nullptr;
    g_autofree char* path = g_canonicalize_filename(file, nullptr);
    return g_tls_file_database_new(path, nullptr);
}

/// WebKit knows the system's certificates alone. This lets it accept one that the further ones vouch for;
/// false when they don't. What was on its way before WebKit heard of it fails once more, so the same
/// certificate may come again; but not without end.
bool accept_certificate(WebKitWebView* view, const char* address, GTlsCertificate* certificate) {
    static GTlsDatabase* const trusted = read_further_certificates();
    g_autoptr(GSocketConnectable) server = g_network_address_parse_uri(address, 443, nullptr);
    if (trusted == nullptr || server == nullptr ||
        g_tls_database_verify_chain(trusted, certificate, G_TLS_DATABASE_PURPOSE_AUTHENTICATE_SERVER, server,
                                    nullptr, G_TLS_DATABASE_VERIFY_NONE, nullptr,
                                    nullptr) != G_TLS_CERTIFICATE_NO_FLAGS)
        return false;

    const std::string host = g_network_address_get_hostname(G_NETWORK_ADDRESS(server));
    g_autofree char* text = nullptr;
    g_object_get(certificate, "certificate-pem", &text, nullptr);
    constexpr int most_times = 10;
    static std::map<std::string, int> accepted;
    if (++accepted[host + text] > most_times) return false;
    webkit_web_context_allow_tls_certificate_for_host(webkit_web_view_get_context(view), certificate,
                                                      host.c_str());
    return true;
}

gboolean page_refused(WebKitWebView* view, const char* address, GTlsCertificate* certificate,
                      GTlsCertificateFlags, gpointer) {
    if (!accept_certificate(view, address, certificate)) return FALSE;
    if (carries_form)
        webkit_web_view_reload(view); // the page before it sends the form again
    else
        webkit_web_view_load_uri(view, address);
    return TRUE;
}

void part_refused(WebKitWebResource* part, GTlsCertificate* certificate, GTlsCertificateFlags,
                  WebKitWebView* view) {
    if (accept_certificate(view, webkit_web_resource_get_uri(part), certificate))
        webkit_web_view_reload(view);
}

void part_started(WebKitWebView* view, WebKitWebResource* part, WebKitURIRequest*, gpointer) {
    g_signal_connect_object(part, "failed-with-tls-errors", G_CALLBACK(part_refused), view, GConnectFlags(0));
}

/// The proxy that the launcher takes.
/// Left alone, WebKit asks the desktop, which may not look at these variables.
void set_proxy(WebKitWebContext* context) {
    auto first_of = [](std::initializer_list<const char*> names) {
        for (const char* name : names) {
            const char* value = g_getenv(name);
            if (value != nullptr && *value != '\0') return std::string(value);
        }
        return std::string();
    };
    std::string proxy = first_of({"https_proxy", "HTTPS_PROXY", "all_proxy", "ALL_PROXY"});
    if (proxy.empty()) return;
    if (proxy.find("://") == proxy.npos) proxy = "http://" + proxy;
    g_auto(GStrv) direct = g_strsplit_set(first_of({"no_proxy", "NO_PROXY"}).c_str(), ", ", -1);
    WebKitNetworkProxySettings* settings = webkit_network_proxy_settings_new(proxy.c_str(), direct);
    webkit_website_data_manager_set_network_proxy_settings(
        webkit_web_context_get_website_data_manager(context), WEBKIT_NETWORK_PROXY_MODE_CUSTOM, settings);
    webkit_network_proxy_settings_free(settings);
}

/// Without a graphics card, WebKit 2.54 aborts at a transition between two views of a page, or between two
/// pages whose styles want one. Pages do without: they ask whether the function is there. The further style
/// sheet comes after all of theirs.
void turn_off_view_transitions(WebKitWebView* view) {
    g_autoptr(WebKitUserScript) script = webkit_user_script_new(
        R"(
            delete Document.prototype.startViewTransition;
            {
                const sheet = new CSSStyleSheet();
                sheet.replaceSync('@view-transition { navigation: none }');
                document.adoptedStyleSheets.push(sheet);
            })",
        WEBKIT_USER_CONTENT_INJECT_ALL_FRAMES, WEBKIT_USER_SCRIPT_INJECT_AT_DOCUMENT_START, nullptr, nullptr);
    webkit_user_content_manager_add_script(webkit_web_view_get_user_content_manager(view), script);
}

GtkWidget* open_window(GtkWidget* view);

/// For links that open a window of their own, such as the terms of use.
GtkWidget* open_further_window(WebKitWebView* opener, WebKitNavigationAction*, gpointer) {
    GtkWidget* view = webkit_web_view_new_with_related_view(opener);
    GtkWidget* window = open_window(view);
    g_signal_connect_swapped(view, "close", G_CALLBACK(gtk_widget_destroy), window);
    return view;
}

GtkWidget* open_window(GtkWidget* view) {
    g_signal_connect(view, "decide-policy", G_CALLBACK(decide), nullptr);
    g_signal_connect(view, "load-failed-with-tls-errors", G_CALLBACK(page_refused), nullptr);
    g_signal_connect(view, "resource-load-started", G_CALLBACK(part_started), nullptr);
    g_signal_connect(view, "create", G_CALLBACK(open_further_window), nullptr);
    g_signal_connect(view, "web-process-terminated", G_CALLBACK(+[] { std::_Exit(1); }), nullptr);

    GtkWidget* window = gtk_window_new(GTK_WINDOW_TOPLEVEL);
    gtk_window_set_title(GTK_WINDOW(window), "Microsoft-Anmeldung — Torvane");
    gtk_window_set_default_size(GTK_WINDOW(window), 480, 700);
    gtk_container_add(GTK_CONTAINER(window), view);
    gtk_widget_show_all(window);
    return window;
}

} // namespace

int main(int count, char** arguments) {
    if (!gtk_init_check(&count, &arguments)) {
        std::cerr << "The sign-in window finds no display.\n";
        return 1;
    }
    // Nothing of a sign-in stays on the disk.
    WebKitWebContext* context = webkit_web_context_new_ephemeral();
    set_proxy(context);
    GtkWidget* view = webkit_web_view_new_with_context(context);
    // A form needs no graphics card, and the faults of its driver would leave the window blank.
    webkit_settings_set_hardware_acceleration_policy(webkit_web_view_get_settings(WEBKIT_WEB_VIEW(view)),
                                                     WEBKIT_HARDWARE_ACCELERATION_POLICY_NEVER);
    turn_off_view_transitions(WEBKIT_WEB_VIEW(view)); // in further windows, too: they share its scripts
    g_signal_connect(open_window(view), "destroy", G_CALLBACK(gtk_main_quit), nullptr);
    webkit_web_view_load_uri(WEBKIT_WEB_VIEW(view), read_line().c_str());
    g_unix_fd_add(
        STDIN_FILENO, G_IO_HUP, [](int, GIOCondition, gpointer) -> gboolean { std::_Exit(0); }, nullptr);
    gtk_main();
    return 0;
}
