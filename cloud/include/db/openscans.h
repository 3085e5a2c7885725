#pragma once
// The table of open scans. Each row is a file or folder of a request to the classic façade (ICloud) for which some
// transfers still have to be added. See facade/icloud/openrequest.h.
//
// The table is in the database file of the classic tree. So one transaction can add the transfers for what a folder
// contains and delete the folder's row here. If the process is killed, nothing is lost or added twice.
#include "base/db/table.h"
#include "base/records/cloudfilebase.h"

struct OpenScan {
    int nodeId = -1;    // node of the classic tree. Upload: the target folder. Download: the file or folder itself
    QString localPath;  // upload: path of the file or folder itself. Download: the local folder that it goes into
    // Download: the name for this machine, before safeLocalName() is applied. Upload of a folder: the names of files in
    // it that the user has paused or stopped during this scan, each after a slash.
    QString name;
    QString root;  // the local path that the user chose: it is localPath, or a folder above it
    // Download of a file: the stamp of the local file that it may replace (see same::noteTarget). This member has no
    // column, so it is empty after a restart.
    QString target = {};
    // Upload: the memory card on which the file or folder lies, as same::noteFolder() notes it. Empty on other disks.
    QString card = {};

    int id = -1;  // -1 until OpenRequest::replace() stores the scan and sets the members from here to isHeld
    QString request = {};
    int accountId = -1;
    QString sid = {};  // the sid of nodeId, kept here because that node may vanish from the tree
    int operType = 0;
    int isHeld = 0;   // 1 after "pause all": new transfers of this scan are paused, too
    int reached = 0;  // download: the scan has added the files up to this node id, and goes on with higher ids
};

const Table<OpenScan>& openScans();

// All statements for this table. The caller of requests(), isHeld() and change() holds the store's lock.
namespace openscans {

using Scans = QVector<OpenScan>;

int count(int account);
QStringList requests(int account, OperType type);  // the oldest first
QString latestRequest(int account);
Scans of(const QString& request);
Scans of(OperType type);
bool isUploadDue(const QString& path);  // whether an upload of this file, or of a folder above it, has a row
bool isHeld(const QString& request);

enum Change { Start, Hold, Remove };
// If the local disk is full, the change is only kept in memory, and writeDue() tries again.
void change(const QString& request, Change change);
void writeDue();

// These look for the request, too: after a rollback (local disk full) another request's row may have the scan's id.
void remove(const OpenScan& scan);
void reach(const OpenScan& scan, int node);
void leaveOut(const OpenScan& scan, const QString& names);  // each name begins with a slash
QString leftOut(const OpenScan& scan);

}  // namespace openscans
