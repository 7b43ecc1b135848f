// The rows of the Setup screen, from the facts and from the install that runs. Every text and action of that screen is
// decided here; nothing is read or run.

import { homedir } from "node:os";
import { sep } from "node:path";
import { filled } from "@gavrovesk/protocol/json";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { KIKIT_ORIGIN, NOT_WORKING, TOO_OLD, UV_SOURCE } from "@gavrovesk/protocol/setup";
import { joined, labelled, type Piece, plural } from "@gavrovesk/protocol/text";
import type { AgentConnection, AgentTemplate } from "@gavrovesk/protocol/wire/agents";
import type { SetupButton, SetupChoice, SetupMenuItem, SetupRow, SetupState } from "@gavrovesk/protocol/wire/system";
import { isFlatpak } from "../kicad/register/places.js";
import { isTooOld, nameOf } from "../kicad/register.js";
import { whyNoHost } from "../panel/kikit.js";
import type { SetupFacts } from "./facts.js";
import { CLOSE_KICAD } from "./livelink.js";
import {
  agentPlan,
  EMERGE,
  emLibsPlan,
  gitPlan,
  type InstallPlan,
  kicadPlan,
  ngspicePlan,
  type Origin,
  originTitle,
} from "./plans.js";
import type { KikitFacts } from "./probes.js";
import type { InstallProgress } from "./progress.js";

/**
 * What finish() puts over a row: `short` replaces its state and `detail` its title, while the row
 * keeps its button and menu for another try.
 */
export interface RowFailure {
  /** Shown in place of the row's state. */
  short: string;
  detail: string;
  /** Shown even on a row whose thing is ready. */
  always?: true;
}

/** An agent that runs the person's own command, for which there is no template. */
export interface OwnAgent {
  id: string;
  label: string;
  command: string;
  /** Where the command was found. */
  path: string | null;
}

/**
 * What changes while the hub runs, as against the facts found on the machine. The rows are made
 * from the facts first, and finish() lays the running install or the last failure over them.
 */
export interface SetupLive {
  /** The id of the row whose install is shown as running. */
  busy: string | null;
  progress: InstallProgress | null;
  /** What the install says that it does now. */
  detail: string | null;
  /** Shown in place of the progress; such a job can't be cancelled. */
  words: string | null;
  /**
   * By the id of the row, such as "git" or "agent:" followed by a template's id. A key that
   * matches no row is not shown.
   */
  errors: ReadonlyMap<string, RowFailure>;
  ownAgents: readonly OwnAgent[];
  /** The templates of the agents whose sign-in is awaited. */
  signingIn: ReadonlySet<string>;
  /** Of those that a chat last found signed out: some can't be asked. */
  refused: ReadonlySet<string>;
}

export function setupState(
  facts: SetupFacts,
  live: SetupLive,
  { vesk, build, node }: { vesk: string; build: string; node: string },
  checkedAt: number,
): SetupState {
  // An empty build is left out of the answer altogether, not sent as an empty text.
  return { rows: setupRows(facts, live), vesk, ...(build && { build }), node, checkedAt, busy: live.busy };
}

export function setupRows(facts: SetupFacts, live: SetupLive): SetupRow[] {
  // A connection's `harness` is the id of its template. A template without a connection gets
  // undefined here, which agentRow() shows as not installed.
  const connectionOf = (id: string) => facts.agents.find(({ harness }) => harness === id);
  return [
    kicadRow(facts),
    gitRow(facts),
    ...facts.templates.map((template) => agentRow(facts, template, connectionOf(template.id), live)),
    ...live.ownAgents.map(ownAgentRow),
    ...kikitRows(facts),
    emRow(facts),
    spiceRow(facts),
    linkRow(facts),
    pluginRow(facts),
  ].map((row) => finish(row, live));
}

