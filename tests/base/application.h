#pragma once
// Event loops and timers want an application object. It is there before the first test and stays, for threads
// that the library ends later.
#include <gtest/gtest.h>

#include <QCoreApplication>

struct Application : testing::Environment {
    void SetUp() override {
        static int count = 1;
        static char name[] = "test", *words[] = {name, nullptr};
        static const auto* const application = new QCoreApplication(count, words);
        Q_UNUSED(application);
    }
};
inline const auto* const environment = testing::AddGlobalTestEnvironment(new Application);
