#pragma once
// What a client has to know for the sign-in pages.

namespace cloudservice {

constexpr char SignInClientCode[] = "5820146";
constexpr char FirstTestFolder[] = "/orchestration-one", SecondTestFolder[] = "/orchestration-two";

}  // namespace cloudservice
