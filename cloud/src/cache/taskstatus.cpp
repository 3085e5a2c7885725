/*
 * Translates between status numbers, listed by direction, and one State shared by uploads and
 * downloads. Both functions use the same table: one searches it, the other indexes it.
 */
#include "cache/taskstatus.h"

#include <array>

namespace task {

namespace {
struct Numbers {
    State state;
    int up, down;
};
// The rows must keep the order of State's values, because status() uses the state as an index.
constexpr std::array<Numbers, 7> Table{{{State::Waiting, STATUS_UP_WAIT, STATUS_DOWN_WAIT},
                                        {State::Running, STATUS_UP_RUN, STATUS_DOWN_RUN},
                                        {State::Sent, STATUS_UP_COMMIT, STATUS_DOWN_RUN},
                                        {State::Pausing, STATUS_UP_PAUSING, STATUS_DOWN_PAUSING},
                                        {State::Held, STATUS_UP_PAUSE, STATUS_DOWN_PAUSE},
                                        {State::Finished, STATUS_UP_FINISH, STATUS_DOWN_FINISH},
                                        {State::Stopped, STATUS_UP_STOP, STATUS_DOWN_STOP}}};
}  // namespace

State state(int status) {
    // STATUS_DOWN_RUN is in two rows and the first match wins, so a Sent download reads back as
    // Running.
    for (const Numbers& numbers : Table)
        if (numbers.up == status || numbers.down == status) return numbers.state;
    return status == STATUS_NONE ? State::Waiting : State::Held;  // an unknown number counts as paused
}

int status(State state, Direction direction) {
    const Numbers& numbers = Table[size_t(state)];
    return direction == Direction::Up ? numbers.up : numbers.down;
}

}  // namespace task
