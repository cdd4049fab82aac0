// How a request ends that changes something, was sent and got no answer: it may have been carried out.
#pragma once

#include "core/http/web.h"

namespace http {

/// By the time limit or a lost connection. Reading the rest of an answer that breaks off throws it, too, and
/// so may whoever knows that the answer isn't the service's own.
class Unanswered : public TimedOut {
public:
    using TimedOut::TimedOut;
};

} // namespace http
