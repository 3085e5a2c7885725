#pragma once

// From now on prints what the library tells its host, a line each, on standard error.
void printNotifications();
