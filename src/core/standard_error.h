// Our own standard error, where nobody may be reading.
#pragma once

/// From now on, whoever writes to std::cerr waits for no reader: what finds no room for a second is lost,
/// with all that follows until there is room again.
void drop_unread_errors();
