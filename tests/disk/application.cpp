// Event loops and timers want an application object, made before the first test and gone after the last.
#include <gtest/gtest.h>

#include <QCoreApplication>

namespace {
struct Application : testing::Environment {
    void SetUp() override { application = std::make_unique<QCoreApplication>(count, names); }
    void TearDown() override { application.reset(); }
    int count = 1;
    char name[5] = "test";
    char* names[2] = {name, nullptr};
    std::unique_ptr<QCoreApplication> application;
};
const auto* const environment = testing::AddGlobalTestEnvironment(new Application);
}  // namespace
