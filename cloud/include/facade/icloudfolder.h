#pragma once
// The folders of the classic tree, for a dialog in which the user chooses one. Files and transfer lists aren't shown.
#include "base/api.h"
#include "base/tree.h"
#include "core/singleton.h"

class CLOUD_API ICloudFolder : public Singleton<ICloudFolder>, public Tree {
    friend class Singleton<ICloudFolder>;

public:
    int childNumber(int id) const override;
    int childAt(int id, int row) const override;
    int parent(int id) const override;
    int index(int id) const override;
    QVariant data(int id, int role) const override;
    bool dirExists(const QString& name, int parentId);
    QString defaultNewFolderName(int parentId);

protected:
    ICloudFolder();
    virtual ~ICloudFolder();

private:
    int replaceID(int& id) const;
};
extern template class Singleton<ICloudFolder>;
