#include "transfer/downloadadmission.h"
DownloadHddAdmission evaluateDownloadHddAdmission(const QSharedPointer<CloudFileBase>&, unsigned, unsigned) { return {}; }
bool deferDownloadByHddPressure(const QSharedPointer<CloudFileBase>&, const char*) { return false; }
bool waitDownloadCapacity(const QSharedPointer<CloudFileBase>&, unsigned, unsigned, const std::function<bool()>&) { return true; }
