#pragma once
// Facts about the machine. Every call reads them anew; a text that the system doesn't know is empty.
#include <QString>
#include <QStringList>

struct ProcessorTimes {  // since the machine started, all processors together
    quint64 idle = 0;
    quint64 total = 0;
};
bool readProcessorTimes(ProcessorTimes& times);  // on false, times is untouched
int processorLoad(const ProcessorTimes& before,
                  const ProcessorTimes& after);  // percent; 0 when no time passed

struct MemorySizes {  // bytes
    qint64 available = 0;
    qint64 total = 0;
};
bool readMemorySizes(MemorySizes& sizes);

QString processorName();
QString productName();
QStringList graphicsAdapters();

// An id that stays with this installation of the system and says nothing about it elsewhere: upper-case
// hexadecimal in groups of 8-4-4-4-12.
QString machineId();
