// A program run for the length of a test.
#pragma once

#include <fcntl.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <string>
#include <thread>
#include <utility>
#include <vector>

namespace test {

// Starts a program with its output in a file; ends it in the destructor. It also ends when the
// test program is killed.
class ChildProcess {
public:
    ChildProcess() = default;
    ChildProcess(std::vector<std::string> args, const std::string& logFile) {
        std::vector<char*> argv;
        for (auto& a : args) argv.push_back(a.data());
        argv.push_back(nullptr);
        const pid_t parent = getpid();
        m_pid = fork();
        if (m_pid != 0) return;
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        if (getppid() != parent) _exit(126);
        const int in = open("/dev/null", O_RDONLY);
        const int out = open(logFile.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0644);
        dup2(in, 0);
        dup2(out, 1);
        dup2(out, 2);
        close_range(3, ~0U, 0);
        execvp(argv[0], argv.data());
        _exit(127);
    }
    ChildProcess(ChildProcess&& o) noexcept
        : m_pid(std::exchange(o.m_pid, -1)), m_status(o.m_status) {}
    ChildProcess& operator=(ChildProcess&& o) noexcept {
        Stop();
        m_pid = std::exchange(o.m_pid, -1);
        m_status = o.m_status;
        return *this;
    }
    ~ChildProcess() { Stop(); }

    bool Running() {
        if (m_pid > 0 && waitpid(m_pid, &m_status, WNOHANG) == m_pid) m_pid = -1;
        return m_pid > 0;
    }

    // Waits for the program's own end. Its exit code, or -1 after the time or after a signal.
    int Wait(std::chrono::milliseconds timeout = std::chrono::seconds(30)) {
        const auto end = std::chrono::steady_clock::now() + timeout;
        while (Running()) {
            if (std::chrono::steady_clock::now() > end) return -1;
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
        return WIFEXITED(m_status) ? WEXITSTATUS(m_status) : -1;
    }

    // SIGSTOP makes a peer that is there and says nothing; SIGCONT wakes it again.
    void Signal(int signal) {
        if (Running()) kill(m_pid, signal);
    }

    void Stop() {
        if (!Running()) return;
        kill(m_pid, SIGCONT);  // a stopped program can't end
        kill(m_pid, SIGTERM);
        if (Wait(std::chrono::seconds(2)) == -1 && Running()) {
            kill(m_pid, SIGKILL);
            waitpid(m_pid, &m_status, 0);
            m_pid = -1;
        }
    }

private:
    pid_t m_pid = -1;
    int m_status = -1;
};

}  // namespace test
