// How this machine would install each tool, and the command that a person could run instead. Nothing here reads or runs
// anything: the os-release text and the installers that were found are given.

import { filled, recordOf } from "@gavrovesk/protocol/json";
import type { AgentTemplate } from "@gavrovesk/protocol/wire/agents";
import { textValues } from "../agents/templates.js";

export type SetupPlatform = "darwin" | "win32" | "linux";

/**
 * The keys of SetupTools come from this list, and the tools probe looks up each name on PATH, so a
 * name added here is probed without further change.
 */
export const INSTALLER_NAMES = ["brew", "winget", "flatpak", "pkcon", "pkgcli", "npm", "scoop"] as const;

/** Which installers are on PATH. */
export type SetupTools = Partial<Record<(typeof INSTALLER_NAMES)[number], boolean>>;

/** One program to run, never through a shell. */
export interface InstallStep {
  file: string;
  args: string[];
  /** Added to its environment. */
  env?: Record<string, string> | undefined;
}

export interface Origin {
  /** An SPDX expression. */
  licence: string;
  host: string;
}

/**
 * The kind decides which other fields exist, while origin and command are there for every kind. A
 * null command means that there is none to show, as for the disk image.
 */
export type InstallPlan = { origin: Origin; command: string | null } & (
  | {
      kind: "run";
      source: string;
      steps: InstallStep[];
      /** Does the same without what the steps rely on. */
      instead?: string | null;
    }
  | { kind: "script"; source: string; url: string; shell: "bash" | "powershell"; env?: Record<string, string> }
  /** In a Terminal window, where it may ask for the person's password. */
  | { kind: "terminal"; source: string; step: InstallStep }
  /** From the disk image of KiCad's newest release. */
  | { kind: "dmg"; source: string }
  /** The step opens the system's own installer. */
  | { kind: "dialog"; source: string; step: InstallStep }
  /** The person downloads it from a page. */
  | { kind: "download"; url: string }
);

export type ScriptPlan = Extract<InstallPlan, { kind: "script" }>;

export const FLATHUB = "https://dl.flathub.org/repo/flathub.flatpakrepo";
/**
 * The same two steps that kicadPlan runs, but without -y and --noninteractive, since a person can
 * answer. Both halves need --user: the remote has to be known to the same per-user installation
 * that then installs from it.
 */
const FLATPAK_KICAD = `flatpak remote-add --user --if-not-exists flathub ${FLATHUB} && flatpak install --user flathub org.kicad.KiCad`;

const KICAD: Origin = { licence: "GPL-3.0", host: "kicad.org" };
const GIT: Origin = { licence: "GPL-2.0", host: "git-scm.com" };
const NGSPICE: Origin = { licence: "BSD-3-Clause", host: "ngspice.sourceforge.io" };
export const EMERGE: Origin = { licence: "GPL-2.0", host: "pypi.org" };

/**
 * The os-release text counts only on Linux without flatpak; the other cases are settled by the
 * platform and the tools.
 */
export function kicadPlan(platform: SetupPlatform, tools: SetupTools, osRelease = ""): InstallPlan {
  if (platform === "darwin") {
    if (!tools.brew) return { kind: "dmg", command: null, source: `${KICAD.host} DMG`, origin: KICAD };
    const step = { file: "brew", args: ["install", "--cask", "kicad"] };
    return { kind: "terminal", step, command: lineOf(step), source: "Homebrew cask kicad", origin: KICAD };
  }
  if (platform === "win32")
    return tools.winget ? wingetPlan("KiCad.KiCad", KICAD) : pagePlan(KICAD, "/download/windows/", null);
  // The plan is then a page to open, yet it still carries the distribution's command where one is
  // known. An empty os-release gives the family "other", and so a null command.
  if (!tools.flatpak) return pagePlan(KICAD, "/download/linux/", kicadDistroCommand(distroOf(osRelease)));
  return {
    kind: "run",
    steps: [
      { file: "flatpak", args: ["remote-add", "--user", "--if-not-exists", "flathub", FLATHUB] },
      { file: "flatpak", args: ["install", "--user", "-y", "--noninteractive", "flathub", "org.kicad.KiCad"] },
    ],
    command: FLATPAK_KICAD,
    source: "Flathub org.kicad.KiCad",
    origin: { ...KICAD, host: "flathub.org" },
  };
}

