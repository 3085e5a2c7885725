#pragma once
// Ends the transfers of several workers in one database transaction, if they finish at the same time.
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
        cloudcore::Ending ending;
    };
    using EndAll = std::function<void(const std::vector<End*>& all)>;  // ends these runs and sets each `ending`

    cloudcore::Ending end(DbBase& db, const TaskRunPtr& run, qint64 code, const EndAll& endAll) {
        End end{run, code, cloudcore::Ending::Over};
        if (db.isHeldHere())  // don't wait for other threads: they may need the database, which this one has locked
            endAll({&end});
        else
            m_together.add(&end, endAll);
        return end.ending;
    }

private:
    cloudcore::Together<End*> m_together;
};
