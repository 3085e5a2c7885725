#include "core/dynamiccacheurl.h"

#include <algorithm>
#include <cctype>
#include <map>
#include <sstream>
#include <vector>

namespace {
constexpr char aliProcess[] = "x-oss-process";
constexpr char dspProcess[] = "x-eos-process";
constexpr char zuzediDisposition[] = "response-content-disposition";

bool contains(const std::string& text, const std::string& part) { return text.find(part) != std::string::npos; }

// Splits a text into pieces. There is no empty piece after a separator at the end, and no piece in an empty text.
std::vector<std::string> split(const std::string& text, char separator) {
    std::vector<std::string> pieces;
    std::istringstream stream(text);
    for (std::string piece; std::getline(stream, piece, separator);) pieces.push_back(piece);
    return pieces;
}

std::string firstWith(const std::vector<std::string>& pieces, const std::string& part) {
    const auto found =
        std::find_if(pieces.begin(), pieces.end(), [&](const auto& piece) { return contains(piece, part); });
    return found == pieces.end() ? std::string() : *found;
}

// Returns the address with only this one of its parameters. Returns the whole address if the parameter is missing.
std::string keyWithParameter(const std::string& url, const std::string& parameter) {
    const auto pieces = split(url, '?');
    if (pieces.size() < 2 || !contains(url, parameter)) return url;
    return pieces[0] + "?" + firstWith(split(pieces[1], '&'), parameter);
}

std::string percentDecoded(const std::string& url) {
    const auto isHex = [&](std::size_t at) {
        return at < url.size() && std::isxdigit(static_cast<unsigned char>(url[at]));
    };
    std::string bytes;
    for (std::size_t i = 0; i < url.size(); ++i) {
        if (url[i] == '%' && isHex(i + 1) && isHex(i + 2)) {
            bytes += static_cast<char>(std::stoi(url.substr(i + 1, 2), nullptr, 16));
            i += 2;
        } else {
            bytes += url[i];
        }
    }
    return bytes;
}

std::string usableInFileName(const std::string& suffix) {
    constexpr std::size_t longest = 200;  // leaves room for the digest in the file's name
    static const std::string refused = "/\\:*?\"<>|\x7F";
    const bool isUsable = suffix.size() <= longest && std::none_of(suffix.begin(), suffix.end(), [](unsigned char c) {
                              return c < 0x20 || refused.find(static_cast<char>(c)) != std::string::npos;
                          });
    return isUsable ? suffix : std::string();
}

// Returns the text after the last separator, or the whole parameter if it has none. Empty if file names can't contain
// it.
std::string behindLast(char separator, const std::string& parameter) {
    return usableInFileName(parameter.substr(parameter.rfind(separator) + 1));
}

// Returns a parameter of the decoded address as "name=value". Only looks between the first "?" and the second one.
std::string decodedParameter(const std::string& url, const std::string& name) {
    const auto pieces = split(percentDecoded(url), '?');
    return pieces.size() < 2 ? std::string() : firstWith(split(pieces[1], '&'), name);
}

// Reads the parameters of a query. A value ends at the next "=". If a name occurs several times, the last value counts.
std::map<std::string, std::string> parseQueryToMap(const std::string& query) {
    std::map<std::string, std::string> values;
    for (const std::string& piece : split(query, '&')) {
        const auto fields = split(piece, '=');
        if (fields.size() > 1) values[fields[0]] = fields[1];
    }
    return values;
}
}  // namespace

DynamicCacheUrl* DynamicCacheUrl::create(int type) {
    switch (type) {
        case Zuzedi: return new ZuzediDynamicCacheUrl;
        case Ali: return new AliDynamicCacheUrl;
        case Main: return new MainDynamicCacheUrl;
        case Dsp: return new DspDynamicCacheUrl;
        default: return nullptr;
    }
}

std::string AliDynamicCacheUrl::getCacheUrl(const std::string& url) const { return keyWithParameter(url, aliProcess); }

std::string AliDynamicCacheUrl::getSuffix(const std::string& url) const {
    const std::string decoded = percentDecoded(url);
    if (!contains(decoded, "?")) return {};
    const std::string process = firstWith(split(decoded, '&'), aliProcess);
    if (contains(process, "video")) return "jpg";  // the thumbnail of a video is a JPEG picture
    return behindLast(',', process);
}

std::string DspDynamicCacheUrl::getCacheUrl(const std::string& url) const { return keyWithParameter(url, dspProcess); }

std::string DspDynamicCacheUrl::getSuffix(const std::string& url) const {
    return behindLast(',', decodedParameter(url, dspProcess));
}

std::string ZuzediDynamicCacheUrl::getCacheUrl(const std::string& url) const {
    return keyWithParameter(url, zuzediDisposition);
}

std::string ZuzediDynamicCacheUrl::getSuffix(const std::string& url) const {
    return behindLast('.', decodedParameter(url, zuzediDisposition));
}

std::string MainDynamicCacheUrl::getCacheUrl(const std::string& url) const {
    const auto query = url.find('?');
    if (query == std::string::npos || !contains(url, "fileid") || !contains(url, "type")) return url;
    const auto values = parseQueryToMap(url.substr(query + 1));
    std::string key = url.substr(0, query + 1);
    for (const std::string name : {"fileid", "type", "ts", "sizeType"}) {
        const auto found = values.find(name);
        if (found == values.end() || found->second.empty()) continue;
        key += (name == "fileid" ? "" : "&") + name + "=" + found->second;
    }
    return key;
}

std::string MainDynamicCacheUrl::getSuffix(const std::string& url) const {
    return behindLast('.', decodedParameter(url, "fileid"));
}
