#include "cache/clouddiskcache.h"
#include "clouddiskcache_state.h"

int CloudDiskCache::refreshAccount(int accountId, const QString& accountName) {
    {
        QWriteLocker lock(&m_state->accountLock);
        m_state->accountName = accountName;
    }
    m_state->accountId = accountId;
    m_rows.flush();
    m_book.clear();
    m_book.load(CloudDiskDb::instance()->getDownUpTaskList(accountId, {}, false));
    return 0;
}
