// Transfers files over network lines as people have them: a distant one, and a slow one that is cut each minute. If the
// system doesn't let this user make such lines, the benchmark says so and measures nothing.
//
// On the distant line each round trip takes 100 ms, and there is no other limit. There the library is compared with
// curl and rclone. Only the library logs in first and uses TLS. Before a download its login and the list of the root
// folder take seven round trips, which a host that is already running doesn't need.
//
// The slow line uploads a film, whose time is compared with what the line needs for its bytes.
//
//     bench_line [ROUNDS] [WORD...]     with words it only measures the lines that contain all of them
#include <QCoreApplication>
#include <future>
#include <iostream>
#include <memory>
#include <thread>

#include "bench/foldercomparison.h"
#include "bench/line/delayline.h"
#include "bench/transferfolder.h"

namespace {
using namespace std::chrono_literals;

// The first two are the limits that the library has on an idle processor if the user sets none.
constexpr int Uploads = 10, Downloads = 5, OtherTransfers = 16;
constexpr int RoundTripMs = 100;
constexpr qint64 MB = 1000 * 1000;

const std::vector<std::string> Tools{"curl --parallel", "rclone"};
const FolderJob Jobs[] = {{false, 2000, 10 << 10, "2000 files of 10 KiB, up", Tools, Uploads, OtherTransfers},
                          {true, 2000, 10 << 10, "2000 files of 10 KiB, down", Tools, Downloads, OtherTransfers},
                          {false, 20, 3 * MB, "20 pictures of 3 MB, up", Tools, Uploads, OtherTransfers},
                          {true, 20, 3 * MB, "20 pictures of 3 MB, down", Tools, Downloads, OtherTransfers},
                          {false, 1, 200 * MB, "a file of 200 MB, up", Tools, Uploads, OtherTransfers},
                          {true, 1, 200 * MB, "a file of 200 MB, down", Tools, Downloads, OtherTransfers}};

constexpr double SlowMegabits = 4;  // per second
const FolderJob Film{false, 1, 60 * MB, "a film of 60 MB at 4 Mbit/s, cut each minute, up", {}, Uploads};

// Ends all connections to the service each minute, and at the last time also the contestant.
class Cuts {
public:
    explicit Cuts(Cloud& service)
        : m_thread([this, &service, isOver = m_over.get_future()] {
              while (isOver.wait_for(1min) == std::future_status::timeout) {
                  service.dropConnections();
                  if (++count == Most) endContestant();
              }
          }) {}
    ~Cuts() {
        m_over.set_value();
        m_thread.join();
    }
    static constexpr int Most = 3;
    std::atomic<int> count{0};

private:
    std::promise<void> m_over;
    std::thread m_thread;
};

// Returns a comparison whose servers are at the other end of the line.
std::unique_ptr<FolderComparison> across(const DelayLine& line, const FolderJob& job) {
    std::unique_ptr<FolderComparison> made;
    line.atServer([&] { made = std::make_unique<FolderComparison>(job, DelayLine::Server); });
    return made;
}

void compareFromFarAway(const Wanted& wanted) {
    const DelayLine line(RoundTripMs, 0);
    for (const FolderJob& job : Jobs) {
        if (!wanted.has(job.name)) continue;
        const auto comparison = across(line, job);
        comparison->run(wanted.rounds);
        comparison->print();
    }
}

void uploadFilm() {
    const DelayLine line(RoundTripMs, SlowMegabits);
    const auto comparison = across(line, Film);
    Cuts cuts(comparison->cloud());
    bool isComplete = true;
    try {
        comparison->run(1);
    } catch (const std::exception&) {
        if (cuts.count < Cuts::Most) throw;
        isComplete = false;
    }
    std::printf("%s  ", Film.name);
    if (isComplete) {
        const double seconds = comparison->ownCost().seconds;
        // Of the 1500 bytes of a packet, 52 are headers.
        const double lineAlone = double(Film.size) * 1500 / 1448 * 8 / (SlowMegabits * 1e6);
        std::printf("%7.2f s   | the line alone: time %.2f", seconds, seconds / lineAlone);
    } else {
        std::printf("isn't complete after %d minutes", Cuts::Most);
    }
    const QList<Cloud::Seen> parts = comparison->cloud().seen("/upload/");
    const auto interrupted =
        std::count_if(parts.begin(), parts.end(), [](const Cloud::Seen& part) { return part.status == 0; });
    std::printf("   | %d cuts, %d parts interrupted, %.2f times its bytes sent\n", int(cuts.count), int(interrupted),
                double(line.bytesSent()) / double(Film.size));
}
}  // namespace

int main(int count, char** arguments) try {
    QCoreApplication application(count, arguments);
    const QStringList words = application.arguments().mid(1);
    if (words.value(0) == "put" || words.value(0) == "get") return transferFolder(words);

    const Wanted wanted(count, arguments, 1);
    endCleanlyWhenInterrupted();
    compareFromFarAway(wanted);
    if (wanted.has(Film.name)) uploadFilm();
    return 0;
} catch (const DelayLine::NotPossible& reason) {
    std::cerr << reason.what() << std::endl;
    return 0;
} catch (const std::exception& failure) {
    std::cerr << failure.what() << std::endl;
    return 1;
}
