#pragma once
// The ends of transfers that several workers reach at a time, in one transaction.
#include <functional>
#include <vector>

#include "base/async/together.h"
#include "base/db/dbbase.h"
#include "cache/taskrun.h"

class CommonEnds {
public:
    struct End {
        TaskRunPtr run;
        qint64 code;
        Ending ending;
    };
    using EndAll = std::function<void(const std::vector<End*>& all)>;  // writes what each has become

    Ending end(DbBase& db, const TaskRunPtr& run, qint64 code, const EndAll& endAll) {
        End end{run, code, Ending::Over};
        if (db.isHeldHere())  // others may be waiting for this thread
            endAll({&end});
        else
            m_together.add(&end, endAll);
        return end.ending;
    }

private:
    Together<End*> m_together;
};
