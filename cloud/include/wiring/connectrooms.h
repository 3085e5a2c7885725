#pragma once
// Connects the ports by which earlier rooms reach later ones. The library does it when it loads; a program that links
// the rooms themselves calls it first.

void connectRooms();