/** A failed install of something that works by now is not shown; a failed removal is. */
function finish(row: SetupRow, live: SetupLive): SetupRow {
  // The running install comes before a failure, and a failure before the row as the facts made it.
  // "Ready" hides a failure unless that is marked `always`.
  if (row.id === live.busy) return running(row, live);
  const failure = live.errors.get(row.id);
  if (!failure || (row.dot === "ready" && !failure.always)) return row;
  return { ...row, state: failure.short, title: failure.detail, failed: true };
}

/**
 * The button is set to undefined on purpose: leaving it out would let the row's own Install button
 * through from the spread. An install that has `words` gets no Cancel. The title falls back to the
 * row's own while the install has told no detail.
 */
const running = (row: SetupRow, { words, progress, detail }: SetupLive): SetupRow => ({
  ...row,
  dot: "running",
  state: words ?? runningText(progress),
  title: detail ?? row.title,
  button: words === null ? { label: "Cancel", act: "cancel" } : undefined,
  menu: [],
});

/** Makes the rows of one thing. */
const rowOf =
  (id: string, group: SetupRow["group"], name: string) =>
  (dot: SetupRow["dot"], state: string, more: Partial<SetupRow> = {}): SetupRow => ({
    id,
    group,
    name,
    dot,
    state,
    menu: [],
    ...more,
  });

/**
 * Goes from the worst case to the best: no KiCad, one that gives no version, one that is too old,
 * one that works. The order matters, since the later cases read a version that the earlier ones
 * have ruled out.
 */
function kicadRow(facts: SetupFacts): SetupRow {
  const { kicad, installs, chosenKicad } = facts;
  const row = rowOf("kicad", "required", "KiCad");
  const choose = kicadChoice(facts);
  // A choice that is among the found installs already shows in the list of choices, so the path
  // item is filled in only for one from elsewhere.
  const listed = installs.some((each) => nameOf(each) === chosenKicad);
  const menu = [pathItem("Other kicad-cli…", listed ? null : chosenKicad)];
  const plan = kicadPlan(facts.platform, facts.tools, facts.osRelease);
  if (!kicad) return row("missing", "Missing", { choose, detail: kicadSize(facts, plan), ...offer(plan, true, menu) });
  const place = placeOf(nameOf(kicad));
  // An empty version means that the kicad-cli gave no answer. No install is offered here, but the
  // choice and the path item stay, so that another one can be picked.
  if (!kicad.version) return row("missing", NOT_WORKING, { choose, menu, title: `${place} does not answer` });
  if (isTooOld(kicad)) {
    // An install is offered only when nothing newer is at hand. With KiCad 8 in use and 10 also
    // found, the row leaves it at the menu and the choice, where 10 can be picked.
    const way = installs.every(isTooOld) ? offer(plan, true, menu) : { menu };
    return row("missing", TOO_OLD, { choose, detail: kicad.version, title: lines(place, NEWER_KICAD), ...way });
  }
  const found = `${plural(installs.length, "KiCad install")} found`;
  // The environment variable is named first even when a choice is saved too, as kicadChoice() also
  // puts it before Automatic.
  const why = facts.kicadFromEnv ? "Set by GAVROVESK_KICAD_CLI" : chosenKicad ? `Chosen; ${found}` : found;
  // One install with a usable Python is enough to drop the warning, even if it is not the one in
  // use.
  const lacks = !installs.some(({ python }) => python) && NO_PYTHON;
  return row("ready", kicad.version, { choose, menu, title: lines(place, why, lacks) });
}

const NEEDS_KICAD = "Needs KiCad";
const NEWER_KICAD = "KiCad 9 or later";

const NO_PYTHON =
  "Its Python can’t import pcbnew: the zones of KiCad 9 boards can’t be filled, and their net classes are read from the schematic only";

/**
 * A Flatpak's name is not shown as a path; other names are paths, shortened at the home folder.
 */
const placeOf = (name: string) => (isFlatpak(name) ? "Flatpak" : tilde(name));

/**
 * The empty value stands for Automatic, and act() in the service reads it the same way. The KiCad
 * in use is selected by name only if the variable or the person picked it; one found by itself
 * leaves Automatic selected.
 */
