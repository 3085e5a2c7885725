#pragma once
// Ctrl+C and other signals that ask the program to end. After the first one the program ends its work in such a way
// that it can go on later. If the same signal comes again, the program ends at once, which loses no more than the last
// few seconds of a transfer.

void catchInterruptions();  // after this call isInterrupted() tells whether a signal has come
bool isInterrupted();       // any thread may call this

// Waits a moment before the program asks again how far the service is with work in the background, such as a move.
// Throws a Failure if the program is interrupted.
void waitForService();
