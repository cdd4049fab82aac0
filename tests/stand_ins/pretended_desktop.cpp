#include "stand_ins/pretended_desktop.h"

#include "core/text/text.h"

#include <memory>
#include <stdexcept>

#include <X11/Xlib.h>

namespace {

struct Disconnect {
    void operator()(Display* display) const { XCloseDisplay(display); }
};
using Connection = std::unique_ptr<Display, Disconnect>;

Connection connect(const std::string& display) {
    Connection connection(XOpenDisplay(display.c_str()));
    if (!connection) throw std::runtime_error("the pretended desktop is gone");
    // A window may go while it is looked at.
    XSetErrorHandler([](Display*, XErrorEvent*) { return 0; });
    return connection;
}

std::string title_of(Display* display, Window window) {
    Atom type = 0;
    int format = 0;
    unsigned long size = 0, rest = 0;
    unsigned char* text = nullptr;
    XGetWindowProperty(display, window, XInternAtom(display, "_NET_WM_NAME", False), 0, 1024, False,
                       AnyPropertyType, &type, &format, &size, &rest, &text);
    if (text == nullptr) return "";
    std::string title(reinterpret_cast<const char*>(text), size);
    XFree(text);
    return title;
}

Process::Options server() {
    Process::Options options;
    options.arguments = {"Xvfb",         "-displayfd", "1",   "-screen", "0",
                         "1280x1024x24", "-nolisten",  "tcp", "-noreset"};
    options.variables = Environment::of_process().variables;
    options.output = Process::Stream::pipe;
    options.errors = Process::Stream::nothing;
    return options;
}

} // namespace

PretendedDesktop::PretendedDesktop() : server_(server()) {
    // It looks for a free display and writes the number as a line.
    char piece[16];
    while (!display_.ends_with('\n')) {
        const std::size_t size = server_.read_output(piece, sizeof piece);
        if (size == 0) throw std::runtime_error("Xvfb doesn't start");
        display_.append(piece, size);
    }
    display_ = ":" + std::string(trim(display_));
}

PretendedDesktop::~PretendedDesktop() {
    server_.terminate();
    server_.wait();
}

std::vector<PretendedDesktop::Window> PretendedDesktop::windows() const {
    const Connection connection = connect(display_);
    Display* display = connection.get();
    ::Window root, parent, *children = nullptr;
    unsigned count = 0;
    XQueryTree(display, DefaultRootWindow(display), &root, &parent, &children, &count);
    std::vector<Window> windows;
    for (unsigned i = 0; i < count; ++i) {
        XWindowAttributes attributes{};
        XGetWindowAttributes(display, children[i], &attributes);
        if (attributes.map_state != IsViewable) continue;
        windows.push_back({title_of(display, children[i]), attributes.width, attributes.height, children[i]});
    }
    if (children != nullptr) XFree(children);
    return windows;
}

void PretendedDesktop::close(const Window& window) const {
    const Connection connection = connect(display_);
    Display* display = connection.get();
    XEvent event{};
    event.xclient.type = ClientMessage;
    event.xclient.window = window.number;
    event.xclient.message_type = XInternAtom(display, "WM_PROTOCOLS", False);
    event.xclient.format = 32;
    event.xclient.data.l[0] = static_cast<long>(XInternAtom(display, "WM_DELETE_WINDOW", False));
    XSendEvent(display, window.number, False, NoEventMask, &event);
}

Environment PretendedDesktop::environment(Environment base) const {
    base.variables["DISPLAY"] = display_;
    return base;
}
