/*
 * Lets a test set up, watch and disturb a cloud service that runs in its own process. Nearly all
 * state lives in Running: its backend holds accounts, spaces and uploads, and its request records
 * have a mutex of their own. The functions for files hand out a Drive on one of the backend's
 * spaces, so tests reach the same data as clients do, but without a request. Faults take one of
 * three ways through Running: add() stores a rule, change() edits an answer after the work is
 * done, and end() breaks off a connection after a number of bytes.
 */
#include "service/cloud.h"

#include <QJsonArray>
#include <QJsonDocument>

#include "service/api/signin.h"
#include "service/crypto.h"
#include "service/http/server.h"
#include "service/running.h"

using namespace cloudservice;

// The account can only be added once Running exists, because the account is kept in its backend.
Cloud::Cloud(const Options& options) : m_running(std::make_unique<Running>(options)) { addAccount(Account, Password); }
// Defined here because unique_ptr needs the complete type Running to delete it, and the header
// only declares that class.
Cloud::~Cloud() = default;

QString Cloud::http() const { return m_running->backend.modules["user"].http; }
QString Cloud::https() const { return m_running->backend.modules["user"].https; }
QString Cloud::caFile() const { return m_running->caFile; }
QString Cloud::httpsExpired() const { return m_running->expired; }
QString Cloud::httpsForAnotherHost() const { return m_running->forAnotherHost; }

QJsonObject Cloud::clientSettings() const {
    QJsonObject settings{{"extraCaFile", caFile()}};
    // One server plays all modules, so each of these settings gets the same address.
    for (const char* name :
         {"classicUrl", "pdsUrl", "groupUrl", "albumUrl", "interactionUrl", "keyServiceUrl", "webPortalUrl", "loginUrl",
          "userServiceUrl", "logoutUrl", "configCentreUrl", "singleSignOnUrl", "skinServiceUrl", "logServiceUrl",
          "partnerUrl", "searchUrl", "testUrl", "customerServiceUrl", "shareUrl"})
        settings[QLatin1String(name)] = https();
    // The test variants of the keys get the same value as the normal ones, so a client may use
    // either.
    for (const char* name : {"clientKey", "clientTestKey"})
        settings[QLatin1String(name)] = QString(m_running->backend.clientKey);
    for (const char* name : {"presenceClientKey", "presenceClientTestKey"})
        settings[QLatin1String(name)] = QString(m_running->backend.presenceKey);
    settings["logServiceKey"] = QString(m_running->backend.logKey);
    settings["partnerAppKey"] = QString(m_running->backend.partnerKey);
    settings["partnerAppSecret"] = QString(m_running->backend.partnerSecret);
    settings["webHomePage"] = https() + "/home";
    settings["recycleBinPage"] = https() + "/recyclebin";
    settings["changePasswordPage"] = https() + "/password";
    settings["keyServiceClientCode"] = SignInClientCode;
    settings["testPathPrefix"] = FirstTestFolder;
    settings["secondTestPathPrefix"] = SecondTestFolder;
    settings["safeBoxKey"] = QString(m_running->backend.safeBoxKeys.key);
    settings["safeBoxVector"] = QString(m_running->backend.safeBoxKeys.vector);
    settings["safeBoxPublicKey"] = QString(publicKey());
    // A fixed text of 16 characters, unlike the keys above, which belong to this service's
    // backend.
    settings["initialisationVector"] = "one-of-16-bytes!";
    return settings;
}

// The name is noted as a secret too. Otherwise secretsHandedOut() would lack it, and a test that
// searches logs for account names would miss it.
void Cloud::addAccount(const QString& name, const QString& password, const AccountDetails& details) {
    m_running->backend.accounts.add(name, password, details);
    m_running->backend.secrets.note(name);
}
void Cloud::changeAccount(const QString& name, const std::function<void(AccountDetails&)>& change) {
    m_running->backend.accounts.change(name, change);
}
QString Cloud::login(const QString& name) { return m_running->backend.accounts.newToken(name); }
// Encodes "pc:", the name, a colon and a token in Base64. For the account 13800001234 and a token
// T this is the Base64 of "pc:13800001234:T". Each call logs in again, so keep the value if
// several requests are to share one login.
QByteArray Cloud::authorisation(const QString& name) {
    return "Basic " + ("pc:" + name + ':' + login(name)).toUtf8().toBase64();
}
void Cloud::endLogins(const QString& name) { m_running->backend.accounts.endTokens(name); }

