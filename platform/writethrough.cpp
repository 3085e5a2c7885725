#include "platform/writethrough.h"

#include <linux/aio_abi.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>

#include "platform/filetruth.h"

namespace {

constexpr int MostAtOnce = 128;

// The system's own threads wait for the disk. Its end takes the system a while, so that each thread keeps its own.
class Requests {
public:
    Requests() { ::syscall(SYS_io_setup, MostAtOnce, &context); }
    ~Requests() { end(); }
    Q_DISABLE_COPY(Requests)

    // How many it has taken, from the first on; older systems take none.
    int submit(QVector<iocb>& all) {
        QVector<iocb*> each;
        for (iocb& one : all) each.append(&one);
        int taken = 0;
        while (context != 0 && taken < each.size()) {
            const long more = ::syscall(SYS_io_submit, context, long(each.size() - taken), each.data() + taken);
            if (more <= 0) break;
            taken += int(more);
        }
        return taken;
    }
    // All that were taken, unless the system takes back that it can.
    QVector<io_event> await(int taken) {
        QVector<io_event> ended(taken);
        int count = 0;
        while (count < taken) {
            const long missing = taken - count;
            const long more = ::syscall(SYS_io_getevents, context, missing, missing, ended.data() + count, nullptr);
            if (more < 0 && errno != EINTR) {
                end();
                break;
            }
            count += int(qMax(more, 0L));
        }
        ended.resize(count);
        return ended;
    }

private:
    void end() {
        if (context != 0) ::syscall(SYS_io_destroy, context);
        context = 0;
    }

    aio_context_t context = 0;
};

}  // namespace

QVector<bool> writeThrough(const QVector<int>& files) {
    thread_local Requests requests;
    QVector<iocb> all;
    for (const int file : files) {
        iocb one{};
        one.aio_lio_opcode = IOCB_CMD_FDSYNC;
        one.aio_fildes = quint32(file);
        one.aio_data = quint64(all.size());
        all.append(one);
    }
    const int taken = requests.submit(all);
    for (int i = taken; i < files.size(); i++) beginWriteThrough(files[i]);
    QVector<bool> areThere(files.size(), false);
    for (int i = taken; i < files.size(); i++) areThere[i] = writeThrough(files[i]);
    for (const io_event& event : requests.await(taken)) areThere[int(event.data)] = event.res == 0;
    return areThere;
}
