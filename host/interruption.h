#pragma once
// Ctrl+C, and being asked to end: the work under way stops where it can go on later. A second time the
// program just ends, which loses no more than the last few seconds of a transfer.

void catchInterruptions();  // from now on
bool isInterrupted();       // any thread

// Before the next question after a task of the service's own. An interruption is a Failure.
void waitForService();
