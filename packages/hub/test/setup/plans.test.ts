/*
 * Checks how setup decides what to install and what it shows, without running a step of a plan.
 * The plan functions are called directly with a platform, the tools present and the text of an
 * os-release file, and `told` flattens each plan into one line. The rows come from a fresh
 * `machine` per case, whose `status()` turns the probes' answers into rows that `shown` flattens
 * likewise. Both tables compare such lines, so a change to either helper's separators or order
 * touches every expectation.
 */
import { homedir } from "node:os";
import { templateById } from "@gavrovesk/hub/agents/templates";
import { agentPlan, emLibsPlan, gitPlan, type InstallPlan, kicadPlan, ngspicePlan } from "@gavrovesk/hub/setup/plans";
import { sizeText, tilde } from "@gavrovesk/hub/setup/rows";
import type { SetupRow } from "@gavrovesk/protocol/wire/system";
import { expect, it } from "vitest";
import { kicadAt, registerOf } from "../../../../testing/kicads.js";
import { agent, DEBIAN, kikit, machine, rowIn, solver } from "./machine.js";

/**
 * Awkward on purpose in form: `ID_LIKE` stands before `ID`, the name is quoted and capitalized,
 * and the home page is no URL. Git's plan then names git-scm.com as its origin, where Debian's
 * names debian.org.
 */
const UBUNTU = 'ID_LIKE=debian\nID="Ubuntu"\nHOME_URL=nowhere';
/**
 * Its own name is not enough for KiCad's plan to suggest dnf; the list in `ID_LIKE` leads there.
 * For ngspice even that gives no command, although Fedora itself gets one.
 */
const ROCKY = 'ID="rocky"\nID_LIKE="rhel centos fedora"';
/**
 * Single quotes must be stripped as double ones are, and the family is known from `ID_LIKE`.
 */
const SUSE = "ID=opensuse-tumbleweed\nID_LIKE='opensuse suse'";
const opencode = templateById("opencode")!;
/**
 * Tools of all platforms at once, so a plan has to pick by platform and not merely by what is
 * present.
 */
const ALL = { brew: true, winget: true, flatpak: true, pkcon: true, pkgcli: true, npm: true, scoop: true };

/** Its kind, what it runs or opens, the command to copy, and where it comes from. */
function told(plan: InstallPlan): string {
  // A plan carries several steps, a single one or none, depending on its kind. One with neither
  // steps nor a URL, such as the disk image, leaves its second place empty.
  const steps = "steps" in plan ? plan.steps : "step" in plan ? [plan.step] : [];
  // A URL goes before steps. A null command becomes an empty string in the `join` below, which is
  // why some expectations have two spaces between bars.
  const does = "url" in plan ? plan.url : steps.map(({ file, args }) => [file, ...args].join(" ")).join("; ");
  return [plan.kind, does, plan.command, plan.origin.host].join(" | ");
}