function kicadChoice({ installs, kicad, chosenKicad, kicadFromEnv }: SetupFacts): SetupChoice | undefined {
  if (installs.length === 0) return undefined;
  const value = kicad && (kicadFromEnv || chosenKicad) ? nameOf(kicad) : "";
  const options = [
    { value: "", label: "Automatic (newest)" },
    ...installs.map((each) => ({ value: nameOf(each), label: `KiCad ${each.version}  ${placeOf(nameOf(each))}` })),
  ];
  // A KiCad picked by path or variable may be missing from the found installs. It gets an option
  // of its own, so that the selected value has a match in the list.
  if (!options.some((option) => option.value === value)) options.push({ value, label: placeOf(value) });
  return { label: "Choose KiCad", value, options };
}

/** Of what would be downloaded. */
function kicadSize({ release, platform, arch }: SetupFacts, plan: InstallPlan): string | undefined {
  // No size without a known release, on Linux, or when the plan is a download link. The row then
  // has no detail.
  if (!release || platform === "linux" || plan.kind === "download") return undefined;
  // Any architecture other than arm64 counts as x64. The asset can be null when the release has no
  // file of the expected name.
  const asset = platform === "darwin" ? release.dmg : release.exe[arch === "arm64" ? "arm64" : "x64"];
  return asset ? sizeText(asset.size) : undefined;
}

/**
 * Without git the plan's button is a primary one, as for KiCad: both rows are in the required
 * group.
 */
function gitRow({ git, platform, tools, osRelease }: SetupFacts): SetupRow {
  const row = rowOf("git", "required", "git");
  if (git.ok) return row("ready", git.version ?? "Installed", { title: lines(shown(git.path)) });
  return row("missing", "Missing", offer(gitPlan(platform, tools, osRelease), true));
}

/**
 * `signedIn` has three values: true, false, and null for an agent that can't be asked. The cases
 * run from not installed, through broken and signed in, to unknown, and what is left is signed
 * out.
 */
function agentRow(
  facts: SetupFacts,
  template: AgentTemplate,
  connection: AgentConnection | undefined,
  { signingIn, refused }: SetupLive,
): SetupRow {
  const row = rowOf(`agent:${template.id}`, "agents", template.label);
  if (!connection?.installed) {
    const plan = agentPlan(template, facts.platform, facts.tools);
    const node = filled(template.install.node);
    const state = node ? `Not installed · needs Node.js ${node}` : "Not installed";
    // The Node.js check below applies to plans that run a command. If the template needs 22 and
    // the computer has 20, the row gives the command to copy but no Install button; with 22 or
    // later, or with an unknown version, it goes on to the usual offer.
    const title = lines(connection?.error);
    // It would be installed, and not start.
    if (node && facts.nodeVersion && plan.kind === "run" && naturalOrder(facts.nodeVersion, node) < 0)
      return row("absent", state, {
        title: lines(title, `This computer has Node.js ${facts.nodeVersion}`),
        menu: copyItem(plan.command),
      });
    return row("absent", state, { title, ...offer(plan, false) });
  }
  const { signedIn, version, via, error, broken } = connection;
  // Checked before the sign-in, because what a broken program says of that is of no use to the
  // row.
  if (broken) return row("missing", NOT_WORKING, { title: broken, failed: true });
  const path = shown(connection.path);
  const detail = version ?? undefined;
  if (signedIn) return row("ready", "Signed in", { detail, title: lines(via, path) });

  const command = connection.signInCommand;
  const inBrowser = connection.canSignIn;
  // Without a sign-in through the browser it takes both a command and a terminal to run it in. A
  // command alone can still be copied.
  const canSignIn = inBrowser || (command !== null && facts.terminal);
  // What a chat was told counts only where the agent can't be asked; a plain yes or no from its
  // program wins.
  const isRefused = signedIn === null && refused.has(template.id);
  // Unknown is shown as ready, since nothing speaks against it. Signing in is then an item in the
  // menu and not a button, and needs a command even where the browser would do.
  if (signedIn === null && !isRefused) {
    const signIn: SetupMenuItem[] = canSignIn && command ? [{ kind: "act", act: "sign-in", label: "Sign in" }] : [];
    return row("ready", version ?? "Installed", { title: lines(path, error), menu: [...signIn, ...copyItem(command)] });
  }
  const title = lines(filled(template.install.licence), filled(template.install.host));
  // Three outcomes: a Sign in button with the command in the menu, a button that copies the
  // command, or no button when there is no command either.
  const way: Partial<SetupRow> = canSignIn
    ? { button: { label: "Sign in", act: "sign-in", title }, menu: copyItem(command) }
    : { button: command ? { label: "Copy command", copy: command, title } : undefined };
  // Awaited as long as the service watches this agent. The button stays, so that the sign-in can
  // be started again.
  const awaited = signingIn.has(template.id);
  const state = awaited ? `Finish in the ${inBrowser ? "browser" : "terminal"}` : "Signed out";
  const why = isRefused && "Its last chat was told that it isn’t signed in, or that its key is refused";
  return row("missing", state, { detail, title: lines(path, why), ...way, ...(awaited && { signingIn: true }) });
}

