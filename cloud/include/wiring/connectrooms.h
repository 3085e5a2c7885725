#pragma once
// Connects the ports by which earlier rooms call later ones. The library does this when it is loaded. A program that
// links the rooms without the library calls this function first.

void connectRooms();
