#include "accountjobs.h"

#include "account/accountwatch.h"
#include "base/async/threadpool.h"

namespace accountjobs {

void post(For whom, const QString& account, std::function<void()> job) {
    struct Lane : ThreadPool {
        Lane() : ThreadPool(0, 1, 0, "accountJobs") { endWithProcess(); }
    };
    static auto* const lanes = new Lane[4];  // never destroyed: used until the process ends
    lanes[int(whom)].enqueue([watch = AccountWatch(account), job = std::move(job)] {
        if (!watch.hasLeft()) job();
    });
}

}  // namespace accountjobs
