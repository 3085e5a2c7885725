#include "tests/facade/facadetest.h"
#include "tests/schedule/fakedisk.h"

class WorkerLoops : public FacadeTest {
protected:
    FakeDisk transfers;
};

// A host that simply ends: with its own code, soon, and without a crash.
TEST_F(WorkerLoops, EndWithTheProcess) {
    testing::FLAGS_gtest_death_test_style = "threadsafe";
    EXPECT_EXIT(
        {
            transfers.hold();
            uploadAll({put("a.txt", "text")});
            if (!eventually([&] { return transfers.inWork() == 1; })) std::exit(1);
            std::exit(7);
        },
        testing::ExitedWithCode(7), "");
}
