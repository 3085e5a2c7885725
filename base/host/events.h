#pragma once
// The events that the library sends to the host through ExecNotify(). Most types of payloads are in
// base/records/notify.h. The notify type is NotifyGeneral, unless the comment names another one.
//
// Never change a number, because hosts use them.

enum HostEvent : int {
    // The host shall open a downloaded file now. The openMode of the request for the file decides which of the two
    // events is sent. Payload: QString, the local path.
    EventOpenFile = 4,
    EventOpenFileSecondWay = 5,

    // The login has ended, and the user has to log in again. Payload: LoginExpiredNotice. Notify type: NotifyLogin.
    EventLoginExpired = 63,
    // The service has refused the user's token. EventLoginExpired follows if the user has to log in. No payload.
    EventTokenInvalid = 194,

    // A message for the host's pages. Payload: QString with JSON. A line with the message's name, such as
    // "pushErrorMessage", may stand before the JSON.
    EventPageMessage = 160,
    // Files and folders in a cloud folder, or the members of a family or group. Payload: H5ResponseGetFileList.
    EventListPage = 161,
    // Something in cloud folders has changed. Payload: H5PushUpdataList.
    EventListingsChanged = 162,
    // The result of creating a folder, or of moving or deleting files and folders. Payload: H5ResponseCommon.
    EventOperationDone = 163,
    // The size of the account's family space. Payload: H5ResponseGetDiskInfo.
    EventDiskSize = 165,
    // The answer to a page's request that has no event of its own. Payload: H5ResponseGeneral.
    EventAnswer = 166,
    // A short message to show to the user. Payload: int, the message's number.
    EventToast = 193,
    // A web page couldn't be opened in the browser. No payload.
    EventPageNotOpened = 187,
    // The pages shall use the safe box's session, so that the service doesn't end it while transfers need it. Payload:
    // QString with "pushUpdateSafeboxSession", a line break, and JSON with the session.
    EventSafeBoxSession = 199,

    // News from a companion program. Payload: NotifyRecord.
    EventCompanionNotice = 138,
    // The transfer of a file above 500 MiB has ended, or a folder has failed. Payload: NotifyRecord.
    EventTransferNotice = 172,
    // A file to upload has no content on this machine. Payload: NotifyRecord. Its `state` is 0 if the host has to fetch
    // the content, and 3 if the upload no longer waits for it.
    EventContentNeeded = 173,
    // A transfer has failed because the network failed. Payload: NotifyRecord.
    EventNetworkLost = 176,
    // Files couldn't be added to the list of transfers. Payload: QString with JSON.
    EventTransferListError = 201,
    // The service has refused an upload, for example because of the file's name or size. Payload: QString with JSON.
    EventUploadRefused = 202,

    // The pages must be grey. Payload: int, 1 if this is new, 0 if they were grey before.
    EventGreyStatus = 189,
    EventSkinsChanged = 190,  // payload: QVector<ChangeSkinInfo>, the changed skins and the grey one

    // These events tell about the sync folder, which a companion program looks after.
    EventSyncTransfers = 177,     // payload: H5TransferInfoNSDRes
    EventSyncDone = 178,          // the result of switching the sync on or off; payload: H5NSDBase
    EventSyncStatus = 179,        // the sync's status, which the host has requested; payload: H5MacroStatusVar
    EventSyncGuide = 180,         // payload: H5OpenGuidNSDRes
    EventSyncErrors = 183,        // payload: H5SyncErrorInfoNSDRes
    EventSyncStatusPushed = 184,  // the sync's status, sent without a request; payload: H5MacroStatusVar
    EventSyncConfig = 181,        // payload: QString, the companion's message; notify type: NotifySyncConfig
    EventSyncLocalDir = 182,      // payload: QString, the companion's message
    EventSyncTaskStatus = 185,    // payload: QString, the companion's message
};
