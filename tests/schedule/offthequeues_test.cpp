// Functions that take tasks off a queue by their ids. Only hosts call them: the library itself uses keys.
#include "transferloops.h"

using OffTheQueues = TransferLoopsTest;

TEST_F(OffTheQueues, WhatAHostTakesOffAQueueByItsIdWaitsThereNoLonger) {
    const struct {
        const char* function;
        // One signature for all four lets the loop below call them through member pointers, so
        // they pass through the same steps.
        void (TaskQueueManager::*remove)(const QVector<int>& ids);
        CloudFileBasePtr meant, neighbour;
        void (TaskQueueManager::*push)(const QString& key);
        std::function<QString()> take;
    } cases[] = {
        {"removeUploadsByIds", &TaskQueueManager::removeUploadsByIds, file("a"), file("b"),
         &TaskQueueManager::pushUploadTask, [] { return queues().line(Direction::Up).takeNow(); }},
        {"removeDownloadsByIds", &TaskQueueManager::removeDownloadsByIds, download("c"), download("d"),
         &TaskQueueManager::pushDownloadTask, [] { return queues().line(Direction::Down).takeNow(); }},
        {"removeNonUpDownByIds", &TaskQueueManager::removeNonUpDownByIds, folder("e", "1"), folder("f", "1"),
         &TaskQueueManager::pushNonUpDownTask, [] { return queues().takeNonUpDownTaskNow(); }},
        {"removeScanTasksByIds", &TaskQueueManager::removeScanTasksByIds, folder("g", "1"), folder("h", "1"),
         &TaskQueueManager::addScanTask, [] { return queues().takeScanTaskNow(); }},
    };
    int id = 100;
    for (const auto& test : cases) {
        SCOPED_TRACE(test.function);
        for (const CloudFileBasePtr& task : {test.meant, test.neighbour}) {
            // Both tasks from download() come with id 1, and the removal goes by id. So each task
            // first gets a number of its own: 101 and 102 for the uploads, up to 108 for the last
            // scan task.
            task->id = ++id;
            book().add(task);
            (queues().*test.push)(task->getlsid());
        }
        (queues().*test.remove)({test.meant->id});
        // The neighbour went in second. If it comes out first, the meant task has left the line,
        // and the empty key after it shows that nothing was merely moved back.
        EXPECT_EQ(test.take(), test.neighbour->getlsid());
        EXPECT_EQ(test.take(), QString());
    }
}
