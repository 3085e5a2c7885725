#include "accountjobs.h"

#include "base/async/threadpool.h"

namespace accountjobs {

void post(For whom, std::function<void()> job) {
    struct Lane : ThreadPool {
        Lane() : ThreadPool(0, 1, 0, "accountJobs") { endWithProcess(); }
    };
    static auto* const lanes = new Lane[4];  // never destroyed, as the process's end uses them
    lanes[int(whom)].enqueue(std::move(job));
}

}  // namespace accountjobs
