// Stored statistics records on their way to the service.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

class DataBaseOperation;

namespace VUMO::AV {

// The request that carries the records of these keys. Unreadable ones are left out.
std::string BuildRecordBatch(DataBaseOperation& db, const std::vector<std::string>& keys,
                             const std::string& channel, int seq);
// 0: the service has taken them.
uint32_t ReadRecordBatchAnswer(const std::string& body);

}  // namespace VUMO::AV
