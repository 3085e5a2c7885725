// What all objects of the classic façade share.
#include "facade/icloudbase.h"

QVector<Consumer*> ICloudBase::m_uploadConsumers;
QVector<Consumer*> ICloudBase::m_downConsumers;
QAtomicInt ICloudBase::m_h5currentUserId{-1};
