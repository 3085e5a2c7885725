#pragma once
// Event loops and timers want an application object. It is there before the first test and stays, for threads
// that the library ends later. What programs keep for their user lies in a home of this run's own: others may run at
// the same time.
#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QTemporaryDir>

struct Application : testing::Environment {
    void SetUp() override {
        static const QTemporaryDir home;
        for (const char* place : {"XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_CACHE_HOME"})
            qputenv(place, home.path().toUtf8());
        static int count = 1;
        static char name[] = "test", *words[] = {name, nullptr};
        static const auto* const application = new QCoreApplication(count, words);
        Q_UNUSED(application);
    }
};
inline const auto* const environment = testing::AddGlobalTestEnvironment(new Application);
