/*
 * Feeds plain objects to the functions behind the shell's navigation and compares what they
 * return, with no browser or hub. Covered are the badge texts of the stages, the labels that tell
 * projects apart, the project and chat that a route leads to, and the rows of the welcome. The
 * inputs are cut down to the fields a case needs.
 */
import type { HubState } from "@gavrovesk/protocol/state";
import type { SetupRow } from "@gavrovesk/protocol/wire/system";
import { expect, test } from "vitest";
import { type BadgeFacts, stageBadges } from "../../src/shell/badges.js";
import { resolveRoute } from "../../src/shell/route.js";
import { projectOptions } from "../../src/shell/SidebarRail.js";
import { welcomeRows } from "../../src/shell/Welcome.js";

/**
 * Facts that give no badge at all, as the first row checks. Every row is spread over them, so a
 * badge in a result comes from the facts that row names.
 */
const QUIET: BadgeFacts = {
  design: { sheets: 1 },
  openQuestions: 0,
  gaps: null,
  nets: null,
  failing: { count: 0, stale: false },
  simulatedBefore: false,
  review: { errors: 0, warnings: 0, checked: true, changed: false },
  panelStale: false,
  ordersStale: [],
};

// A count comes before staleness, as in "2 gaps, stale", but a count of zero gives no badge even
// when stale. Errors hide warnings: 1 error and 2 warnings on a changed design read "1 error,
// stale". A review that wasn't checked reads "Not run", whatever it counted.
test.each<[Partial<BadgeFacts>, Record<string, string>]>([
  [{}, {}],
  [
    { design: null, review: null, openQuestions: 2, gaps: { count: 1, stale: false } },
    { brief: "2 open", parts: "1 gap" },
  ],
  [{ gaps: { count: 2, stale: true } }, { parts: "2 gaps, stale" }],
  [{ gaps: { count: 0, stale: true } }, {}],
  [
    { design: "none", review: null },
    { schematic: "None", layout: "None" },
  ],
  [
    { design: { sheets: 3 }, review: { errors: 1, warnings: 2, checked: true, changed: true } },
    { schematic: "3 sheets", review: "1 error, stale" },
  ],
  [{ review: null }, { review: "Not run" }],
  [{ failing: { count: 1, stale: false } }, { simulate: "1 fail" }],
  [{ failing: { count: 2, stale: true }, simulatedBefore: true }, { simulate: "2 fail, stale" }],
  [{ simulatedBefore: true }, { simulate: "Out of date" }],
  [{ review: "loading" }, { review: "…" }],
  [{ panelStale: true }, { fab: "Out of date" }],
  [{ ordersStale: [{ target: "panel", why: "written for JLCPCB" }] }, { fab: "Out of date" }],
  [{ review: { errors: 0, warnings: 0, checked: false, changed: true } }, { review: "Not run" }],
  [{ review: { errors: 0, warnings: 1, checked: false, changed: false } }, { review: "Not run" }],
  [{ review: { errors: 0, warnings: 1, checked: true, changed: false } }, { review: "1 warning" }],
  [{ review: { errors: 0, warnings: 0, checked: true, changed: true } }, { review: "Out of date" }],
])("the badges of %j", (facts, texts) => {
  const badges = Object.entries(stageBadges({ ...QUIET, ...facts }));
  // Compares the whole record, so a badge too many fails as well as a missing one.
  expect(Object.fromEntries(badges.map(([stage, { text }]) => [stage, text]))).toEqual(texts);
});

test("projects of one name are told apart by their folders", () => {
  const at = (root: string, name: string) => ({ id: root, name, root });
  const projects = [at("/home/ada/amp", "amp"), at("/home/ada/old/amp", "amp"), at("/home/ada/psu", "psu")];
  // Only names that occur twice get a folder, which is why "psu" stands alone.
  expect(projectOptions(projects).map(({ label }) => label)).toEqual(["~/amp · amp", "~/old/amp · amp", "psu"]);
  const revisions = ["design", "design-2"].map((end) => at(`/srv/boards/2026/lift/${end}`, "lift"));
  expect(projectOptions(revisions).map(({ label }) => label)).toEqual(["…/design · lift", "…/design-2 · lift"]);
  // Folder names too long to show lose their start, not their end, since here only the end
  // differs. Both are cut before "inx", so "-2" stays visible.
  const long = ["", "-2"].map((end) => at(`/home/me/kit-dev-coldfire-xilinx_5213${end}`, "kit"));
  expect(projectOptions(long).map(({ label }) => label)).toEqual(["…inx_5213 · kit", "…inx_5213-2 · kit"]);
  // Also beside one that lies quite elsewhere.
  const copies = [...revisions, at("/media/disk/2025/design", "lift")];
  // Two of these folders end in "design", so those two need the folder above as well; "design-2"
  // is already told apart by its last part.
  expect(projectOptions(copies).map(({ label }) => label)).toEqual([
    "…/lift/design · lift",
    "…/design-2 · lift",
    "…/2025/design · lift",
  ]);
});

test("another project takes the place of one that was taken out of the hub, whose chats stay", () => {
  const chat = (projectId: string) => ({ projectId });
  // The chat t1 belongs to a project that is no longer listed, t2 to one that is.
  const state = { projects: { a: { id: "a" }, b: { id: "b" } }, threads: { t1: chat("gone"), t2: chat("b") } };
  const shown = (project: string | null, thread: string | null) => {
    const found = resolveRoute(state as unknown as HubState, { project, thread, stage: "parts" });
    return [found.project?.id, found.thread?.projectId];
  };
  // A route to the removed project falls back to "a" and drops the chat, even if the chat still
  // exists. For "a" with t2 the chat decides, and its project "b" is shown.
  expect([shown("gone", "t1"), shown("gone", null), shown("a", "t2")]).toEqual([
    ["a", undefined],
    ["a", undefined],
    ["b", "b"],
  ]);
});

test("the welcome shows KiCad, git and one row for the agents until all are ready", () => {
  const row = (id: string, dot: SetupRow["dot"]): SetupRow => {
    return { id, group: id === "helper" ? "agents" : "required", name: id, dot, state: dot, menu: [] };
  };
  const shown = (...rows: SetupRow[]) =>
    welcomeRows([row("kicad", "ready"), ...rows])?.map(({ name, state }) => `${name} ${state}`);
  // Undefined, not an empty list, is the sign that nothing is left to set up.
  expect(shown(row("git", "ready"), row("helper", "ready"))).toBeUndefined();
  expect(shown(row("git", "missing"), row("helper", "ready"))).toEqual(["kicad ready", "git missing", "Agent helper"]);
  expect(shown(row("helper", "absent"))).toEqual(["kicad ready", "Agent None"]);
  const signedOut = row("helper", "missing");
  // An agent that is there but not ready is shown by its name; once its sign-in is under way, the
  // state text takes that place.
  expect(shown(signedOut)).toEqual(["kicad ready", "Agent helper"]);
  const awaited = { ...signedOut, state: "Finish in the browser", signingIn: true };
  expect(shown(awaited)).toEqual(["kicad ready", "Agent Finish in the browser"]);
});
