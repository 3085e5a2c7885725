#pragma once
// Keeps the machine from falling asleep by itself while the object lives. The user may still send it to
// sleep. Without a login manager or desktop session nothing happens and isHeld() is false.
#include <QString>
#include <memory>

class KeepAwake {
public:
    explicit KeepAwake(
        const QString& reason);  // a short text that the desktop may show; takes up to a second
    ~KeepAwake();
    KeepAwake(const KeepAwake&) = delete;
    KeepAwake& operator=(const KeepAwake&) = delete;

    bool isHeld() const;

private:
    struct Locks;
    std::unique_ptr<Locks> locks;
};
