#pragma once
// Texts that nobody can guess, for keys and nonces. Any thread may call this.
#include <QString>

constexpr char LowerHexadecimal[] = "0123456789abcdef";
constexpr char UpperHexadecimal[] = "0123456789ABCDEF";
constexpr char LettersAndDigits[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789";

// Empty when the system has no random numbers to give: whatever needs the text has to fail then.
QString randomText(int characters, const char* alphabet = LowerHexadecimal);
