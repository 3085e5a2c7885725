// The spaces that an account shares, through the program.
#include "hosttest.h"

struct HostSpaces : HostTest {
    ~HostSpaces() override { expectNoSecretsLeft(service); }

    void inFamily(const QStringList& arguments, int code = 0, const QString& said = {}) {
        const Outcome outcome = run(QStringList{"--space", "family:Miller"} + arguments, config);
        EXPECT_EQ(outcome.code, code) << arguments.join(' ').toStdString() << '\n'
                                      << outcome.problems.toStdString();
        EXPECT_TRUE((outcome.output + outcome.problems).contains(said)) << outcome.output.toStdString();
    }

    Cloud service;
    Drive family = service.family("Miller");
    const QString config = write("service.json", QJsonDocument(service.clientSettings()).toJson());
};

TEST_F(HostSpaces, AFamilysFilesComeAndGo) {
    write("tree/a.txt", "first");
    write("tree/below/b.bin", noise(3 << 20, 1));
    write("tree/empty", "");
    inFamily({"put", "tree"});
    EXPECT_EQ(family.tree(), Tree([&] {
                  Tree whole;
                  whole["tree/"];
                  for (const auto& [name, what] : localTree(path("tree"))) whole["tree/" + name] = what;
                  return whole;
              }()));
    inFamily({"put", "tree/a.txt", "tree"}, 0, "unchanged");
    write("tree/a.txt", "second");
    inFamily({"put", "tree/a.txt", "tree"}, 0, "uploaded");
    EXPECT_EQ(family.read("tree/a.txt"), "second");

    inFamily({"mkdir", "new/deep"});
    inFamily({"mv", "tree/below", "new/deep/moved"});
    inFamily({"rm", "tree/empty"});
    inFamily({"ls", "tree"}, 0, "a.txt");
    QDir(home.path()).mkdir("back");
    inFamily({"get", "/", "back"});
    EXPECT_EQ(localTree(path("back")), family.tree());
    EXPECT_EQ(family.read("new/deep/moved/b.bin"), noise(3 << 20, 1));

    service.put("own/c.txt", "own");
    EXPECT_EQ(run({"cp", "own", "family:Miller:/new"}, config).code, 0);
    EXPECT_EQ(family.read("new/own/c.txt"), "own");
    inFamily({"cp", "tree/a.txt", "personal:/own"});
    EXPECT_EQ(service.read("own/a.txt"), "second");

    service.family("Miller", {{Cloud::Account, Member::Reader}});
    inFamily({"rm", "tree/a.txt"}, Failure::General);
    EXPECT_TRUE(family.has("tree/a.txt"));
    EXPECT_EQ(run({"--space", "family:Smith", "ls"}, config).code, Failure::General);
    EXPECT_EQ(run({"--space", "family", "ls"}, config).code, Failure::BadUsage);
}