Drive Cloud::drive(const QString& account) {
    return {m_running->backend.spaces.personal(account), m_running->backend.store};
}
// Changes the account before it returns the drive, so even a call that only wants to look at the
// files switches the mounted drive on.
Drive Cloud::mounted(const QString& account) {
    changeAccount(account, [](AccountDetails& details) { details.mountState = AccountDetails::MountOn; });
    return {m_running->backend.spaces.mounted(account), m_running->backend.store};
}
Drive Cloud::safeBox(const QString& account) {
    return {m_running->backend.spaces.safeBox(account), m_running->backend.store};
}

// Looks up the id by name and kind, so a family and a group may have the same name. A known
// community keeps its id and thus its files; only a new one gets a random id. set() runs in both
// cases, which is why each call replaces the members.
static Drive community(Backend& backend, const QString& name, Community::Kind kind, const Members& members) {
    const QString known = backend.spaces.communities.find(name, kind);
    const QString id = known.isEmpty() ? randomHex(32) : known;
    backend.spaces.communities.set(id, name, kind, members);
    return {backend.spaces.shared(id), backend.store};
}
Drive Cloud::family(const QString& name, const Members& members) {
    return community(m_running->backend, name, Community::Kind::Family, members);
}
// The family must exist because its id is looked up here and, unlike in family(), none is created.
Drive Cloud::familyPart(const QString& name, const char* part) {
    return {m_running->backend.spaces.shared(familyId(name), part), m_running->backend.store};
}
Drive Cloud::group(const QString& name, const Members& members) {
    return community(m_running->backend, name, Community::Kind::Group, members);
}
// The id doubles as the name. Kind::Any is what makes the space appear both as a family and as a
// group.
Drive Cloud::shared(const QString& id, const QStringList& accounts) {
    Members members;
    for (const QString& account : accounts) members += Member{account};
    m_running->backend.spaces.communities.set(id, id, Community::Kind::Any, members);
    return {m_running->backend.spaces.shared(id), m_running->backend.store};
}
// Empty if there is no family with this name; community() relies on the same result of find() to
// know when it has to make an id.
QString Cloud::familyId(const QString& name) const {
    return m_running->backend.spaces.communities.find(name, Community::Kind::Family);
}
QString Cloud::groupId(const QString& name) const {
    return m_running->backend.spaces.communities.find(name, Community::Kind::Group);
}

void Cloud::setPlatform(const QString& communityId, int platform) {
    m_running->backend.spaces.communities.setPlatform(communityId, platform);
}

