#pragma once
// How each request is sent to a server with wrong answers, and which code it must return. answers_that_lie_test.cpp
// runs all cases, and fails if a request has none. Each file that tests a kind of requests adds a table:
//
//     const LieCases family(Speaks::ClassicJson, {{"CloudFamilyNet::queryList", {Usual, [](C, P, F f) { ...
//     }}}});
#include <QJsonDocument>
#include <functional>
#include <map>
#include <optional>

#include "base/http/transportresult.h"
#include "lyingtest.h"
#include "net/classic/cloudnet.h"
#include "net/pds/cloudpdsnet.h"

namespace lies {

inline const QString Account = "13812345678";

struct Fixture {
    explicit Fixture(const QString& file) : path(file) {
        folder.folderID = upload.folderID = "parent";
        folder.localPath = upload.localPath = path;
        folder.type = "folder";
        upload.size = 10;
        created.m_strFileId = "file";
        created.m_strUploadId = "upload";
        created.m_strContentHash = "AB";
        created.sliceQueue = &parts;
        parts.resize(1);
        parts[0].partIndex = 1;
        listing.catalogID = "folder";
        node->setsid("file");
        node->setlsid("local");
        node->setlocalPath(path);
    }
    CloudNetUploadRequestPDSParam shared(int type) {
        CloudNetUploadRequestPDSParam param = upload;
        param.businessType = type;
        param.dynamicId = "post";
        return param;
    }

    template <class Client>
    Client* client() {
        auto made = std::make_shared<Client>(Account);
        EXPECT_EQ(made->login(), 0);
        m_clients.push_back(made);
        return made.get();
    }

    QString path, text;
    CloudNetUploadRequestPDSParam folder, upload;
    CloudNetUploadPDSResponse created, answer;
    QVector<SliceUploadInfo> parts, found;
    CloudContentReqBase listing;
    QSharedPointer<CloudFile> node = QSharedPointer<CloudFile>::create();

private:
    std::vector<std::shared_ptr<void>> m_clients;
};

using C = CloudNet&;
using P = CloudPDSNet&;
using F = Fixture&;
using Send = std::function<qint64(C classic, P pds, F fixture)>;

// What a request returns for each kind of wrong answer. An empty `refused` stands for the service's own code.
struct Codes {
    qint64 empty = 1, unreadable = 1;
    std::optional<qint64> refused{};
    qint64 cut = transport::AnswerCut;
    qint64 noCode = 1;  // the answer's code isn't a number
};
inline const Codes Usual;
inline const Codes Minus{-1, -1};
inline const Codes Always1{1, 1, 1, 1};  // for operations that return 1 for every error
inline const Codes NoReason{1, 1, 1};
inline const Codes MinusIfEmpty{-1, 1};

// A good answer that lacks just what was requested.
struct Incomplete {
    QByteArray words;
    qint64 code;
};

struct Case {
    Codes codes;
    Send send;
    QVector<Incomplete> incomplete{};
};

inline QByteArray good(const QByteArray& data) { return R"({"code":"0000","data":)" + data + "}"; }
inline QByteArray goodXml(const QByteArray& inner) { return R"(<result resultCode="0">)" + inner + "</result>"; }

inline QByteArray goodJson(const QByteArray& members) { return R"({"result":{"resultCode":"0"},)" + members + "}"; }

// For requests that hand the whole answer to a page: returns the code that the page reads in it.
inline qint64 readByPage(qint64 code, const QString& answer) {
    if (code != net::Success) return code;
    return net::resultOf(net::codeText(QJsonDocument::fromJson(answer.toUtf8()).object()["code"]));
}

enum class Speaks { Xml, ClassicJson, Pds };

class LieCases {
public:
    struct Entry {
        Speaks language;
        Case request;
    };
    using All = std::map<std::string, Entry>;
    static All& all() {
        static All entries;
        return entries;
    }

    LieCases(Speaks language, const std::map<std::string, Case>& cases) {
        for (const auto& [name, request] : cases) all().insert({name, {language, request}});
    }
};

// Reads JSON in which ' stands for ", so that it is easy to write in a test.
inline QJsonObject json(QByteArray text) {
    const QJsonDocument document = QJsonDocument::fromJson(text.replace('\'', '"'));
    EXPECT_TRUE(document.isObject()) << text.constData();
    return document.object();
}

}  // namespace lies