export function gitPlan(platform: SetupPlatform, tools: SetupTools, osRelease = ""): InstallPlan {
  if (platform === "darwin")
    return {
      kind: "dialog",
      step: { file: "/usr/bin/xcode-select", args: ["--install"] },
      command: "xcode-select --install",
      source: "Xcode Command Line Tools",
      origin: { ...GIT, host: "apple.com" },
    };
  if (platform === "win32") return tools.winget ? wingetPlan("Git.Git", GIT) : pagePlan(GIT, "/install/windows", null);
  const distro = distroOf(osRelease);
  // No package name is assumed for an unknown family. The empty list makes both the PackageKit
  // step and the command null, so the plan becomes the download page even where pkcon is on PATH.
  return distroPlan(tools, distro, distro.family === "other" ? [] : ["git"], GIT, "/install/linux");
}

/** For Linux: elsewhere ngspice comes with KiCad. */
export function ngspicePlan(tools: SetupTools, osRelease = ""): InstallPlan {
  const distro = distroOf(osRelease);
  // The families rhel and suse have no entry among the ngspice packages, so they get the page with
  // a null command although their install commands are known.
  return distroPlan(tools, distro, ngspicePackages(distro), NGSPICE, "/download.html");
}

/** The maker's own way first. */
export function agentPlan({ install }: AgentTemplate, platform: SetupPlatform, tools: SetupTools): InstallPlan {
  // The order of preference is the template's script for this platform, then npm, then Scoop on
  // Windows, then the download page. A script wins even when npm is on PATH, and npm or Scoop
  // count only when the tool is there too.
  const windows = platform === "win32";
  const licence = filled(install.licence) ?? "";
  // Used by the script and download plans only. The npm and Scoop plans show the line that they
  // run instead.
  const command = filled(windows ? install.windows : install.command) ?? null;
  const script = recordOf(install.script);
  const url = filled(windows ? script.windows : script.posix);
  if (url)
    return {
      kind: "script",
      url,
      shell: windows ? "powershell" : "bash",
      ...(script.env !== undefined && { env: textValues(script.env) }),
      command: command ?? url,
      source: hostOf(url) + (URL.canParse(url) ? new URL(url).pathname : ""),
      origin: { licence, host: filled(install.host) ?? hostOf(url) },
    };
  // The source takes the step's last argument as the package, so the package has to stay last in
  // args: npm install -g foo gives "npm foo".
  const through = (step: InstallStep, name: string, host: string): InstallPlan => ({
    kind: "run",
    steps: [step],
    command: lineOf(step),
    source: `${name} ${step.args.at(-1)}`,
    origin: { licence, host },
  });
  const [npm, scoop] = [filled(install.npm), filled(install.scoop)];
  if (npm && tools.npm) return through({ file: "npm", args: ["install", "-g", npm] }, "npm", "npmjs.com");
  if (windows && scoop && tools.scoop) return through({ file: "scoop", args: ["install", scoop] }, "Scoop", "scoop.sh");
  return { kind: "download", url: install.url, command, origin: { licence, host: hostOf(install.url) } };
}

/**
 * agentPlan sets an empty licence when the template gives none; the filter drops it, so that the
 * title doesn't begin with an empty line.
 */
export const originTitle = ({ licence, host }: Origin): string => [licence, host].filter(Boolean).join("\n");

export const hostOf = (url: string): string => (URL.canParse(url) ? new URL(url).hostname.replace(/^www\./, "") : url);

/**
 * For showing, not for running: the arguments are joined with spaces and get no quotes, so the
 * line equals the step only while no argument needs quoting.
 */
const lineOf = ({ file, args }: InstallStep) => [file, ...args].join(" ");

/**
 * The path goes straight after the host, so it has to begin with a slash.
 */
const pagePlan = (origin: Origin, path: string, command: string | null): InstallPlan => ({
  kind: "download",
  url: `https://${origin.host}${path}`,
  command,
  origin,
});

/**
 * The command to copy leaves out the flags that silence winget and accept agreements, so a person
 * who runs it can still be asked. Its -e is the short form of --exact in the step.
 */
const wingetPlan = (id: string, origin: Origin): InstallPlan => ({
  kind: "run",
  steps: [{ file: "winget", args: wingetArgs(id) }],
  command: `winget install --id ${id} -e --source winget`,
  source: `winget ${id}`,
  origin,
});