/**
 * Such an agent has no template, so nothing is known of its install or sign-in: the row tells only
 * whether the command was found, and shows the command itself when it wasn't.
 */
function ownAgentRow({ id, label, command, path }: OwnAgent): SetupRow {
  const row = rowOf(`own:${id}`, "agents", label);
  return row(path ? "ready" : "absent", path ? "Installed" : "Not installed", { title: tilde(path ?? command) });
}

const PANELS = "Panels (KiKit)";

/** One for each major version of KiCad, whose Python KiKit runs in. */
function kikitRows({ kikits, kicad, installs, kikitSize }: SetupFacts): SetupRow[] {
  // KiKit can't be offered for a KiCad that is too old. If no host is left there is still one row,
  // with the plain id "kikit", that says why.
  const hosts = kikits.filter(({ kicad }) => !isTooOld(kicad));
  if (hosts.length === 0) {
    const row = rowOf("kikit", "optional", PANELS);
    if (!kicad) return [row("absent", NEEDS_KICAD)];
    if (isTooOld(kicad)) return [row("absent", NEEDS_KICAD, { title: NEWER_KICAD })];
    return [row("absent", "Unavailable", { title: whyNoHost(installs) })];
  }
  // Keeps the first host of each major version: of two with major 10 at places 0 and 1, the second
  // finds place 0 and is dropped. The row's id is made from the major, so a second one would share
  // it.
  return hosts
    .filter(({ kicad }, i) => hosts.findIndex((other) => other.kicad.major === kicad.major) === i)
    .map((kikit) => kikitRow(kikit, kikitSize));
}

const KIKIT_PLACES = {
  vesk: "In Vesk’s folder",
  env: "Set by GAVROVESK_KIKIT_PATH",
  kicad: "In the Python that KiCad uses",
};

function kikitRow({ kicad, version, error, where, python }: KikitFacts, size: string): SetupRow {
  const row = rowOf(`kikit:${kicad.major}`, "optional", PANELS);
  const detail = `KiCad ${kicad.major}`;
  const itsPython = lines(labelled("Python ", python), tilde(kicad.python));
  // An unknown place is worded as KiCad's own Python.
  if (version) return row("ready", version, { detail, title: lines(KIKIT_PLACES[where ?? "kicad"], itsPython) });
  const button = installButton(KIKIT_ORIGIN, UV_SOURCE);
  // The button stays after an error, so that the install can be tried again. Here the KiCad
  // version takes the place of the state.
  if (error) return row("missing", detail, { title: lines(error, itsPython), button });
  return row("absent", plainSize(size), { detail, title: itsPython, button });
}

/**
 * A solver that is ready or being installed is told first; missing system libraries come before
 * its own errors, as they have to be there before an install is offered.
 */
