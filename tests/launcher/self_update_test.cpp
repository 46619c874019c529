// The launcher's own update, from a found release to the restart.
#include "updates/self_update.h"

#include <gtest/gtest.h>

using namespace cvf;

// Drives PollSelfUpdate with actions that only count installs and restarts. The install runs as a
// job of state.task, so Poll waits until nothing is running before it lets PollSelfUpdate act. One
// poll therefore starts an install and a later one takes its result and may restart. The state
// stands for one run of the launcher while settings outlive it, so a test begins the next run by
// clearing state.tried.
struct SelfUpdate : testing::Test {
    UpdatesState state;
    MemorySettings settings;
    int installs = 0, restarts = 0;
    std::string failure;
    bool can_restart = true;
    const UpdateActions actions = {[this](Task&, const Release& release, InstallResult* result) {
                                       // The message is filled in on failure too, and
                                       // needs_newer_system is set only if failure is exactly the
                                       // text NewerSystemText gives for this release.
                                       installs++;
                                       *result = {.ok = failure.empty(),
                                                  .message = "Version " + release.version + " is installed.",
                                                  .needs_newer_system =
                                                      failure == NewerSystemText(release.version)};
                                       return failure;
                                   },
                                   [this] { return restarts++, can_restart; }};

    void Find(const char* version) {
        state.check.release.emplace();
        state.check.release->version = version;
    }
    bool Poll(bool busy) {
        while (state.task.state == Running) std::this_thread::yield();
        return PollSelfUpdate(state, actions, settings, busy);
    }
};

TEST_F(SelfUpdate, RestartsOnceNothingWouldBeCutOff) {
    EXPECT_FALSE(Poll(false));
    Find("1.1.0");
    EXPECT_FALSE(Poll(true)); // downloads while a game is played
    // The poll before has started the install and this one takes its result, but busy still holds
    // back the restart.
    EXPECT_FALSE(Poll(true));
    EXPECT_EQ(state.status, "Version 1.1.0 is installed.");
    EXPECT_EQ(restarts, 0);
    EXPECT_TRUE(Poll(false));
    EXPECT_EQ(installs, 1);

    // Should it start as the old version again, nothing more happens by itself.
    state.installed = state.tried = false;
    Find("1.1.0");
    // The settings remember that 1.1.0 was installed, and arriving as 1.0.0 doesn't clear that.
    // Without this memory each start of the old version would install and restart again.
    NoteArrival(settings, "1.0.0");
    EXPECT_FALSE(Poll(false));
    EXPECT_FALSE(Poll(false));
    EXPECT_EQ(installs, 1);

    // The new version has started since; now it is the turn of another copy of the old one.
    NoteArrival(settings, "1.1.0");
    EXPECT_FALSE(Poll(false));
    EXPECT_TRUE(Poll(false));
    EXPECT_EQ(installs, 2);
}

TEST_F(SelfUpdate, TriesOnceARun) {
    failure = "The download did not pass its check, so nothing was changed. Try again later.";
    Find("1.1.0");
    for (int i = 0; i < 5; i++) EXPECT_FALSE(Poll(false));
    EXPECT_EQ(installs, 1);
    EXPECT_EQ(state.status, failure);
    failure = "";
    state.tried = false; // the next start
    Poll(false);
    // The install has been started, but the restart is only asked for by a later poll, so this
    // still comes in time.
    can_restart = false;
    for (int i = 0; i < 5; i++) EXPECT_FALSE(Poll(false));
    EXPECT_EQ(installs, 2);
    EXPECT_EQ(restarts, 1);
    EXPECT_EQ(state.status, "Could not restart by itself. Close the launcher and start it again.");
}

TEST_F(SelfUpdate, DownloadsWhatThisSystemIsTooOldForOnlyOnce) {
    for (const char* version : {"1.1.0", "1.1.0", "1.2.0", "1.2.0"}) {
        failure = NewerSystemText(version);
        state.tried = false; // the next start
        state.status.clear();
        Find(version);
        for (int i = 0; i < 3; i++) EXPECT_FALSE(Poll(false));
        EXPECT_EQ(state.status, failure);
    }
    EXPECT_EQ(installs, 2);

    failure = "";
    // The remembered text names a system besides the release, so one about another system doesn't
    // hold back 1.2.0.
    settings.Set("needs_newer_system", "1.2.0 on 2.1"); // from before the system was updated
    state.tried = false;
    Poll(false);
    EXPECT_TRUE(Poll(false));
}

TEST_F(SelfUpdate, LeavesTheChoiceToThePlayer) {
    settings.SetBool("update_check", false);
    state.checking = true;
    state.check.message = "Version 1.1.0 is out.";
    // A finished check hands its message to the status, even though the release it found is left
    // alone.
    state.task.Start("", [](Task&) { return ""; });
    Find("1.1.0");
    for (int i = 0; i < 3; i++) EXPECT_FALSE(Poll(false));
    EXPECT_EQ(state.status, "Version 1.1.0 is out.");
    EXPECT_EQ(installs, 0);
}