// Looks only at the personal disk of Cloud::Account. The result is empty if the path doesn't exist
// or is a folder, since a folder has no content.
QString Cloud::downloadAddress(const QString& path, Scheme scheme) {
    const auto node = m_running->backend.spaces.personal(Account).findPath(path);
    return node && node->content ? m_running->backend.downloadAddress(node->content, node->name, scheme == Https)
                                 : QString();
}
// The draft has no name or folder, because finishUpload() gets the path later. Without a part size
// the whole upload is one part: a size of 10 gives a part size of 10. An empty upload gets 1, so
// that begin() isn't given 0, which announce() passes for uploads in one piece.
Cloud::Upload Cloud::newUpload(qint64 size, qint64 partSize, Scheme scheme) {
    cloudservice::Upload draft;
    draft.account = Account;
    draft.size = size;
    const auto started = m_running->backend.uploads.begin(draft, partSize > 0 ? partSize : std::max<qint64>(size, 1));
    return addressesOf(started.id, scheme);
}
// For an unknown id the result is an empty Upload, without an id. Parts count from 1, but the
// lists from 0: the address of part 3 is addresses[2], and its CDN address is cdnAddresses[2].
Cloud::Upload Cloud::addressesOf(const QString& id, Scheme scheme) {
    const auto started = m_running->backend.uploads.find(id);
    if (!started) return {};
    Upload upload{id, {}, {}, m_running->backend.wholeAddress(*started, scheme == Https)};
    for (int part = 1; part <= started->parts.size(); ++part) {
        upload.addresses += m_running->backend.partAddress(*started, part, false, scheme == Https);
        upload.cdnAddresses += m_running->backend.partAddress(*started, part, true, scheme == Https);
    }
    return upload;
}
// An unknown or incomplete upload is left as it is, so a test can send the missing bytes and try
// again. The file is written before finish(), which needs the id that the file has only then. This
// way doesn't go through Backend::keep(), so an existing path is handled as Drive::put() does it.
bool Cloud::finishUpload(const QString& id, const QString& path) {
    const auto upload = m_running->backend.uploads.find(id);
    if (!upload || !upload->isComplete()) return false;
    drive().put(path, m_running->backend.uploads.take(id));
    m_running->backend.uploads.finish(id, drive().id(path));
    return true;
}
QString Cloud::openSafeBox(const QString& account) { return m_running->backend.accounts.openSafeBox(account); }
void Cloud::closeSafeBoxes() { m_running->backend.accounts.closeSafeBoxes(); }
bool Cloud::isPresent(const QString& account) const { return m_running->backend.presence.isThere(account); }
QVector<SentLog> Cloud::logsSent() const { return m_running->backend.logs.all(); }
void Cloud::setClock(qint64 seconds) { m_running->backend.spaces.clock.set(seconds); }
void Cloud::keepTasksRunning(int answers) { m_running->backend.tasks.keepRunning(answers); }
void Cloud::offerSkin(const OfferedSkin& skin) { m_running->backend.skins.offer(skin); }
void Cloud::setGreyStatus(int status) { m_running->backend.skins.setGreyStatus(status); }
void Cloud::expireAddresses() { m_running->backend.addresses.expireAll(); }

