#pragma once
// A client's settings for opening web pages with the user signed in. In some environments the paths of these pages
// begin with one of the two folders.

namespace cloudservice {

constexpr char SignInClientCode[] = "5820146";
constexpr char FirstTestFolder[] = "/orchestration-one", SecondTestFolder[] = "/orchestration-two";

}  // namespace cloudservice
