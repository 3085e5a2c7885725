#pragma once
// Returns an error code and writes a log line that says why, in one statement:
//
//     if (!folder) return REFUSED(net::Failed) << " cache not found, id = " << id;
#include <utility>

#include "base/log.h"

template <class Code>
class RefusedWith {
public:
    RefusedWith(Code code, SpdlogStream&& line) : m_code(code), m_line(std::move(line)) {}

    template <class T>
    RefusedWith& operator<<(const T& value) {
        m_line << value;
        return *this;
    }
    template <class Result>
    operator Result() const {
        return static_cast<Result>(m_code);
    }

private:
    const Code m_code;
    SpdlogStream m_line;
};

#define REFUSED(code) RefusedWith(code, CLOUD_LOG_LINE(level::critical).cloud(__PRETTY_FUNCTION__))
