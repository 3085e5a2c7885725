#pragma once
// Publishes a post in a group. The post tells the members about an upload to the group.
#include "base/api.h"
#include "net/classic/cloudnetbase.h"

class CLOUD_API GroupDynamicPublish : public CloudNetBase {
public:
    explicit GroupDynamicPublish(const QString& account);

    enum DynamicType { Other = 0, Images = 1, Videos = 2, ImagesAndVideos = 3 };

    // content is the post's text. Only its first 1000 characters are sent, because the service takes no more.
    // dstCatalogId is the folder of the upload and may be empty. dynamicId receives the post's id.
    qint64 publishLocalDynamic(const QString& groupId, int assetsNum, int dynamicType, QString content,
                               QString dstCatalogId, QString& dynamicId);

    // Both functions look at local files, and at all files in local folders except symbolic links.
    static int countBatchFiles(const QVector<QString>& paths);
    static int calcDynamicType(const QStringList& paths);  // Other if a file is neither a picture nor a video
};
