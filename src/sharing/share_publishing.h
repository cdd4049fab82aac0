// Publishes a draft: its archive goes to the social backend in chunks, each confirmed before the next is
// read, and comes back as a share with a code. The draft stays, however it ends.
#pragma once

#include "core/tasks/outcome.h"
#include "sharing/share_client.h"
#include "sharing/share_drafts.h"

namespace sharing {

class SharePublishing {
public:
    SharePublishing(const ShareDrafts& drafts, const ShareBackend& backend, Tasks& tasks)
        : drafts_(drafts), backend_(backend), tasks_(tasks) {}

    Share publish(const ShareOperation& operation, const std::string& draft_id,
                  std::uint32_t expires_in_days);

private:
    void abandon_upload(const ShareOperation& operation, const ShareClient& client,
                        const std::string& upload);

    const ShareDrafts& drafts_;
    const ShareBackend& backend_;
    Tasks& tasks_;
    /// Of the last cancelled upload; only the running operation uses it.
    std::shared_ptr<Outcome<bool>> abandoning_;
};

} // namespace sharing
