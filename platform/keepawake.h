#pragma once
// Keeps the machine from falling asleep while the object exists. If the system has no login manager, this has no
// effect, and isHeld() returns false. If the process dies, the machine may sleep again.
#include <QString>

class KeepAwake {
public:
    // The reason is a short text that the desktop may show to the user. The constructor can take a second.
    explicit KeepAwake(const QString& reason);
    ~KeepAwake();
    Q_DISABLE_COPY(KeepAwake)

    bool isHeld() const { return m_lock >= 0; }

private:
    int m_lock = -1;  // the machine stays awake while this descriptor is open
};