// The body only repeats the status: 503 gives a page with the text 503. The lambda refers to the
// parameters, so add() has to call it before it returns; the functions passed to change() copy
// what they need, because they run when an answer is ready.
void Cloud::fail(int httpStatus, const Requests& requests) {
    m_running->add(Rule::Kind::Answer, requests, [&](Rule& rule) {
        rule.answer =
            Response::text(httpStatus, "text/html", "<html><body>" + QByteArray::number(httpStatus) + "</body></html>");
    });
}
// Here the service words the refusal itself from the code and text, whereas fail() and errorPage()
// supply a finished answer.
void Cloud::refuse(const QString& code, const Requests& requests, const QString& message) {
    m_running->add(Rule::Kind::Refuse, requests, [&](Rule& rule) {
        rule.code = code;
        rule.text = message;
    });
}
void Cloud::errorPage(const Requests& requests) {
    m_running->add(Rule::Kind::Answer, requests, [&](Rule& rule) {
        rule.answer = Response::text(200, "text/html", "<html><body>Please log in to this network.</body></html>");
    });
}
void Cloud::before(const Requests& requests, const std::function<void()>& step) {
    m_running->add(Rule::Kind::Before, requests, [&](Rule& rule) { rule.step = step; });
}
// Uses the hook for changing answers, but leaves the answer as it is. The hook runs between the
// work and the sending, which is just when `step` is due.
void Cloud::after(const Requests& requests, const std::function<void()>& step) {
    m_running->change(requests, [step](Response&) { step(); });
}
void Cloud::loseAnswer(const Requests& requests) { m_running->add(Rule::Kind::LoseAnswer, requests); }
// The answer is built once and copied over the whole response, so nothing of the real one remains,
// neither headers nor content.
void Cloud::replaceAnswer(int httpStatus, const QByteArray& body, const Requests& requests) {
    m_running->change(
        requests, [answer = Response::text(httpStatus, "text/html", body)](Response& response) { response = answer; });
}
void Cloud::repeat(const Requests& requests) { m_running->add(Rule::Kind::Repeat, requests); }
void Cloud::delay(int milliseconds, const Requests& requests) {
    m_running->add(Rule::Kind::Delay, requests, [&](Rule& rule) { rule.delayMs = milliseconds; });
}
// `nth` must be at least 1. With 2 and three items, index 1 is removed; a number above the size of
// the list removes nothing. Use it for batch requests only: the body is written anew in any case,
// and an answer without the list would get an empty one.
void Cloud::leaveOut(int nth, const Requests& requests) {
    m_running->change(requests, [nth](Response& response) {
        QJsonObject answer = QJsonDocument::fromJson(response.body).object();
        QJsonObject data = answer["data"].toObject();
        QJsonArray items = data["subResponseList"].toArray();
        if (nth <= items.size()) items.removeAt(nth - 1);
        // Qt's JSON values are copies, so the shortened list has to be put back level by level,
        // from the inside out.
        data["subResponseList"] = items;
        answer["data"] = data;
        response.body = QJsonDocument(answer).toJson(QJsonDocument::Compact);
    });
}
void Cloud::forgetUploads() {
    for (const auto& upload : m_running->backend.uploads.of(Account)) m_running->backend.uploads.drop(upload.id);
}
// Compares the name that the client asked for, since announce() may have changed `name` to a free
// one.
bool Cloud::isSent(const QString& account, const QString& name) const {
    const QVector<cloudservice::Upload> uploads = m_running->backend.uploads.of(account);
    return std::any_of(uploads.begin(), uploads.end(),
                       [&](const auto& upload) { return upload.askedName == name && upload.isComplete(); });
}
void Cloud::damage(const Requests& requests) {
    m_running->change(requests, [](Response& response) {
        // Answers without file content stay as they are. The changed byte lies in the middle of
        // the range that is sent: with offset 1000 and length 200 it is byte 1100. So a download
        // in parts is hit in each affected part, wherever it begins.
        if (response.content)
            response.content = Content::damaged(response.content, response.offset + response.length / 2);
    });
}
void Cloud::changeHeader(const QByteArray& name, const QByteArray& value, const Requests& requests) {
    m_running->change(requests, [name, value](Response& response) { response.headers[name] = value; });
}
void Cloud::cutAfter(qint64 bytes, const Requests& requests) { m_running->end(End::Close, bytes, requests); }
void Cloud::resetAfter(qint64 bytes, const Requests& requests) { m_running->end(End::Reset, bytes, requests); }
void Cloud::stallAfter(qint64 bytes, const Requests& requests) { m_running->end(End::Stall, bytes, requests); }
void Cloud::slow(qint64 bytesPerSecond, const Requests& requests) {
    m_running->add(Rule::Kind::Slow, requests, [&](Rule& rule) { rule.bytesPerSecond = bytesPerSecond; });
}
void Cloud::answerRangeWithWholeFile(const Requests& requests) { m_running->add(Rule::Kind::IgnoreRange, requests); }
int Cloud::connectionsEnded() const { return m_running->backend.faults.connectionsEnded(); }
void Cloud::agreeLate(int milliseconds) { m_running->backend.spaces.clock.setLag(milliseconds); }
// The delay of agreeLate() is kept in the spaces' clock, where clear() wouldn't reach it, so it is
// reset separately. keepTasksRunning() isn't a fault in this sense and stays in force.
void Cloud::clearFaults() {
    agreeLate(0);
    m_running->backend.faults.clear();
}
void Cloud::dropConnections() { m_running->server.dropConnections(); }

// Adds up the counts of all keys that contain the text: with 2 for "/a/list" and 3 for "/b/list",
// "list" gives 5. These counts aren't limited to the latest requests, as seen() is.
int Cloud::requests(const QString& path) const {
    std::lock_guard lock(m_running->mutex);
    int count = 0;
    for (auto at = m_running->counts.cbegin(); at != m_running->counts.cend(); ++at)
        if (at.key().contains(path)) count += at.value();
    return count;
}
// Returns copies made under the lock, so the caller can look at them while new requests arrive.
QList<Cloud::Seen> Cloud::seen(const QString& path) const {
    std::lock_guard lock(m_running->mutex);
    QList<Seen> fitting;
    for (const Seen& request : m_running->latest)
        if (request.path.contains(path)) fitting += request;
    return fitting;
}
void Cloud::forgetRequests() {
    std::lock_guard lock(m_running->mutex);
    // Changes under the same lock as the clearing, so a period number noted earlier no longer
    // matches once the records are gone.
    ++m_running->period;
    m_running->counts.clear();
    m_running->latest.clear();
}

QStringList Cloud::secretsHandedOut() const { return m_running->backend.secrets.all(); }