// `toMatch` accepts a string that merely occurs in the line, so the plain strings are not tested
// for equality; the patterns fix a start or an end only where they have `^` or `$`. The order of
// preference shows in neighboring rows: with every tool, opencode on Windows comes from npm, with
// Scoop alone from Scoop, and with neither from its download page. Debian 12 is led to Flatpak,
// Debian 13 to its own package.
it.each<[InstallPlan, string | RegExp]>([
  [kicadPlan("darwin", ALL), "terminal | brew install --cask kicad | brew install --cask kicad | kicad.org"],
  [kicadPlan("darwin", {}), "dmg |  |  | kicad.org"],
  [kicadPlan("win32", ALL), /^run \| winget install --id KiCad.KiCad --exact .*--disable-interactivity \| winget/],
  [kicadPlan("win32", {}), "download | https://kicad.org/download/windows/ |  | kicad.org"],
  [kicadPlan("linux", ALL), /^run \| flatpak remote-add --user .*; flatpak install --user -y .* \| flathub.org$/],
  [kicadPlan("linux", { pkcon: true }, UBUNTU), /^download \| .*linux\/ \| sudo add-apt-repository ppa:kicad/],
  [kicadPlan("linux", {}, ROCKY), /\| sudo dnf install flatpak && flatpak remote-add/],
  [kicadPlan("linux", {}, `${DEBIAN}VERSION_ID="12"`), /\| sudo apt install flatpak && flatpak remote-add/],
  [kicadPlan("linux", {}, `${DEBIAN}VERSION_ID="13"`), /\| sudo apt install kicad \|/],
  [kicadPlan("linux", {}), "download | https://kicad.org/download/linux/ |  | kicad.org"],
  [gitPlan("darwin", ALL), "dialog | /usr/bin/xcode-select --install | xcode-select --install | apple.com"],
  [gitPlan("win32", ALL), /^run \| winget install --id Git.Git /],
  [gitPlan("win32", {}), "download | https://git-scm.com/install/windows |  | git-scm.com"],
  [gitPlan("linux", ALL, DEBIAN), "run | pkcon install -y -p git | sudo apt install git | debian.org"],
  [gitPlan("linux", { pkgcli: true }, UBUNTU), "run | pkgcli -y install git | sudo apt install git | git-scm.com"],
  [gitPlan("linux", {}, SUSE), "download | https://git-scm.com/install/linux | sudo zypper install git | git-scm.com"],
  [gitPlan("linux", ALL), "download | https://git-scm.com/install/linux |  | git-scm.com"],
  [ngspicePlan(ALL, "ID=fedora"), /^run \| pkcon install -y -p libngspice ngspice-codemodel \| sudo dnf/],
  [ngspicePlan({}, "ID=arch"), /^download \| .*download.html \| sudo pacman -S ngspice/],
  [ngspicePlan(ALL, ROCKY), /^download \| .* \| {2}\| ngspice/],
  [agentPlan(opencode, "darwin", ALL), /^script \| https:\/\/opencode.ai\/install \| curl .* \| opencode.ai$/],
  [agentPlan(opencode, "win32", ALL), "run | npm install -g opencode-ai | npm install -g opencode-ai | npmjs.com"],
  [agentPlan(opencode, "win32", { scoop: true }), "run | scoop install opencode | scoop install opencode | scoop.sh"],
  [agentPlan(opencode, "win32", {}), /^download \| https:\/\/opencode.ai\/docs\/ \| npm install/],
  [agentPlan(templateById("claude")!, "win32", ALL), /^script \| .*install.ps1 \| irm /],
])("plans install %#", (plan, expected) => expect(told(plan)).toMatch(expected));

// libGL is listed twice and libother belongs to no known package, so four names come down to two
// packages.
it("names each package of the solver's missing libraries once", () => {
  const missing = ["libGL.so.1", "libGLU.so.1", "libGL.so.1", "libother.so"];
  expect(emLibsPlan({}, DEBIAN, missing)).toEqual({ step: null, command: "sudo apt install libgl1 libglu1-mesa" });
  // The first three arguments are the installer's own words, as in `pkcon install -y -p`; the
  // package names follow.
  expect(emLibsPlan(ALL, ROCKY, missing).step?.args.slice(3)).toEqual(["libglvnd-glx", "mesa-libGLU"]);
  // No package names are known for this system, so there is neither a step nor a command, even
  // with every tool present.
  expect(emLibsPlan(ALL, SUSE, missing)).toEqual({ step: null, command: null });
});

/**
 * Empty parts are dropped, so a row without a button or detail has no gap. Brackets set the button
 * apart from the menu: "[Sign in] · Copy command" is one button and one menu entry.
 */
const shown = ({ dot, detail, state, button, menu }: SetupRow) =>
  [dot, detail, state, button && `[${button.label}]`, ...menu.map(({ label }) => label)].filter(Boolean).join(" · ");

/**
 * Only the size reaches the rows: 1.4e9 is shown as 1.4 GB, 900e6 as 900 MB.
 */
const asset = (size: number) => ({ name: "", url: "", size, sha256: null });
const kicadRelease = async () => ({
  version: "10.0.2",
  dmg: asset(1.4e9),
  exe: { x64: asset(969e6), arm64: asset(900e6) },
});
/**
 * The version in such a path is the one the rows show, here 9.0.2; `/none` stands for a KiCad that
 * does not answer.
 */
const kicad = "/kicad/9.0.2";
/**
 * It has no Python of its own to offer, which makes the kikit row unavailable and gives the kicad
 * row a title about pcbnew.
 */
const flatpak = registerOf([{ ...kicadAt("/kicad/10.0.3"), id: "flatpak:user", python: null }]);
/**
 * `terminal` decides the button: a signed-out opencode offers Sign in only where a terminal can be
 * opened, and otherwise the command to copy.
 */
const withAgent = (id: string, signedIn: boolean | null, terminal = false) => ({
  probes: { agents: async () => [agent(id, signedIn)], terminal: () => terminal },
});
/**
 * npm is among the tools, so the version alone decides: 24.1.0 meets the 22.15 that codex needs
 * and gets Install, 20.20.2 does not and gets no button.
 */
const withNode = (version: string) => ({ probes: { nodeVersion: async () => version, tools: () => ALL } });
/**
 * One model in the list gives "1 code model" in the row's title.
 */
