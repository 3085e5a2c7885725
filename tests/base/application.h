#pragma once
// Creates the application object that event loops and timers need. It is never deleted, because threads may outlast the
// tests. The home folder is temporary, as other tests may run at the same time.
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
