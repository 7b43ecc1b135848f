/*
 * Checks what the application takes from and leaves on the system: search paths, the environment
 * of children, login entries and settings. The system's name is passed in, so rules for Windows
 * and macOS are checked on any machine.
 */
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { loadSettings, setLoginFile } from "@gavrovesk/desktop/background";
import { childEnv, knownFolders, userPath } from "@gavrovesk/desktop/platform";
import { expect, test } from "vitest";
import { scratch } from "../../../testing/kicad.js";

test("the search path is the login shell's, then the present one, then the agents' folders", async () => {
  const folder = scratch("shell");
  const SHELL = join(folder, "shell");
  // This shell greets first and runs its second argument as the command. The greeting must not end
  // up in the path.
  writeFileSync(SHELL, '#!/bin/sh\necho Welcome\nPATH=/of/shell:/bin\neval "$2"\n', { mode: 0o755 });
  writeFileSync(join(folder, "agents.json"), '{"agents": [{"paths": [".agent/bin", "../outside", 7]}]}');
  const path = await userPath({ SHELL, PATH: "/bin::/present", GAVROVESK_DEFAULTS: folder });
  // The second /bin and the empty entry are gone, and of the agents' paths only the one inside the
  // home is left.
  expect(path).toMatch(/^\/of\/shell:\/bin:\/present:[^:]+\/\.local\/bin:[^:]+\/\.agent\/bin:[^:]+\/\.bun\/bin:/);
  expect(await userPath({ SHELL: "/bin/false", PATH: "/present" })).toMatch(/^\/present:/);
  expect(knownFolders("win32", {}, "C:\\Users\\P", [".a/b"])).toContain("C:\\Users\\P\\.a\\b");
});

test("children get one PATH, nothing of KiCad's editor and nothing of an AppImage", () => {
  expect(childEnv({ Path: "a", PATH: "b", Kicad_Api_Socket: "s" }, "c", "win32")).toEqual({ PATH: "c" });
  const mounted = { APPDIR: "/tmp/.mount_x", APPIMAGE: "/a", LD_LIBRARY_PATH: "/tmp/.mount_x/usr/lib:", HOME: "/h" };
  // Only the mounted folder itself is dropped; .mount_xy merely begins with the same letters.
  expect(childEnv(mounted, "/tmp/.mount_x:/tmp/.mount_xy:/usr/bin", "linux")).toEqual({
    HOME: "/h",
    PATH: "/tmp/.mount_xy:/usr/bin",
  });
});

test.each([
  ["linux", ".config/autostart/gavro-vesk.desktop", '\nExec="/R&D/\\\\$a\\\\"b" --background\n'],
  [
    "darwin",
    "Library/LaunchAgents/com.gavrovesk.vesk.login.plist",
    '<string>/R&amp;D/$a"b</string><string>--background',
  ],
] as const)("starts at login on %s", (system, file, text) => {
  const home = scratch("login");
  setLoginFile(true, ['/R&D/$a"b'], system, {}, home);
  expect(readFileSync(join(home, file), "utf8")).toContain(text);
  setLoginFile(false, [], system, {}, home);
  expect(existsSync(join(home, file))).toBe(false);
});

test("settings of the wrong kind are the defaults", () => {
  const file = join(scratch("settings"), "desktop.json");
  writeFileSync(file, '{"keepRunning": "no", "openAtLogin": true}');
  // Each setting is judged alone: "no" is not a boolean and gives way to true, while the valid one
  // beside it stays.
  expect(loadSettings(file)).toEqual({ keepRunning: true, openAtLogin: true, toldBackground: false });
});
