"""Runs the solver's script as a child, passes its event lines on, and kills it with all that it started when they take
more memory than the limit, or when our standard input closes. That is how the hub stops a solve, and what happens by
itself when the hub dies.

    python supervise.py <limit-bytes> <runner.py> [args...]

Exits with 5 over the limit, with 6 when stopped, and else as the runner did.
"""

import ctypes
import json
import os
import signal
import subprocess
import sys
import threading
import time

import psutil

POLL = 0.25
REPORT = 2.0
# A process that the runner left behind may hold its output open for ever.
DRAIN = 5.0
EXIT_CODES = {"memory": 5, "cancelled": 6}

output = threading.Lock()


def main(args):
    if len(args) < 2:
        tell("error", message="usage: supervise.py <limit-bytes> <runner.py> [args...]")
        return 2
    limit = int(args[0])
    runner = Runner(args[1:])
    tell("runner", pid=runner.process.pid)
    relay = threading.Thread(target=runner.relay, daemon=True)
    relay.start()
    threading.Thread(target=runner.stop_when_input_closes, daemon=True).start()

    peak = runner.watch(limit)
    code = runner.process.wait()
    runner.kill_group()
    relay.join(DRAIN)
    tell("exit", code=code, peak=peak, limit=limit, stopped=runner.stopped)
    return EXIT_CODES.get(runner.stopped, code if code >= 0 else 128 - code)


class Runner:
    def __init__(self, args):
        if os.name == "nt":
            apart = {"creationflags": subprocess.CREATE_NEW_PROCESS_GROUP | subprocess.CREATE_NO_WINDOW}
        else:
            apart = {"start_new_session": True}
        command = [sys.executable, "-I", "-X", "utf8", *args]
        self.process = subprocess.Popen(command, stdin=subprocess.DEVNULL, stdout=subprocess.PIPE, **apart)
        self.stopped = None
        self.stopping = threading.Lock()

    def watch(self, limit):
        """Measures until the runner has ended; answers the peak."""
        peak, told = 0, None
        while self.process.poll() is None:
            now = sum(memory_of(pid) for pid in self.tree())
            peak = max(peak, now)
            if now > limit and self.stop("memory"):
                tell("memory", now=now, peak=peak, limit=limit, stopped=True)
                break
            if told is None or time.monotonic() - told >= REPORT:
                tell("memory", now=now, peak=peak, limit=limit)
                told = time.monotonic()
            try:
                self.process.wait(POLL)
            except subprocess.TimeoutExpired:
                pass
        return peak

    def relay(self):
        for line in self.process.stdout:
            write(line.decode("utf-8", "replace").rstrip("\r\n"))

    def stop_when_input_closes(self):
        # Not sys.stdin: Python aborts at its exit while a daemon thread holds that object's lock.
        try:
            while os.read(0, 4096):
                pass
        except OSError:
            pass
        if self.process.poll() is None:
            self.stop("cancelled")

    def stop(self, reason):
        """Only the first reason counts; answers whether this was it."""
        with self.stopping:
            if self.stopped:
                return False
            self.stopped = reason
            pids = self.tree()
            self.kill_group()
            for pid in pids:
                try:
                    psutil.Process(pid).kill()
                except psutil.Error:
                    pass  # gone already
            return True

    def kill_group(self):
        if os.name != "nt":
            try:
                os.killpg(self.process.pid, signal.SIGKILL)
            except OSError:
                pass  # gone already

    def tree(self):
        pid = self.process.pid
        try:
            return [pid, *(child.pid for child in psutil.Process(pid).children(recursive=True))]
        except psutil.Error:
            return [pid]


def memory_of(pid):
    """In bytes, with what is swapped out or compressed: the resident size alone stops growing once the machine is full."""
    if sys.platform.startswith("linux"):
        return linux_memory(pid)
    footprint = mac_footprint(pid) if sys.platform == "darwin" else None
    if footprint is not None:
        return footprint
    try:
        info = psutil.Process(pid).memory_info()
    except psutil.Error:
        return 0
    return getattr(info, "private", info.rss)


def linux_memory(pid):
    try:
        with open(f"/proc/{pid}/status", "rb") as status:
            return sum(int(line.split()[1]) * 1024 for line in status if line.startswith((b"VmRSS:", b"VmSwap:")))
    except OSError:
        return 0


class RusageInfoV2(ctypes.Structure):
    _fields_ = [
        ("ri_uuid", ctypes.c_uint8 * 16),
        ("times_wakeups_and_sizes", ctypes.c_uint64 * 7),
        ("ri_phys_footprint", ctypes.c_uint64),
        ("rest", ctypes.c_uint64 * 10),
    ]


def mac_footprint(pid):
    info = RusageInfoV2()
    try:
        failed = ctypes.CDLL("/usr/lib/libproc.dylib").proc_pid_rusage(pid, 2, ctypes.byref(info))
    except OSError:
        return None
    return None if failed else info.ri_phys_footprint


def tell(event, **members):
    write(json.dumps({"event": event, **members}))


def write(line):
    data = (line + "\n").encode("utf-8")
    with output:
        try:
            while data:
                data = data[os.write(1, data) :]
        except OSError:
            pass  # The hub is gone. We must outlive it, to kill the runner.


if __name__ == "__main__":
    # Without Python's own ending, which would wait for a lock that a daemon thread may hold.
    os._exit(main(sys.argv[1:]))
