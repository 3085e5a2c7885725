// Uploads and downloads a whole folder with the library, to all its drives, and compares that with rclone, curl and
// aria2c.
//
//     bench_folder [ROUNDS] [WORD...]     with words it only measures the lines that contain all of them
#include <QCoreApplication>
#include <iostream>
#include <list>

#include "bench/foldercomparison.h"
#include "bench/transferfolder.h"

namespace {
const FolderJob Jobs[] = {{false, 10000, 10 << 10, "10000 files of 10 KiB, up", {"curl --parallel", "rclone"}},
                          {true, 10000, 10 << 10, "10000 files of 10 KiB, down", {"curl --parallel", "rclone"}},
                          {false, 20, 2_GiB / 20, "2 GiB in 20 files, up", {"curl --parallel", "rclone"}},
                          {true, 20, 2_GiB / 20, "2 GiB in 20 files, down", {"aria2c", "curl --parallel", "rclone"}}};
}  // namespace

int main(int count, char** arguments) try {
    QCoreApplication application(count, arguments);
    const QStringList words = application.arguments().mid(1);
    if (words.value(0) == "put" || words.value(0) == "get") return transferFolder(words);

    const Wanted wanted(count, arguments, 3);
    endCleanlyWhenInterrupted();
    // Removing a comparison deletes its files. Those with thousands of small files stay until the end, because their
    // deletion would slow the next measurement down.
    std::list<FolderComparison> comparisons;
    for (const FolderJob& job : Jobs) {
        if (!wanted.has(job.name)) continue;
        if (!comparisons.empty() && comparisons.back().isTidied()) comparisons.pop_back();
        comparisons.emplace_back(job).run(wanted.rounds);
        comparisons.back().print();
    }
    return 0;
} catch (const std::exception& failure) {
    std::cerr << failure.what() << std::endl;
    return 1;
}
