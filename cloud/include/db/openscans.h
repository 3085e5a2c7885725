#pragma once
// What requests to the classic façade still have to look into, in the file of its tree: whatever is found gets its entries
// in the transaction that takes the note of its folder away.
#include "base/db/table.h"

struct OpenScan {
    int nodeId = -1;    // in the tree: up, the folder that it goes into; down, what is to come
    QString localPath;  // up: its own; down: that of the folder it comes into
    QString name;       // down: what it is called there
    QString root;       // what was asked for, or the folder that was chosen for it
    // Down, of a file that was chosen by itself: what it may replace (same::noteTarget). Later it's nothing: this has no column.
    QString target = {};

    int id = -1;  // this and the rest are given when it is noted
    QString request = {};
    int accountId = -1;
    QString sid = {};  // the node's: the tree may lose it
    int operType = 0;
    int isHeld = 0;   // everything has been paused since: what is found waits for a person
    int reached = 0;  // down: the last node in it whose file has got its entry
};

const Table<OpenScan>& openScans();  // a constant, made on first use
