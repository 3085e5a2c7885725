#pragma once
class Host;
class QStringList;

// The other commands, one after the other, against a service and with files that are made for it and gone
// afterwards.
void demo(Host& host, const QStringList&);
