#pragma once
// The one thread that writes downloads to hard disks, and the figures that tell how hard the disk pushes back.
//
// Buffers are written in arrival order, in batches, each at its own place in its own file; adjoining ones go out
// together. A full queue holds the producers back. Any thread may call anything.
#include <QtGlobal>

class SingleThreadFileTaskProcessor {
public:
    // Figures of the process's writer, 0 until the first download to a hard disk.
    static int hddWriteBacklogPercent();
    static int hddWritePressurePercent();
    static qint64 hddWriteActiveBatchElapsedMs();
};
