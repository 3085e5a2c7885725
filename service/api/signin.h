#pragma once
// A client's settings for opening web pages with the user signed in. Some test environments have the sign-in page in
// one of the two folders.

namespace cloudservice {

constexpr char SignInClientCode[] = "5820146";
constexpr char FirstTestFolder[] = "/orchestration-one", SecondTestFolder[] = "/orchestration-two";

}  // namespace cloudservice