function emRow(facts: SetupFacts): SetupRow {
  const { em, emLibs, emSize } = facts;
  const row = rowOf("em", "optional", "RF solver");
  if (em.state === "ready") {
    const state = `EMerge ${em.version}`;
    // One set by the variable has no Remove in its menu; that is for the solver in the hub's own
    // folder.
    if (em.source === "env")
      return row("ready", state, { title: lines("Set by GAVROVESK_EM_PYTHON", shown(facts.emFromEnv)) });
    return row("ready", state, {
      title: lines(tilde(facts.emDir), emSize !== null && sizeText(emSize), labelled("Python ", facts.emPythonVersion)),
      menu: [{ kind: "act", act: "remove", label: "Remove", danger: true }],
    });
  }
  // This comes from the facts, so it also shows an install that was not started from this row.
  // Such a row has no Cancel; finish() adds that when the row itself is busy.
  if (em.state === "installing") return row("running", "Installing");
  if (em.state === "unsupported") return row("absent", "Unavailable", { title: lines(em.error) });
  const libraries = emLibsPlan(facts.tools, facts.osRelease, emLibs);
  // Without a step in the plan, the row can only give the command that adds the libraries. With
  // one, it goes on to the Install button below.
  if (emLibs.length > 0 && !libraries.step)
    return row("absent", "Needs libraries", { title: emLibs.join(", "), menu: copyItem(libraries.command) });
  if (em.source === "env") return row("missing", NOT_WORKING, { title: lines(em.error) });
  const button = installButton(EMERGE, "github.com for its Python", UV_SOURCE);
  if (em.state === "error") return row("absent", "Install failed", { title: lines(em.error), button });
  return row("absent", `Not installed · ${plainSize(em.size)}`, { title: `Downloads ${em.download}`, button });
}

function spiceRow(facts: SetupFacts): SetupRow {
  const { ngspice, simulator } = facts;
  const row = rowOf("spice", "optional", "Simulate");
  const menu = [pathItem("Other ngspice…", facts.ngspiceChosen)];
  // The library was found, but the simulator gave a reason why it can't be used. The path item
  // stays, to point to another.
  if (ngspice && simulator?.why)
    return row("missing", NOT_WORKING, { title: lines(simulator.why, tilde(ngspice.lib)), menu });
  if (ngspice) {
    const { length } = ngspice.codemodels;
    const models = length > 0 ? plural(length, "code model") : "No code models";
    // The prefix is cut so that the name isn't told twice: "ngspice-44" becomes "44", and the
    // state "ngspice 44".
    return row("ready", joined(["ngspice", simulator?.version?.replace(/^ngspice-?/i, "").trim()], " "), {
      title: lines(tilde(ngspice.lib), models, facts.ngspiceFromEnv && "Set by GAVROVESK_NGSPICE"),
      menu,
    });
  }
  // Outside Linux nothing is offered for install here. Without KiCad the row points to that,
  // otherwise to the path item.
  if (facts.platform !== "linux") return row("absent", facts.kicad ? "Missing" : NEEDS_KICAD, { menu });
  const plan = ngspicePlan(facts.tools, facts.osRelease);
  return row("absent", "Missing", { title: lines(facts.ngspiceWhy), ...offer(plan, false, menu) });
}

function linkRow({ kicad, api, kicadCommon, kicadRunning }: SetupFacts): SetupRow {
  const row = rowOf("link", "optional", "KiCad live link");
  if (!kicad?.version) return row("absent", NEEDS_KICAD);
  if (isTooOld(kicad)) return row("absent", "Unavailable", { title: NEWER_KICAD });
  const title = lines(
    shown(kicadCommon),
    kicadCommon && "Vesk changes one setting there, and keeps a dated copy beside it",
  );
  if (api) return row("ready", "On", { title, menu: [{ kind: "act", act: "turn-off", label: "Turn off" }] });
  // `blocked` holds the reason why the question can't be confirmed yet. It goes away once the
  // facts say that KiCad has ended, which the service asks anew at each status().
  const confirm = { question: "Change the KiCad settings?", blocked: kicadRunning ? CLOSE_KICAD : null };
  return row("absent", "Off", { title, button: { label: "Turn on", act: "turn-on", confirm } });
}

