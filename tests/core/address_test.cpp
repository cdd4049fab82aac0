#include "core/http/address.h"
#include "core/http/form.h"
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
