#pragma once
// Transfers of the classic façade. Its lists hold files only: a folder gets a task for each file in it.
#include <QJsonObject>

#include "cache/sameness.h"
#include "host/taskkeeper.h"

struct H5ResponseGeneral;

class ClassicTasks : public TaskKeeper {
public:
    Kind kind() const override { return Classic; }
    void load() override;
    void goOn() override;
    QVector<Task> askedFor() const override;  // with those that have ended
    bool has(const Task& task) const override;
    QVector<Task> downloadsOf(const QString& id) const override;
    void order(const QString& verb, const QVector<Task>& tasks) override;
};

namespace classictasks {
void holdBack();  // until goOn() none begins, and none goes on
void goOn();
void orderAll(const QString& verb);
int user();  // as this façade numbers the account
bool areAny();
// More may come into the lists, from folders that it still looks into; what an earlier process left counts, too.
bool isSearching();
bool hasFoundAll();
// A folder's task gives way to those of what is in it.
bool hasGivenWay(const TaskKeeper::Task& task);
// Of this file or folder, with all that lies in it. A download is known by its id and the folder that it comes to: what is
// there may give it another name.
QVector<TaskKeeper::Task> uploadsOf(const QString& path);
QVector<TaskKeeper::Task> downloadsOf(const QString& id, const QString& folder, same::FolderNames& names);

QString progress(bool ofUploads);  // of all that is on its way, "58%"
// A page of its lists comes by an event; whoever hears one hands it on.
QJsonObject page(int list, int rows);
void hear(const H5ResponseGeneral& answer);
}  // namespace classictasks
