#include "core/http/address.h"
#include "core/http/form.h"
#include "core/http/public_address.h"
#include "core/http/web.h"

#include <gtest/gtest.h>

TEST(Address, IsTakenApart) {
    const http::Address address =
        http::Address::parse("HTTPS://Me:word@Login.Example.NET:8443/a/b?x=1&y=%20#end");
    EXPECT_EQ(address.scheme, "https");
    EXPECT_EQ(address.user, "Me:word");
    EXPECT_EQ(address.host, "login.example.net");
    EXPECT_EQ(address.port, "8443");
    EXPECT_EQ(address.path, "/a/b");
    EXPECT_EQ(address.query, "x=1&y=%20");
    EXPECT_EQ(http::Address::parse("https://a.example.net:443/").port, "");
    for (const char* text : {"login", "", "about:blank", "data:text/html,x", "/path"}) {
        EXPECT_THROW(http::Address::parse(text), http::Failure) << text;
    }
}

TEST(Address, OfAStrangersChoiceIsOnTheInternet) {
    for (const char* text : {"https://cdn.example.net/a.jar?x=1", "https://cdn.example.net:443/",
                             "https://8.8.8.8/", "https://172.32.0.1/", "https://[2606:4700::1111]/",
                             "https://10.example.net/", "https://notminecraftservices.com/"}) {
        EXPECT_NO_THROW(http::ensure_public_download_address(text)) << text;
    }
    for (const char* text : {"http://cdn.example.net/",
                             "https://cdn.example.net:8443/",
                             "ftp://cdn.example.net/",
                             "a.jar",
                             "",
                             "https://api.minecraftservices.com/",
                             "https://API.minecraftservices.com./",
                             "https://login.live.com/",
                             "https://xboxlive.com/",
                             "https://localhost/",
                             "https://a.localhost./",
                             "https://127.0.0.1/",
                             "https://127.1/",
                             "https://0x7f000001/",
                             "https://2130706433/",
                             "https://0/",
                             "https://10.1.2.3/",
                             "https://172.16.0.1/",
                             "https://192.168.1.1/",
                             "https://169.254.169.254/",
                             "https://100.64.0.1/",
                             "https://[::1]/",
                             "https://[::]/",
                             "https://[::ffff:127.0.0.1]/",
                             "https://[fd00::1]/",
                             "https://[fe80::1%25eth0]/",
                             "https://[64:ff9b::7f00:1]/",
                             "https://[2002:7f00:1::]/"}) {
        EXPECT_THROW(http::ensure_public_download_address(text), http::Failure) << text;
    }
}

TEST(Form, IsWrittenAndReadBack) {
    const http::Form form = {{"code", "a&b=c+d"}, {"scope", "openid profile"}, {"ä", ""}, {"code", "2"}};
    const std::string text = "code=a%26b%3Dc%2Bd&scope=openid+profile&%C3%A4=&code=2";
    EXPECT_EQ(http::write_form(form), text);
    EXPECT_EQ(http::read_form(text), form);
    EXPECT_EQ(http::form_values(form, "code"), (std::vector<std::string>{"a&b=c+d", "2"}));
    EXPECT_EQ(http::read_form("&a&&=b&c=d=e&%ff=%zz"),
              (http::Form{{"a", ""}, {"", "b"}, {"c", "d=e"}, {"\uFFFD", "%zz"}}));
    EXPECT_EQ(http::read_form(""), http::Form());
}
