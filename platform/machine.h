#pragma once
// Facts about the machine. Each call asks the system again. A text is empty if the system doesn't know it.
#include <QString>
#include <QStringList>

struct ProcessorTimes {  // clock ticks since the machine started, of all processors together
    quint64 idle = 0;
    quint64 total = 0;
};
bool readProcessorTimes(ProcessorTimes& times);  // false: `times` is unchanged
int processorLoad(const ProcessorTimes& before,
                  const ProcessorTimes& after);  // percent; 0 if no time has passed in between

struct MemorySizes {  // bytes
    qint64 available = 0;
    qint64 total = 0;
};
bool readMemorySizes(MemorySizes& sizes);

QString processorName();
QString productName();
QStringList graphicsAdapters();

// Returns an id of this installation of the operating system, which never changes. Other programs get other ids, so
// this one doesn't identify the machine elsewhere. It has upper-case hexadecimal digits in groups of 8-4-4-4-12.
QString machineId();
