#pragma once
// Keeps the machine from falling asleep while the object lives. Without a login manager nothing happens, and
// isHeld() is false. Should this process die, the machine may sleep again.
#include <QString>

class KeepAwake {
public:
    explicit KeepAwake(const QString& reason);  // a short text that the desktop may show; takes up to a second
    ~KeepAwake();
    Q_DISABLE_COPY(KeepAwake)

    bool isHeld() const { return lock >= 0; }

private:
    int lock = -1;  // held for as long as this descriptor is open
};