/** Neither winget nor the package's installer asks anything. */
export const wingetArgs = (id: string): string[] => [
  ...["install", "--id", id, "--exact", "--source", "winget", "--silent"],
  ...["--accept-package-agreements", "--accept-source-agreements", "--disable-interactivity"],
];

// Linux distributions

export interface DistroInfo {
  family: "rhel" | "fedora" | "debian" | "arch" | "suse" | "other";
  /**
   * Also true for a system that only names ubuntu in ID_LIKE. kicadDistroCommand relies on it to
   * pick the PPA.
   */
  ubuntu: boolean;
  /** Null where the system names none, as Debian's testing does. */
  version: number | null;
  /** Of its home page. */
  host: string | null;
}

/** In the order in which they are tried: CentOS names both rhel and fedora. */
const FAMILIES: [DistroInfo["family"], string[]][] = [
  ["rhel", ["rhel", "centos", "rocky", "almalinux", "ol"]],
  ["fedora", ["fedora"]],
  ["debian", ["debian", "ubuntu"]],
  ["arch", ["arch", "archlinux"]],
  ["suse", ["suse", "opensuse", "sles"]],
];

/**
 * With ID="rocky", ID_LIKE="rhel centos fedora" and VERSION_ID="9.3" this gives the family rhel
 * and version 9.3. Empty text gives "other", false and two nulls, so callers on other systems need
 * no special case.
 */
