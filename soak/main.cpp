// cloud-soak [SECONDS] [SEED[/FIRST_ROUND]]: plays with the library until the time is over or something is wrong.
#include <signal.h>
#include <unistd.h>

#include <QCoreApplication>
#include <QDir>
#include <QElapsedTimer>
#include <QTemporaryDir>
#include <QTextCodec>
#include <iostream>
#include <random>

#include "failure.h"
#include "game.h"
#include "player.h"

static int play(int seconds, quint64 seed, int round) {
    QTemporaryDir folder(QDir::temp().filePath("cloud-soak-XXXXXX"));
    folder.setAutoRemove(false);
    QDir::setCurrent(folder.path());
    // All programs of this test keep the user's files below this folder, not in the real home.
    for (const char* variable : {"HOME", "XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_CACHE_HOME"})
        qputenv(variable, folder.filePath("home").toUtf8());
    QElapsedTimer clock;
    clock.start();
    auto disk = std::make_unique<SmallDisk>(folder.filePath("disk"));
    if (!disk->isReal()) std::cout << "without a small disk: files only can't grow at times" << std::endl;
    try {
        Game game(folder.path(), *disk, seed);
        for (; clock.elapsed() < seconds * 1000; ++round) {
            const qint64 begin = clock.elapsed();
            const QString summary = game.playRound(round);
            std::cout << qPrintable(QString("round %1/%2: %3, %4 s")
                                        .arg(seed)
                                        .arg(round)
                                        .arg(summary)
                                        .arg((clock.elapsed() - begin) / 1000.0, 0, 'f', 1))
                      << std::endl;
        }
        game.end();
    } catch (const Failure& failure) {
        disk->keepFiles();
        std::cout << qPrintable(failure.what) << "\n\nRound " << round << " failed. Everything is kept in "
                  << qPrintable(folder.path()) << ". To play it again: ./run soak 600 " << seed << '/' << round
                  << std::endl;
        return 1;
    }
    QDir::setCurrent("/");
    if (qEnvironmentVariableIsSet("SOAK_KEEP")) disk->keepFiles();
    disk.reset();
    if (!qEnvironmentVariableIsSet("SOAK_KEEP")) folder.remove();
    return 0;
}

int main(int argc, char** argv) {
    // `./run soak` starts this as process 1 of a namespace. Such a process ignores these signals if it has no handler.
    for (const int end : {SIGINT, SIGTERM}) signal(end, [](int) { _exit(1); });
    const bool isPlayer = argc > 1 && std::string(argv[1]) == "--player";
    if (!isPlayer) SmallDisk::askForOne();
    const QCoreApplication application(argc, argv);
    QTextCodec::setCodecForLocale(QTextCodec::codecForName("UTF-8"));
    const QStringList words = application.arguments();
    if (isPlayer) return runPlayer(words.value(2));
    const QString seed = words.value(2, QString::number(std::random_device()()));
    return play(words.value(1, "60").toInt(), seed.section('/', 0, 0).toULongLong(),
                qMax(1, seed.section('/', 1).toInt()));
}
