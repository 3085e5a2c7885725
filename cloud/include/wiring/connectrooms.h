#pragma once
// Connects most ports by which earlier rooms call later ones (core/port.h). This happens by itself when the library is
// loaded. Tests that link the rooms without the library call this function first.

void connectRooms();
