#pragma once
// The events that the library sends to the host through ExecNotify(). Each comment names the type of the payload. Most
// of these types are in base/records/notify.h. The notify type is NotifyGeneral, unless the comment names another one.
//
// Never change a number, because hosts use them.

enum HostEvent : int {
    // QString: the local path of a downloaded file, which the host shall open now. The openMode of the request for the
    // file decides which of the two events is sent.
    EventOpenFile = 4,
    EventOpenFileSecondWay = 5,

    // LoginExpiredNotice, with notify type NotifyLogin: the login has ended, and the user has to log in again
    EventLoginExpired = 63,
    // no payload: the service has refused a login's token. EventLoginExpired follows if the user has to log in.
    EventTokenInvalid = 194,

    // QString with JSON: a message for the host's pages. A line with the message's name, such as "pushErrorMessage",
    // may stand before the JSON.
    EventPageMessage = 160,
    // H5ResponseGetFileList: files and folders in a cloud folder
    EventListPage = 161,
    // H5PushUpdataList: these cloud folders have changed
    EventListingsChanged = 162,
    // H5ResponseCommon: the result of creating a folder, or of moving or deleting files and folders
    EventOperationDone = 163,
    // H5ResponseGetDiskInfo: the size of the account's family space
    EventDiskSize = 165,
    // H5ResponseGeneral: the answer to a page's request that has no event of its own
    EventAnswer = 166,
    // int: the number of a short message to show to the user
    EventToast = 193,
    // no payload: a web page couldn't be opened in the browser
    EventPageNotOpened = 187,
    // QString: "pushUpdateSafeboxSession", a line break, and JSON with the new session of the safe box
    EventSafeBoxSession = 199,

    // NotifyRecord: news from a companion program
    EventCompanionNotice = 138,
    // NotifyRecord: the transfer of a file above 500 MiB has ended, or a folder has failed
    EventTransferNotice = 172,
    // NotifyRecord: a file to upload has no content on this machine. `state` 0: the host has to fetch the content;
    // 3: the upload no longer waits for it.
    EventContentNeeded = 173,
    // NotifyRecord: a transfer has failed because the network failed
    EventNetworkLost = 176,
    // QString with JSON: files couldn't be added to the list of transfers
    EventTransferListError = 201,
    // QString with JSON: the service has refused the name or size of a file
    EventUploadRefused = 202,

    EventGreyStatus = 189,    // int: the pages must be grey. 1 if this is new, 0 if they were grey before.
    EventSkinsChanged = 190,  // QVector<ChangeSkinInfo>: the skins that have changed

    // These events come from the companion program for the sync folder.
    EventSyncTransfers = 177,     // H5TransferInfoNSDRes
    EventSyncDone = 178,          // H5NSDBase: the result of switching the sync on or off
    EventSyncStatus = 179,        // H5MacroStatusVar: the sync's status, which the host has requested
    EventSyncGuide = 180,         // H5OpenGuidNSDRes
    EventSyncErrors = 183,        // H5SyncErrorInfoNSDRes
    EventSyncStatusPushed = 184,  // H5MacroStatusVar: the sync's status, sent without a request
    EventSyncConfig = 181,        // QString: the companion's message, with notify type NotifySyncConfig
    EventSyncLocalDir = 182,      // QString: the companion's message
    EventSyncTaskStatus = 185,    // QString: the companion's message
};
