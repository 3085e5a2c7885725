#pragma once
// What the host is told through ExecNotify: the event's number and what its payload points to. Without a
// remark the notify type is NotifyGeneral. The host knows the numbers: never change one.

enum HostEvent : int {
    // QString, the local path of a finished download
    EventOpenFile = 4,
    EventOpenFileSecondWay = 5,

    // LoginExpiredNotice; of NotifyLogin
    EventLoginExpired = 63,
    // none; each time the service refuses a token
    EventTokenInvalid = 194,

    // QString for the pages: JSON, or a word, a line break and JSON
    EventPageMessage = 160,
    // H5ResponseGetFileList
    EventListPage = 161,
    // H5PushUpdataList
    EventListingsChanged = 162,
    // H5ResponseCommon
    EventOperationDone = 163,
    // H5ResponseGetDiskInfo
    EventDiskSize = 165,
    // H5ResponseGeneral
    EventAnswer = 166,
    // int, the number of a short message to show
    EventToast = 193,
    // none; the browser didn't take an address
    EventPageNotOpened = 187,
    // QString: a word, a line break and JSON with the new session
    EventSafeBoxSession = 199,

    // NotifyRecord: of the companions; of a large file or a failed one; of a placeholder whose content is
    // needed; of a transfer that lost the network
    EventCompanionNotice = 138,
    EventTransferNotice = 172,
    EventContentNeeded = 173,
    EventNetworkLost = 176,
    // QString, JSON
    EventTransferListError = 201,
    EventUploadRefused = 202,

    // int, 1 when it has changed; QVector<ChangeSkinInfo>
    EventGreyStatus = 189,
    EventSkinsChanged = 190,

    // Answers and pushes of the synchronised folder: H5TransferInfoNSDRes, H5NSDBase, H5MacroStatusVar,
    // H5OpenGuidNSDRes, H5SyncErrorInfoNSDRes, H5MacroStatusVar
    EventSyncTransfers = 177,
    EventSyncDone = 178,
    EventSyncStatus = 179,
    EventSyncGuide = 180,
    EventSyncErrors = 183,
    EventSyncStatusPushed = 184,
    // QString, its message as it came; the first one of NotifySyncConfig
    EventSyncConfig = 181,
    EventSyncLocalDir = 182,
    EventSyncTaskStatus = 185,
};
