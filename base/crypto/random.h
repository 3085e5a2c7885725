#pragma once
// Makes random texts that nobody can guess, for secrets and nonces. Any thread may call this.
#include <QString>

constexpr char LowerHexadecimal[] = "0123456789abcdef";
constexpr char UpperHexadecimal[] = "0123456789ABCDEF";
constexpr char LettersAndDigits[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789";

// Returns an empty text if the system gives no random numbers. Then the caller has to fail, too.
QString randomText(int characters, const char* alphabet = LowerHexadecimal);
