/*
 * Forwards a text to and from a SharedText; reading and writing fail until initSharedMemory() has
 * created one.
 */
#include "base/ipc/syncsharememory.h"

#include "platform/sharedtext.h"

syncShareMemory::syncShareMemory(const QString& name, QObject* parent) : QObject(parent), m_name(name) {}
// Defined here because unique_ptr needs the complete SharedText to delete it.
syncShareMemory::~syncShareMemory() = default;

bool syncShareMemory::initSharedMemory() {
    m_text = std::make_unique<SharedText>(m_name);
    return m_text->isValid();
}

bool syncShareMemory::writeMemory(const QString& text) { return m_text && m_text->write(text); }

bool syncShareMemory::readMemory(QString& text) { return m_text && m_text->read(text); }
