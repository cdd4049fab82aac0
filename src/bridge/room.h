// The bridge to the running games. It knows no request itself: the rooms further down add theirs.
#pragma once

#include "bridge/core_bridge.h"
#include "platform/foundation.h"

struct BridgeRoom {
    explicit BridgeRoom(Foundation& base) : core(requests, base.digests, base.tasks) {}

    bridge::Requests requests;
    bridge::CoreBridge core;
};
