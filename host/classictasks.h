#pragma once
// Transfers of the classic façade. Its lists hold files only: a folder gets a task for each file in it.
#include <QJsonObject>

#include "base/records/cloudfile.h"

struct H5ResponseGeneral;

namespace classictasks {
using Task = QSharedPointer<CloudFileBase>;

void load();      // none of them runs yet
void holdBack();  // until goOn() none begins, and none goes on
void goOn();
int user();  // as this façade numbers the account
bool areAny();
bool isOne(const Task& task);
QVector<Task> all();                    // with those that have ended
QVector<Task> at(const QString& path);  // of this file here, or of what lies in this folder
void order(const QString& verb, const QVector<Task>& tasks);

QString progress(bool ofUploads);  // of all that is on its way, "58%"
// A page of its lists comes by an event; whoever hears one hands it on.
QJsonObject page(int list, int rows);
void hear(const H5ResponseGeneral& answer);
}  // namespace classictasks
