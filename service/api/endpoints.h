#pragma once
// The groups of endpoints; each adds its own in a source file of its name.

namespace cloudservice {

class Api;
struct Backend;

void addLogin(Api& api, Backend& backend);
void addDisk(Api& api);

}  // namespace cloudservice
