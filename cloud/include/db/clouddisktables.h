#pragma once
// The tables of CloudDiskDb. Constants, made on first use and never destroyed.
#include "db/tasktable.h"

const TaskTable& downUpTasks();