function pluginRow({ kicad, api, plugin }: SetupFacts): SetupRow {
  const row = rowOf("plugin", "optional", "Show in Vesk");
  if (!kicad?.version) return row("absent", NEEDS_KICAD);
  if (isTooOld(kicad)) return row("absent", NEEDS_KICAD, { title: NEWER_KICAD });
  const title = "A button in KiCad’s board editor";
  // Whoever has Vesk in the browser alone has nothing that opens its link.
  const opens = "Opens the desktop application";
  // KiCad shows no such button while its API server is off.
  const menu: SetupMenuItem[] = [{ kind: "act", act: "remove", label: "Remove from KiCad" }];
  // The plugin counts as added even while the API server is off; the detail then points to the
  // live link.
  if (plugin) return row("ready", "Added", { title, menu, detail: api ? opens : "Needs the live link" });
  return row("absent", "", { title, detail: opens, button: { label: "Add to KiCad", act: "add", title } });
}

// Buttons and menus

/** A plan's button, and its command at the end of the menu. */
function offer(plan: InstallPlan, primary: boolean, menu: SetupMenuItem[] = []): Pick<SetupRow, "button" | "menu"> {
  // A download plan becomes a link that the client opens, with no `act`, while the others send
  // "install" back to the service.
  const button =
    plan.kind === "download"
      ? { label: "Download", url: plan.url, title: originTitle(plan.origin) }
      : installButton(plan.origin);
  return { button: { ...button, ...(primary && { primary }) }, menu: [...menu, ...copyItem(plan.command)] };
}

/**
 * Names the origin and then any further sources, one to a line, so that the person sees them
 * before the install starts.
 */
const installButton = (origin: Origin, ...alsoFrom: string[]): SetupButton => ({
  label: "Install",
  act: "install",
  title: [originTitle(origin), ...alsoFrom].join("\n"),
});

/**
 * A list and not an item, so that callers can spread it: with no command it adds nothing.
 */
const copyItem = (text: string | null): SetupMenuItem[] =>
  text ? [{ kind: "copy", label: "Copy command", text }] : [];

/**
 * Null and empty values are left out, and the client then gets the item without a `value`.
 */
const pathItem = (label: string, value: string | null): SetupMenuItem => ({
  kind: "path",
  act: "path",
  label,
  ...(value && { value }),
});

// Words

export const tilde = (path: string, home = homedir()): string =>
  path === home || path.startsWith(home + sep) ? `~${path.slice(home.length)}` : path;

/**
 * Null passes through, for lines() to take.
 */
const shown = (path: string | null) => path && tilde(path);

/**
 * From 1e9 bytes on in GB with one decimal, below that in whole MB and at least 1: 1,340,000,000
 * gives "1.3 GB", 52,400,000 gives "52 MB", and 400,000 gives "1 MB" instead of "0 MB".
 */
export const sizeText = (bytes: number): string =>
  bytes >= 1e9 ? `${(bytes / 1e9).toFixed(1)} GB` : `${Math.max(1, Math.round(bytes / 1e6))} MB`;

/**
 * "About 300 MB" becomes "300 MB", which is short enough for a row's state.
 */
const plainSize = (size: string) => size.replace(/^about\s+/i, "");

function runningText(progress: InstallProgress | null): string {
  // Null and any other phase read as "Installing". A download of unknown length has a null percent
  // and is shown without a number.
  if (progress?.phase !== "downloading") return "Installing";
  return progress.percent === null ? "Downloading" : `Downloading ${progress.percent}%`;
}

/**
 * An empty result becomes undefined, so that a row has no title instead of a blank one.
 */
const lines = (...texts: Piece[]): string | undefined => joined(texts, "\n") || undefined;
