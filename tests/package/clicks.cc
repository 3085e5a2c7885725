// Runs the program of docs/host/window.md and clicks in its window, as a user would.
#define main windowMain
#include "window/main.cc"
#undef main

static void clickOn(const QTableView& view, const QModelIndex& cell) {
    const QPointF point = view.visualRect(cell).center();
    for (const QEvent::Type type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease}) {
        QMouseEvent event(type, point, Qt::LeftButton, Qt::LeftButton, {});
        QApplication::sendEvent(view.viewport(), &event);
    }
}

// When the first transfer's state ends with the first text, clicks on this transfer, then on the button.
struct Click {
    QString state, button;
};
static QList<Click> clicks{{"%", "Pause"}, {"paused", "Start"}, {"uploaded", "Stop"}};

// Closes the window after all clicks, when the table is empty.
static void look() {
    QWidget& window = *QApplication::topLevelWidgets().first();
    const QTableView& view = *window.findChild<QTableView*>();
    const QModelIndex name = view.model()->index(0, 0), state = view.model()->index(0, 1);
    if (clicks.isEmpty() && !name.isValid()) window.close();
    if (clicks.isEmpty() || !state.data().toString().endsWith(clicks[0].state)) return;
    std::printf("%s: %s\n", qPrintable(name.data().toString()), qPrintable(state.data().toString()));
    const Click click = clicks.takeFirst();
    clickOn(view, name);
    for (QPushButton* button : window.findChildren<QPushButton*>())
        if (button->text() == click.button) button->click();
}

static void begin() {
    auto* const timer = new QTimer(qApp);
    QObject::connect(timer, &QTimer::timeout, look);
    timer->start(20);
}
Q_COREAPP_STARTUP_FUNCTION(begin)

// Qt never deletes its offscreen screen, so the leak sanitizer would always find something.
extern "C" __attribute__((visibility("default"))) int __lsan_is_turned_off() { return 1; }

int main(int argc, char** argv) { return windowMain(argc, argv); }