const ngspice = () => ({ lib: "/l.so", codemodels: ["a.cm"] });
const lacking = async () => ["libGLU.so.1"];

// Each case has the row's id, what the machine is like, the line shown and, if needed, further
// fields. A KiCad set by the environment goes before a newer one that was found, and when too old
// it offers no download. A probe that rejects spoils only its own row. Missing libraries hold the
// solver back only where no tool can install them, and not on a Mac; an unsupported solver stays
// unavailable whatever else is missing.
it.each<[string, Parameters<typeof machine>[0], string, Partial<SetupRow>?]>([
  ["kicad", {}, "missing · Missing · [Download] · Other kicad-cli… · Copy command", { choose: undefined }],
  [
    "kicad",
    { platform: "darwin", probes: { kicadRelease } },
    "missing · 1.4 GB · Missing · [Install] · Other kicad-cli…",
  ],
  ["kicad", { platform: "win32", probes: { kicadRelease } }, "missing · Missing · [Download] · Other kicad-cli…"],
  [
    "kicad",
    { platform: "win32", arch: "arm64", probes: { kicadRelease, tools: () => ALL } },
    "missing · 900 MB · Missing · [Install] · Other kicad-cli… · Copy command",
    { button: { label: "Install", act: "install", title: "GPL-3.0\nkicad.org", primary: true } },
  ],
  ["kicad", { kicad: "/none" }, "missing · Not working · Other kicad-cli…", { title: "/none does not answer" }],
  ["kicad", { kicad: "/kicad/7.0.11" }, "missing · 7.0.11 · Too old · [Download] · Other kicad-cli… · Copy command"],
  ["kicad", { kicad, env: { GAVROVESK_KICAD_CLI: "/kicad/8.0.9" } }, "missing · 8.0.9 · Too old · Other kicad-cli…"],
  [
    "kicad",
    { kicad: "/kicad/10.0.7", env: { GAVROVESK_KICAD_CLI: kicad } },
    "ready · 9.0.2 · Other kicad-cli…",
    {
      title: `${kicad}\nSet by GAVROVESK_KICAD_CLI`,
      choose: {
        label: "Choose KiCad",
        value: kicad,
        options: [
          { value: "", label: "Automatic (newest)" },
          { value: "/kicad/10.0.7", label: "KiCad 10.0.7  /kicad/10.0.7" },
          { value: kicad, label: kicad },
        ],
      },
    },
  ],
  [
    "kicad",
    { kicads: flatpak },
    "ready · 10.0.3 · Other kicad-cli…",
    { title: expect.stringMatching("pcbnew: the zones") },
  ],
  ["git", { platform: "darwin" }, "missing · Missing · [Install] · Copy command"],
  ["git", { platform: "win32" }, "missing · Missing · [Download]"],
  ["agent:claude", { probes: { agents: () => Promise.reject() } }, "absent · Not installed · [Install] · Copy command"],
  ["agent:codex", {}, "absent · Not installed · needs Node.js 22.15 · [Download] · Copy command"],
  ["agent:codex", withNode("24.1.0"), "absent · Not installed · needs Node.js 22.15 · [Install] · Copy command"],
  [
    "agent:codex",
    withNode("20.20.2"),
    "absent · Not installed · needs Node.js 22.15 · Copy command",
    { title: "This computer has Node.js 20.20.2" },
  ],
  ["agent:claude", withAgent("claude", true), "ready · 1.2 · Signed in"],
  ["agent:claude", withAgent("claude", false), "missing · 1.2 · Signed out · [Sign in] · Copy command"],
  ["agent:opencode", withAgent("opencode", false), "missing · 1.2 · Signed out · [Copy command]"],
  ["agent:opencode", withAgent("opencode", false, true), "missing · 1.2 · Signed out · [Sign in] · Copy command"],
  ["agent:gemini", withAgent("gemini", null), "ready · 1.2 · Copy command"],
  ["agent:gemini", withAgent("gemini", null, true), "ready · 1.2 · Sign in · Copy command"],
  [
    "agent:codex",
    { probes: { agents: async () => [{ ...agent("codex", null), broken: "It needs a newer Node.js." }] } },
    "missing · Not working",
    { title: "It needs a newer Node.js.", failed: true },
  ],
  ["kikit", {}, "absent · Needs KiCad"],
  [
    "kikit",
    { kicad: "/kicad/7.0.11", probes: { kikits: async () => [kikit("7.0.11")] } },
    "absent · Needs KiCad",
    { title: "KiCad 9 or later" },
  ],
  ["kikit", { kicad }, "absent · Unavailable"],
  ["kikit", { kicads: flatpak }, "absent · Unavailable", { title: expect.stringMatching("KiCad’s Flatpak") }],
  ["kikit:9", { probes: { kikits: async () => [kikit("9.0.2")] } }, "absent · KiCad 9 · 60 MB · [Install]"],
  ["kikit:9", { probes: { kikits: async () => [kikit("9.0.2", null, "Old")] } }, "missing · KiCad 9 · [Install]"],
  [
    "kikit:9",
    { probes: { kikits: async () => [kikit("9.0.7", "1.8.0"), kikit("9.0.2")] } },
    "ready · KiCad 9 · 1.8.0",
    { title: "In Vesk’s folder\nPython 3.11.2\n/bin/python3" },
  ],
  ["em", {}, "absent · Not installed · 1 GB · [Install]"],
  ["em", { probes: { emStatus: async () => solver("ready") } }, "ready · EMerge 2.1 · Remove"],
  ["em", { probes: { emStatus: async () => solver("ready", { source: "env" }) } }, "ready · EMerge 2.1"],
  ["em", { probes: { emStatus: async () => solver("unsupported"), missingLibs: lacking } }, "absent · Unavailable"],
  ["em", { probes: { emStatus: () => Promise.reject() } }, "absent · Install failed · [Install]"],
  ["em", { probes: { missingLibs: lacking } }, "absent · Needs libraries · Copy command", { title: "libGLU.so.1" }],
  ["em", { probes: { missingLibs: lacking, tools: () => ALL } }, "absent · Not installed · 1 GB · [Install]"],
  ["em", { platform: "darwin", probes: { missingLibs: lacking } }, "absent · Not installed · 1 GB · [Install]"],
  ["spice", {}, "absent · Missing · [Download] · Other ngspice… · Copy command"],
  ["spice", { platform: "win32" }, "absent · Needs KiCad · Other ngspice…"],
  [
    "spice",
    { probes: { ngspice, simulator: async () => ({ version: "ngspice-44" }) } },
    "ready · ngspice 44 · Other ngspice…",
    { title: "/l.so\n1 code model" },
  ],
  [
    "spice",
    { probes: { ngspice, simulator: async () => ({ version: null, why: "It crashed" }) } },
    "missing · Not working · Other ngspice…",
    { title: "It crashed\n/l.so" },
  ],
  ["link", {}, "absent · Needs KiCad"],
  ["link", { kicad: "/kicad/8.0.9" }, "absent · Unavailable", { title: "KiCad 9 or later" }],
  [
    "link",
    { kicad },
    "absent · Off · [Turn on]",
    { title: expect.stringMatching(/^\/settings\/9.0\/kicad_common.json\n.*copy/) },
  ],
  ["link", { kicad, probes: { kicadApi: async () => true } }, "ready · On · Turn off"],
  ["plugin", { kicad: "/kicad/7.0.11" }, "absent · Needs KiCad", { title: "KiCad 9 or later" }],
  ["plugin", { kicad }, "absent · Opens the desktop application · [Add to KiCad]"],
  [
    "plugin",
    { kicad, probes: { plugin: async () => true } },
    "ready · Needs the live link · Added · Remove from KiCad",
  ],
  [
    "plugin",
    { kicad, probes: { plugin: async () => true, kicadApi: async () => true } },
    "ready · Opens the desktop application · Added · Remove from KiCad",
  ],
])("shows row %#, %s", async (id, options, expected, more = {}) => {
  const state = await machine(options).service.status();
  expect(shown(rowIn(state, id))).toBe(expected);
  // A case without further fields compares with `{}`, which any row satisfies.
  expect(rowIn(state, id)).toMatchObject(more);
  // `rowIn` takes the first match, so a duplicate would go unseen. KiCad 9.0.7 and 9.0.2, for
  // example, must share the one row `kikit:9`.
  expect(state.rows.filter((row) => row.id === id)).toHaveLength(1);
});

it("words sizes and paths", () => {
  // The unit is chosen before rounding, so 999.6 MB becomes "1000 MB" and not "1.0 GB". 1000 bytes
  // are 0.001 MB and still show as 1 MB, never as 0.
  expect([1e9, 999.6e6, 1000].map(sizeText)).toEqual(["1.0 GB", "1000 MB", "1 MB"]);
  const home = homedir();
  // The last path begins with the same letters as the home folder but lies outside it, so it stays
  // as it is.
  expect([home, `${home}/x`, `${home}a/x`].map((path) => tilde(path))).toEqual(["~", "~/x", `${home}a/x`]);
});
