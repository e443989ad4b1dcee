// Runs the tests, each within a time limit, or serves one of them from another process.
#include "standin/process.h"

#include <gtest/gtest.h>
#include <unistd.h>

void ServeTest();  // in com_test.cpp

namespace {

// A faulty library may leave a thread waiting for ever: the signal then ends the run as a failure.
struct TimeLimit : testing::EmptyTestEventListener {
    static constexpr unsigned Seconds = 60;

    void OnTestStart(const testing::TestInfo&) override { alarm(Seconds); }
};

}  // namespace

int main(int count, char** arguments) {
    if (JoinClient()) {
        ServeTest();
        return 0;
    }
    testing::InitGoogleTest(&count, arguments);
    testing::UnitTest::GetInstance()->listeners().Append(new TimeLimit);
    return RUN_ALL_TESTS();
}
