#include "trouble.h"

static Requests some(Random& random, const QString& path = {}) {
    return {path, {}, random.between(1, 20), random.between(1, 6)};
}
const QStringList Calls{"/file/create",
                        "/file/batchCreate",
                        "/file/complete",
                        "/file/batchComplete",
                        "/file/getUploadUrl",
                        "/file/batchGetDownloadUrl",
                        "/file/getDownloadUrl",
                        "/file/list",
                        "/file/checkExists",
                        "/file/",
                        "ICatalog",
                        "IUploadAndDownload",
                        "UploadURL",
                        "DownLoadURL",
                        "ContentList",
                        "createCloudDoc"};
const QList<int> Statuses{500, 502, 503, 504, 404, 429, 403};

const TroubleKind Troubles[] = {
    {"cuts", [](Cloud& service, Random& random) { service.cutAfter(random.below(3 << 20), some(random)); }},
    {"resets", [](Cloud& service, Random& random) { service.resetAfter(random.below(3 << 20), some(random)); }},
    {"stalls", [](Cloud& service, Random& random) { service.stallAfter(random.below(3 << 20), some(random)); }},
    {"fails bytes", [](Cloud& service, Random& random) { service.fail(random.of(Statuses), some(random)); }},
    {"fails calls",
     [](Cloud& service, Random& random) { service.fail(random.of(Statuses), some(random, random.of(Calls))); }},
    {"shows pages", [](Cloud& service, Random& random) { service.errorPage(some(random, random.of(Calls))); }},
    {"loses answers", [](Cloud& service, Random& random) { service.loseAnswer(some(random, random.of(Calls))); }},
    {"loses answers for bytes", [](Cloud& service, Random& random) { service.loseAnswer(some(random)); }},
    {"works behind a gateway that gives up",
     [](Cloud& service, Random& random) {
         // An empty path stands for all requests that transfer file bytes.
         const QString path = random.below(4) ? random.of(Calls) : QString();
         service.replaceAnswer(504, "<html><body>Gateway Time-out</body></html>", some(random, path));
     }},
    {"is asked twice", [](Cloud& service, Random& random) { service.repeat(some(random, random.of(Calls))); }, true},
    {"acts when nobody waits any more",
     [](Cloud& service, Random& random) { service.delay(random.between(1, 2000), some(random, random.of(Calls))); },
     true},
    {"is slow", [](Cloud& service, Random& random) { service.slow(random.between(50'000, 5'000'000)); }},
    {"answers late",
     [](Cloud& service, Random& random) {
         // At least 5000 bytes a second. The answer to a large batch has 20 KB, and a logout that has to wait for it
         // fails after ten seconds.
         service.slow(random.between(5000, 50'000), {random.of(Calls), {}, 1, random.between(1, 10)});
     }},
    {"expires addresses", [](Cloud& service, Random&) { service.expireAddresses(); }},
    {"forgets uploads", [](Cloud& service, Random&) { service.forgetUploads(); }},
    {"ignores ranges", [](Cloud& service, Random& random) { service.answerRangeWithWholeFile(some(random)); }},
    {"damages downloads", [](Cloud& service, Random& random) { service.damage(some(random)); }},
    {"ends logins", [](Cloud& service, Random&) { service.endLogins(); }},
    {"closes safe boxes", [](Cloud& service, Random&) { service.closeSafeBoxes(); }},
    {"drops connections", [](Cloud& service, Random&) { service.dropConnections(); }},
    {"leaves files out",
     [](Cloud& service, Random& random) { service.leaveOut(random.between(1, 3), some(random, "/file/batch")); }},
};

const TroubleKind& makeTrouble(Cloud& service, Random& random) {
    const TroubleKind& trouble = Troubles[random.below(int(std::size(Troubles)))];
    trouble.make(service, random);
    return trouble;
}
