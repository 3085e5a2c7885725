#include "db/openscans.h"

const Table<OpenScan>& openScans() {
    using Scan = OpenScan;
    static const auto& table =
        *new Table<Scan>("OpenScans",
                         {
                             {"id", "INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL", NoSelector, field<&Scan::id>()},
                             {"request", "TEXT", NoSelector, field<&Scan::request>()},
                             {"accountId", "INTEGER", NoSelector, field<&Scan::accountId>()},
                             {"operType", "INTEGER", NoSelector, field<&Scan::operType>()},
                             {"nodeId", "INTEGER", NoSelector, field<&Scan::nodeId>()},
                             {"localPath", "TEXT", NoSelector, field<&Scan::localPath>()},
                             {"name", "TEXT", NoSelector, field<&Scan::name>()},
                             {"root", "TEXT", NoSelector, field<&Scan::root>()},
                             {"isHeld", "INTEGER DEFAULT 0", NoSelector, field<&Scan::isHeld>()},
                             {"sid", "TEXT", NoSelector, field<&Scan::sid>()},
                             {"reached", "INTEGER DEFAULT 0", NoSelector, field<&Scan::reached>()},
                             {"card", "TEXT", NoSelector, field<&Scan::card>()},
                         },
                         {{"idxOpenScansRequest", "request"}});
    return table;
}
