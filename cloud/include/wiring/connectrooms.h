#pragma once
// Connects the ports by which earlier rooms call later ones (core/port.h). This happens by itself when the library is
// loaded. A program that links the rooms without the library calls this function first.

void connectRooms();
