#pragma once
// What a person has chosen for an upload.
#include <QDir>

namespace pages {

// Adds the files at and below a path, and ends as soon as there are too many; true: there are. Links are neither
// counted nor followed. The name is for the log.
bool countFiles(const char* name, const QString& path, int& count, int limit, QDir::Filters hidden = {});

}  // namespace pages