export function distroOf(osRelease: string): DistroInfo {
  // The m flag ties the name to the start of a line, so that ID doesn't match within VERSION_ID.
  // One quote is taken off each end, and a missing field is an empty string.
  const field = (name: string) =>
    (new RegExp(`^${name}=(.*)`, "m").exec(osRelease)?.[1] ?? "")
      .replace(/^["']|["']$/g, "")
      .trim()
      .toLowerCase();
  // Names are compared as whole words, so opensuse-leap is recognised by the "suse opensuse" of
  // its ID_LIKE and not by its ID. The order of the words doesn't matter, as that of FAMILIES
  // decides.
  const ids = `${field("ID")} ${field("ID_LIKE")}`.split(/\s+/);
  const page = field("HOME_URL");
  return {
    family: FAMILIES.find(([, names]) => names.some((name) => ids.includes(name)))?.[0] ?? "other",
    ubuntu: ids.includes("ubuntu"),
    version: Number.parseFloat(field("VERSION_ID")) || null,
    host: URL.canParse(page) ? hostOf(page) : null,
  };
}

/** The distribution's packages through PackageKit, else the tool's own page. */
function distroPlan(tools: SetupTools, distro: DistroInfo, packages: string[], origin: Origin, page: string) {
  // The step is null without a PackageKit client or without packages. The command needs no client,
  // so the page plan can still offer it; in the run plan it doubles as the way that does without
  // PackageKit.
  const step = packageKitStep(tools, packages);
  const command = packagesCommand(distro, packages);
  if (!step) return pagePlan(origin, page, command);
  return {
    kind: "run",
    steps: [step],
    command,
    instead: command,
    source: `PackageKit ${packages.join(" ")}`,
    origin: { ...origin, host: distro.host ?? origin.host },
  } satisfies InstallPlan;
}

/** pkgcli is the client of PackageKit 1.4. */
export function packageKitStep(tools: SetupTools, packages: readonly string[]): InstallStep | null {
  // Keeps a client from being started with nothing to install; callers pass an empty list for
  // families whose package names aren't known.
  if (packages.length === 0) return null;
  // pkcon wins when both clients are there. Its -p asks for plain output, and progressIn
  // understands PackageKit's "Percentage: 45".
  if (tools.pkcon) return { file: "pkcon", args: ["install", "-y", "-p", ...packages] };
  return tools.pkgcli ? { file: "pkgcli", args: ["-y", "install", ...packages] } : null;
}

/**
 * A family left out means that nothing is known for it, and the lookups turn that into null or an
 * empty list.
 */
type ByFamily<T> = Partial<Record<DistroInfo["family"], T>>;

const INSTALL_COMMANDS: ByFamily<string> = {
  debian: "sudo apt install",
  fedora: "sudo dnf install",
  rhel: "sudo dnf install",
  arch: "sudo pacman -S",
  suse: "sudo zypper install",
};

/** To copy; the hub never runs it. */
export function packagesCommand({ family }: DistroInfo, packages: readonly string[]): string | null {
  // The family fedora with git gives "sudo dnf install git". The result is null for "other", and
  // for an empty list, which would leave a command without a package.
  const install = INSTALL_COMMANDS[family];
  return install && packages.length > 0 ? [install, ...packages].join(" ") : null;
}

const KICAD_COMMANDS: ByFamily<string> = {
  debian: "sudo apt install kicad",
  fedora: "sudo dnf install kicad kicad-packages3d kicad-doc",
  rhel: `sudo dnf install flatpak && ${FLATPAK_KICAD}`,
  arch: "sudo pacman -Syu kicad",
  suse: "sudo zypper install kicad",
};

/**
 * Only the debian family looks at ubuntu and version; the rest take their entry from the table, or
 * null.
 */
export function kicadDistroCommand({ family, ubuntu, version }: DistroInfo): string | null {
  if (family !== "debian") return KICAD_COMMANDS[family] ?? null;
  // Has to come before the version test, which compares with Debian's numbering: a system based on
  // Ubuntu may count its releases in its own way. After it, version 12 gets Flatpak, while 13 and
  // an unnamed version get apt.
  if (ubuntu)
    return "sudo add-apt-repository ppa:kicad/kicad-10.0-releases && sudo apt update && sudo apt install kicad";
  // Debian 12 has KiCad 6
  return version !== null && version < 13 ? `sudo apt install flatpak && ${FLATPAK_KICAD}` : KICAD_COMMANDS.debian!;
}

const NGSPICE_PACKAGES: ByFamily<string[]> = {
  debian: ["libngspice0", "ngspice"],
  fedora: ["libngspice", "ngspice-codemodel"],
  arch: ["ngspice"],
};

export const ngspicePackages = ({ family }: DistroInfo): string[] => NGSPICE_PACKAGES[family] ?? [];

/** The libraries that the RF solver's mesher links on Linux, and the packages that bring them. */
const GMSH_LIBS = new Map<string, [debian: string, rpm: string, arch: string]>([
  ["libGL.so.1", ["libgl1", "libglvnd-glx", "libglvnd"]],
  ["libGLU.so.1", ["libglu1-mesa", "mesa-libGLU", "glu"]],
  ["libX11.so.6", ["libx11-6", "libX11", "libx11"]],
  ["libXext.so.6", ["libxext6", "libXext", "libxext"]],
  ["libXrender.so.1", ["libxrender1", "libXrender", "libxrender"]],
  ["libXcursor.so.1", ["libxcursor1", "libXcursor", "libxcursor"]],
  ["libXfixes.so.3", ["libxfixes3", "libXfixes", "libxfixes"]],
  ["libXft.so.2", ["libxft2", "libXft", "libxft"]],
  ["libXinerama.so.1", ["libxinerama1", "libXinerama", "libxinerama"]],
  ["libfontconfig.so.1", ["libfontconfig1", "fontconfig", "fontconfig"]],
  ["libgomp.so.1", ["libgomp1", "libgomp", "libgomp"]],
]);
/**
 * Each number is a position in the tuples of GMSH_LIBS, so the two have to change together. Fedora
 * and rhel share the rpm names.
 */
const GMSH_COLUMNS: ByFamily<number> = { debian: 0, fedora: 1, rhel: 1, arch: 2 };

export const GMSH_SONAMES: readonly string[] = [...GMSH_LIBS.keys()];

/**
 * On Fedora, libGL.so.1 and libgomp.so.1 give libglvnd-glx and libgomp. The column is compared
 * with undefined because Debian's is 0. A soname that isn't in the map adds nothing, and repeated
 * packages are listed once.
 */
export function emLibPackages({ family }: DistroInfo, missing: readonly string[]): string[] {
  const column = GMSH_COLUMNS[family];
  return column === undefined ? [] : [...new Set(missing.flatMap((soname) => GMSH_LIBS.get(soname)?.[column] ?? []))];
}

/**
 * Step and command are made from the same packages, but either can be null alone: without a
 * PackageKit client only the command is left. Both are null when nothing is missing or the family
 * has no column, as with suse.
 */
export function emLibsPlan(tools: SetupTools, osRelease: string, missing: readonly string[]) {
  const distro = distroOf(osRelease);
  const packages = emLibPackages(distro, missing);
  return { step: packageKitStep(tools, packages), command: packagesCommand(distro, packages) };
}
