#pragma once
// A text that processes of one user share. They find it by its name. See platform/sharedtext.h.
#include <QObject>
#include <memory>

#include "base/api.h"

class SharedText;

class CLOUD_API syncShareMemory : public QObject {
public:
    explicit syncShareMemory(const QString& name, QObject* parent = nullptr);
    ~syncShareMemory() override;

    bool initSharedMemory();  // call it once before the two below; if it returns false, they fail, too
    bool writeMemory(const QString& text);
    bool readMemory(QString& text);

private:
    const QString m_name;
    std::unique_ptr<SharedText> m_text;
};
