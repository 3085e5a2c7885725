#pragma once
// Tells a group's members that files have been uploaded into it: a post in the group's activity.
#include "base/api.h"
#include "net/classic/cloudnetbase.h"

class CLOUD_API GroupDynamicPublish : public CloudNetBase {
public:
    explicit GroupDynamicPublish(const QString& account);

    enum DynamicType { Other = 0, Images = 1, Videos = 2, ImagesAndVideos = 3 };

    // Content is the post's text; the service takes no more than its first 1000 characters. The folder may be
    // empty.
    qint64 publishLocalDynamic(const QString& groupId, int assetsNum, int dynamicType, QString content,
                               QString dstCatalogId, QString& dynamicId);

    // Of local files and of all that lie in local folders.
    static int countBatchFiles(const QVector<QString>& paths);
    static int calcDynamicType(const QStringList& paths);
};
