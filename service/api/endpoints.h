#pragma once
// Each function adds a group of endpoints. They are in the source file with the group's name: addLogin() is in
// login.cpp.

namespace cloudservice {

class Api;
struct Backend;

void addLogin(Api& api);
void addDisk(Api& api);
void addConfiguration(Api& api, Backend& backend);
void addSignIn(Api& api, Backend& backend);
void addPresence(Api& api, Backend& backend);
void addPartners(Api& api, Backend& backend);
void addLogs(Api& api, Backend& backend);
void addTransfers(Api& api, Backend& backend);
void addFiles(Api& api);
void addMounted(Api& api);
void addUploads(Api& api);
void addBatches(Api& api);
void addCatalogs(Api& api);
void addClassicTransfers(Api& api);
void addClassicTasks(Api& api);
void addSearch(Api& api);
void addSafeBox(Api& api);
void addFamilies(Api& api);
void addGroups(Api& api);

}  // namespace cloudservice
