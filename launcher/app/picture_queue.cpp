#include "app/picture_queue.h"

#include "dash/frame.h"

namespace cvf::hub {

void PictureQueue::Add(TextureRef* target, Picture picture) {
    std::lock_guard lock(mutex);
    pending.push_back({target, std::move(picture)});
}

void PictureQueue::Upload() {
    const bool more_may_come = readers > 0; // asked first: what the last reader added is seen below
    std::unique_lock lock(mutex);
    if (pending.empty() && !more_may_come) return;
    dash::KeepMoving(0.2);
    if (pending.empty() || ImGui::GetFrameCount() < 3) return; // the page itself comes first
    const Pending next = std::move(pending.front());
    pending.pop_front();
    lock.unlock();
    *next.target = CreateTexture(next.picture.width, next.picture.height, next.picture.rgba.data());
}

} // namespace cvf::hub
