#pragma once
// Logs an account in, and collects what the host is told: a line of text for each event.
#include <gtest/gtest.h>

#include <mutex>

#include "account/accountmanager.h"
#include "account/accountnetconfig.h"
#include "base/async/bell.h"
#include "base/host/hooks.h"
#include "base/records/linkrecords.h"
#include "base/records/notify.h"
#include "base/settings.h"
#include "companion/remote.h"
#include "tests/base/application.h"

class LinkTest : public testing::Test {
protected:
    static constexpr const char* Account = "13900000000";
    static constexpr const char* Token = "token-of-the-test";
    static constexpr int User = 77;
    static constexpr std::chrono::seconds Limit{120};

    LinkTest() {
        logIn(Token);
        SettingsSingleton::instance()->setValue("SyncDiskDir", "/home/sync");
        HostHooks hooks;
        hooks.execNotify = [this](NotifyType type, int event, void* payload) {
            const std::lock_guard taking(m_taking);
            {
                const std::lock_guard lock(m_mutex);
                m_told.append(QString::number(event) + ' ' + textOf(event, payload) +
                              (type == NotifyGeneral ? "" : " of type " + QString::number(type)));
            }
            m_bell.ring();
        };
        installHostHooks(hooks);
    }
    ~LinkTest() override {
        installHostHooks({});
        AccountManager::instance()->deleteLoginAccount(Account, true);
    }

    static void logIn(const QString& token, const QString& account = Account) {
        AccountLogin::AccountData login;
        login.userName = account;
        login.token = token;
        login.deviceId = "device";
        login.noticeId = User;
        login.needLogin = 0;
        AccountManager::instance()->storeAccount(login);
        AccountManager::instance()->setCurrentAccount(account);
        AccountManager::instance()->setCurrentUserID(User);
    }

    // While the returned lock exists, the host's hook waits.
    std::unique_lock<std::mutex> holdHost() { return std::unique_lock(m_taking); }

    // Waits for `count` lines. Returns and clears all lines; after the time limit there may be fewer.
    QStringList told(int count = 1) {
        m_bell.await([&] { return countTold() >= count; }, Limit);
        const std::lock_guard lock(m_mutex);
        return std::exchange(m_told, {});
    }
    int countTold() const {
        const std::lock_guard lock(m_mutex);
        return m_told.size();
    }

    struct Command {
        const char* word;
        std::function<int()> call;
        int refused = -1, refusedWithoutNumber = -1;
    };
    // Checks what each call returns if the companion obeys, refuses with a number, refuses without one, or gives an
    // unusable answer.
    static void expectOutcomes(const companion::Remote& process, const std::vector<Command>& commands) {
        for (const Command& each : commands) {
            if (!QByteArray(each.word).startsWith("close")) {
                EXPECT_EQ(each.call(), 0) << each.word;
            }
            process.refuse(each.word, "17", "no");
            EXPECT_EQ(each.call(), each.refused) << each.word;
            process.refuse(each.word, "x", "no");
            EXPECT_EQ(each.call(), each.refusedWithoutNumber) << each.word;
            process.say(each.word, "[]");
            EXPECT_NE(each.call(), 0) << each.word;
        }
    }

private:
    static QString line(const QVariantList& values) {
        QStringList texts;
        for (const QVariant& value : values) texts.append(value.toString());
        return texts.join('|');
    }
    static QString textOf(int event, void* payload) {
        switch (event) {
            case EventCompanionNotice: {
                const auto& notice = *static_cast<NotifyRecord*>(payload);
                return line({notice.kind, notice.count1, notice.count2, notice.status, notice.action, notice.messageId,
                             notice.style, notice.state, notice.number, notice.bigNumber, notice.title, notice.path,
                             notice.head, notice.body});
            }
            case EventSyncStatus:
            case EventSyncStatusPushed: {
                const auto& status = *static_cast<H5MacroStatusVar*>(payload);
                return line({status.account, status.sourecCmd, status.cmdIndex, status.errorCode, status.enable,
                             status.status, status.message, status.syncCount, status.nowLocalTime, status.totalSize,
                             status.abnormalSize, status.isSyncDirExsit});
            }
            case EventListingsChanged: {
                const auto& changed = *static_cast<H5PushUpdataList*>(payload);
                return line({changed.userId, changed.type, changed.items.join(',')});
            }
            case EventSyncDone: {
                const auto& done = *static_cast<H5NSDBase*>(payload);
                return line({done.account, done.sourecCmd, done.cmdIndex, done.errorCode, done.summary});
            }
            case EventSyncGuide: {
                const auto& guide = *static_cast<H5OpenGuidNSDRes*>(payload);
                return line({guide.resultCode, guide.answer.account, guide.answer.status, guide.answer.syncDir});
            }
            case EventSyncErrors: {
                const auto& errors = *static_cast<H5SyncErrorInfoNSDRes*>(payload);
                QString text = line({errors.error, errors.account, errors.count});
                for (const auto& each : errors.records)
                    text += ' ' + line({each.name, each.type, each.localPath, each.errorCode, each.errorInfo});
                return text;
            }
            case EventSyncTransfers: {
                const auto& list = *static_cast<H5TransferInfoNSDRes*>(payload);
                QString text = line({list.resultCode, list.head.account, list.transCount, list.waitCount});
                for (const auto& each : list.records)
                    text += ' ' + line({each.ID, each.name, each.currentSize, each.finishTime});
                return text;
            }
            default: return *static_cast<QString*>(payload);
        }
    }

    std::mutex m_taking;
    mutable std::mutex m_mutex;  // guards m_told
    QStringList m_told;
    Bell m_bell;
};
