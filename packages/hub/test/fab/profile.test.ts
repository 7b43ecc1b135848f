// The registry, the stackup templates, and the profile that is seeded from a board and then changed.

import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { withoutNumber } from "@gavrovesk/hub/fab/assembly";
import { boardFab } from "@gavrovesk/hub/fab/board";
import { fabStackup, matchTemplate, presetOf } from "@gavrovesk/hub/fab/matching";
import {
  applyProfilePatch,
  changeChoices,
  chosenProfile,
  copperTexts,
  profileFindings,
  seedProfile,
} from "@gavrovesk/hub/fab/profile";
import { type Fab, fabFromEntry, fabOf, impedanceFab, inferFab } from "@gavrovesk/hub/fab/registry";
import { allRules, finding } from "@gavrovesk/hub/fab/rules";
import { readFabSettings, writeFabSettings } from "@gavrovesk/hub/fab/settings";
import { stackupTemplate, templateStackup } from "@gavrovesk/hub/fab/stackups";
import { handlers } from "@gavrovesk/hub/handlers";
import { designFindings } from "@gavrovesk/hub/hub/findings";
import { sourcing } from "@gavrovesk/hub/hub/services";
import { applyPatch, defaultSettings, readPanelFile } from "@gavrovesk/hub/panel/settings";
import { dataPath } from "@gavrovesk/hub/shipped/data";
import { BoardFile } from "@gavrovesk/kicad/board";
import type { BoardStackup } from "@gavrovesk/protocol/stackup";
import type { BoardFab, FabProfile, ProfilePatch, ProfileStatus } from "@gavrovesk/protocol/wire/fab";
import type { PanelPatch } from "@gavrovesk/protocol/wire/panel";
import { describe, expect, it } from "vitest";
import { scratch } from "../../../../testing/kicad.js";
import { stage } from "../hub/stage.js";

/**
 * Pins down what the fab code makes of a board: which fab and stackup template it points to, what
 * an order profile takes from it, and which findings come of comparing the two. The first half
 * calls the functions directly on values, mostly from a template that becomes a BoardStackup, then
 * a BoardFab, then a seeded profile. The settings tests go through files instead, mostly by the
 * handlers of a staged hub, so order and saved state count there. Boards and profiles made in a
 * describe body are shared by its tests, which spread them into new objects before changing a
 * field. Many expectations are exact sentences or counts from the shipped fab data, so a change to
 * that data or wording shows up here.
 */
const [GENERIC, JLC] = [fabOf(), fabOf("jlcpcb")];

/** A template as a board's stackup, with its first gap changed. */
function stackup(name: string, gap: object = {}): BoardStackup {
  // The changes are laid over the first gap field by field, so { er: 4.5 } leaves its thickness as
  // the template has it. The other gaps stay the template's own.
  const made = templateStackup(stackupTemplate(JLC, name)!)!;
  Object.assign(made.gaps[0]!, gap);
  return made;
}

/**
 * The match is asked for at a nominal 1.6 mm and the board's total is set to 1.5642 mm, whatever
 * stackup comes in. A test that is about another thickness has to overwrite that field itself, and
 * the match keeps its 1.6 mm.
 */
function boardOf(made: BoardStackup, parts = { top: 3, bottom: 0, smd: 3, tht: 0 }): BoardFab {
  const summary = fabStackup(made);
  const match = matchTemplate(summary, made.copper, 1.6);
  return { copperLayers: made.copper, thickness: 1.5642, stackup: summary, match, parts, fingers: [], kicad: 9 };
}

/**
 * Values are written as JSON, so this can't make an unreadable file: a string given here would
 * arrive quoted. The folder is made without the recursive option, which throws if it is already
 * there.
 */
function project(files: Record<string, unknown>): string {
  const root = scratch("fab");
  mkdirSync(join(root, ".gavrovesk"));
  for (const [name, value] of Object.entries(files))
    writeFileSync(join(root, ".gavrovesk", name), JSON.stringify(value));
  return root;
}

describe("the registry", () => {
  it("fills an entry from its stackup data, and takes an unknown fab for the generic one", () => {
    expect(JLC.capabilities).toMatchObject({
      thickness: [0.4, 0.6, 0.8, 1, 1.2, 1.6, 2],
      impedance: { min: 4, max: 32 },
    });
    // The template's name is found in spite of its spaces and lower case.
    expect(impedanceFab(JLC, " jlc04161h-7628 ")).toMatchObject({
      mask: { er: 3.8 },
      rules: { multilayer: { track: 0.09 } },
    });
    // A template name means something only at a fab that has templates. The generic fab gives
    // undefined for a named one, but typical values when no name is given, as the next check
    // shows.
    expect(impedanceFab(GENERIC, "JLC04161H-7628")).toBeUndefined();
    // Every plain object inherits a "constructor", so a bare lookup by key would find something
    // under this id. It has to end at the generic fab like any other unknown id.
    expect(impedanceFab(fabOf("constructor"))).toMatchObject({ call: "the fab", mask: { er: 3.5, typical: true } });
    // These are exact counts of the rules in the data, so adding or removing a JLCPCB rule means
    // changing the 21.
    expect([allRules(JLC).length, allRules(GENERIC).length]).toEqual([21, 0]);
  });

  // Taken by position: the messages below begin with "jlcpcb", so this entry must stay second in
  // fabs.json.
  const entry = JSON.parse(readFileSync(dataPath("fabs.json"), "utf8")).fabs[1];
  // Each fault is laid over the whole, valid entry, so that nothing else in it can be the cause of
  // the refusal.
  it.each([
    [{ stackups: "acme" }, 'jlcpcb: no stackup data "acme".'],
    [{ stackups: null }, "jlcpcb: takes values from stackup data but names none."],
    [{ panel: { ...entry.panel, rules: "../x.json" } }, "jlcpcb: no rules file ../x.json."],
    [{ sourcing: { by: "distributor", distributor: "Acme" } }, "jlcpcb: no distributor Acme."],
    [{ checked: "today" }, "checked: "],
  ])("refuses a faulty entry: %#", (fault, sentence) =>
    expect(() => fabFromEntry({ ...entry, ...fault })).toThrow(sentence),
  );

  // The severity asked for is "error" in all rows, and the second column is what is left of it
  // under that rule. An id that no rule has, P-99, lowers nothing and is not passed on: the
  // finding's rule is null.
  it.each([
    ["P-21", "error", "P-21"],
    ["P-34", "warning", "P-34"],
    ["P-36", "info", "P-36"],
    ["P-99", "error", null],
  ])("makes an error under %s no worse than its sources allow", (id, severity, rule) => {
    expect(finding(JLC, id, "plan", "Text.", "error")).toEqual({ severity, stage: "plan", text: "Text.", rule });
  });

  // A board with exactly our default stackup says nothing about its fab, since it may simply never
  // have been changed. With εr 4.5 in the first gap it is no longer the default, yet still near
  // enough to the template to point to JLCPCB.
  it.each([
    ["a template", stackup("JLC04161H-3313"), "The board’s dielectrics match JLC04161H-3313"],
    ["our own default", stackup("JLC04161H-7628"), null],
    ["the default, changed", stackup("JLC04161H-7628", { er: 4.5 }), "The board’s dielectrics match JLC04161H-7628"],
  ])("tells the fab from %s", (_, made, why) => {
    // The expected reason also picks the expected fab: no reason means that the generic one was
    // taken.
    expect(inferFab(boardOf(made))).toEqual({ fab: why ? JLC : GENERIC, why });
  });
});

// 0.2144 mm is 4 µm from the template's 0.2104, so the thickness passes without a note. The εr
// does not decide the match, but its difference is noted and makes the match inexact.
it("matches a stackup within 5 µm, and says what differs", () => {
  expect(presetOf(stackup("JLC04161H-7628", { thickness: 0.2144, er: 4.5 }))).toEqual({
    name: "JLC04161H-7628",
    exact: false,
    notes: ["dielectric 1: εr 4.5 on the board, 4.4 in JLC04161H-7628 (7628)"],
  });
  // 0.2164 mm is 6 µm off, just past the limit. presetOf then gives null, while matchTemplate
  // still names the nearest template and lists the difference.
  const off = stackup("JLC04161H-7628", { thickness: 0.2164 });
  expect(presetOf(off)).toBeNull();
  expect(boardOf(off).match?.differences).toEqual(["L1–L2: 0.2164 mm on the board, 0.2104 mm in JLC04161H-7628"]);
  // With no stackup to compare, the template follows from layers and thickness, and 1.5 mm still
  // finds JLC0216. It is marked as assumed, so that nobody takes it for a match of dielectrics.
  expect(matchTemplate(null, 2, 1.5)).toEqual({
    template: "JLC0216",
    exact: false,
    assumed: true,
    differences: ["The board has no physical stackup"],
  });
  // Where no template suits the layer count and thickness the answer is null, not the nearest with
  // other layers.
  expect(matchTemplate(null, 8, 1.6)).toBeNull();
});

describe("the profile", () => {
  // Finish and impedance are set here because the seeded profile is to take them over. Both this
  // board and the profile made from it are inputs to most tests below, so a test that wrote to
  // them would change the others' results.
  const board = boardOf({ ...stackup("JLC04161H-3313"), finish: "Immersion gold", impedance: true });
  // The economic assembly comes from the panel's settings. It can stay because the 3313
  // dielectrics point to JLCPCB; the generic fab would turn it into "standard".
  const { profile, sources } = seedProfile({ board, panelAssembly: "economic" });

  it("is seeded from the board, with its reasons", () => {
    expect(profile).toEqual({
      fab: "jlcpcb",
      layers: 4,
      thickness: 1.6,
      stackup: "JLC04161H-3313",
      outerOz: 1,
      innerOz: 0.5,
      finish: "enig",
      impedance: true,
      assembly: { type: "economic", sides: "top" },
      quantity: null,
    });
    // The thickness to order is the template's nominal 1.6 mm, not the 1.5642 mm that the layers
    // add up to. Likewise 15.2 µm of inner copper is ordered as 0.5 oz.
    expect(Object.fromEntries(sources.map(({ field, text }) => [field, text]))).toMatchObject({
      thickness: "JLC04161H-3313’s nominal; the board’s stackup totals 1.5642 mm",
      stackup: "The board’s dielectrics match JLC04161H-3313 (0.0994 / 1.265 / 0.0994 mm)",
      innerOz: "15.2 µm inner copper on the board",
      "assembly.type": "Vesk’s panel settings (.gavrovesk/panel.json): economic PCBA",
    });
    // A fab handed in is a fallback for a board that names none, so its source is "default" and
    // not the board.
    const named = (given?: Fab) => seedProfile({ board: null, panelAssembly: null }, given).sources[0];
    expect(named(JLC)).toEqual({ field: "fab", from: "default", text: "None named on the board" });
    const bare = seedProfile({ board: null, panelAssembly: null }).profile;
    expect(bare).toMatchObject({
      fab: "generic",
      layers: 2,
      stackup: null,
      innerOz: null,
      assembly: { type: "standard" },
    });
  });

  // One changed field pulls others along. Six layers keep the 3313 kind of stackup in its 6-layer
  // form; two layers have no inner copper, so innerOz becomes null. Going to the generic fab drops
  // the template and turns economic assembly into standard, but ENIG stays, as that fab takes it
  // too.
  it.each([
    [{ layers: 6 }, { stackup: "JLC06161H-3313", innerOz: 0.5 }],
    [
      { layers: 2, thickness: 0.8 },
      { stackup: "JLC0208", innerOz: null },
    ],
    [{ fab: "generic" }, { stackup: null, finish: "enig", assembly: { type: "standard", sides: "top" } }],
    [
      { stackup: "jlc04161h-1080", finish: null },
      { stackup: "JLC04161H-1080", finish: null },
    ],
  ])("follows the change %j", (patch, changed) => expect(applyProfilePatch(profile, patch)).toMatchObject(changed));

  // Three equal gaps of 0.48 mm stand for dielectrics that KiCad filled in and nobody chose. Such
  // numbers only count as a wish when impedance was figured on them, which is why the same gaps
  // lead to 7628 without impedance and to 7628G with it.
  const filled = { ...stackup("JLC04161H-7628"), impedance: false };
  filled.gaps = filled.gaps.map((gap) => ({ ...gap, thickness: 0.48 }));
  it.each([
    ["that the board follows", board, "JLC04161H-3313", []],
    ["that is nearest", boardOf(stackup("JLC04161H-3313", { thickness: 0.12 })), "JLC04161H-3313", ["differs from"]],
    ["that is usual, where KiCad filled in the board’s", boardOf(filled), "JLC04161H-7628", ["differs from"]],
    [
      "nearest to what impedance was figured on",
      boardOf({ ...filled, impedance: true }),
      "JLC04161H-7628G",
      ["differs from"],
    ],
  ])("takes the new fab’s stackup %s, and its check names no other", (_, own, name, said) => {
    // The profile starts without a template, so moving to JLCPCB has to pick one from the board.
    const moved = applyProfilePatch({ ...profile, fab: "generic", stackup: null }, { fab: "jlcpcb" }, own);
    expect(moved.stackup).toBe(name);
    // The check looks for a nearest template too. If it went by another measure than the change
    // did, it would at once tell the user to take a different stackup from the one just chosen for
    // them.
    const shorts = profileFindings(moved, own).flatMap(({ short }) => short ?? []);
    expect(shorts).toEqual(said.map((how) => `Board’s stackup ${how} ${name}`));
  });

  // These are the choices as stored, not whole profiles: null takes a choice back, and nested
  // fields are merged. Changing to two layers drops the chosen 4-layer template and the inner
  // weight with it. A finish that the new fab doesn't offer, such as OSP at JLCPCB, is kept as
  // null instead of being refused.
  it.each<[ProfilePatch, ProfilePatch, ProfilePatch]>([
    [{}, { quantity: 5 }, { quantity: 5 }],
    [{ quantity: 5 }, { quantity: null }, {}],
    [{ quantity: 5 }, { assembly: { sides: "both" } }, { quantity: 5, assembly: { sides: "both" } }],
    // A template says which fab and how many layers; another of these takes it back.
    [{}, { stackup: "JLC04161H-7628" }, { fab: "jlcpcb", layers: 4, stackup: "JLC04161H-7628" }],
    [{ stackup: "JLC04161H-7628", innerOz: 1 }, { layers: 2 }, { layers: 2 }],
    [{ fab: "generic", finish: "osp" }, { fab: "jlcpcb" }, { fab: "jlcpcb", finish: null }],
  ])("keeps of %j and the change %j what was chosen, and nothing of the board’s", (chosen, patch, kept) => {
    expect(changeChoices({ board, panelAssembly: null }, chosen, patch)).toEqual(kept);
  });

  it("follows a changed board in all that nobody has chosen, and a profile saved whole in nothing", () => {
    // Differs from the shared board in layers, finish and sides: one part on the top and one on
    // the bottom make the assembly "both".
    const now = boardOf(
      { ...stackup("JLC06161H-3313"), finish: "HAL lead-free" },
      { top: 1, bottom: 1, smd: 2, tht: 0 },
    );
    const follow = (chosen: ProfilePatch, own = now) => chosenProfile({ board: own, panelAssembly: null }, chosen);
    const { profile: followed, sources } = follow({ quantity: 5, outerOz: 2 });
    expect(followed).toMatchObject({ layers: 6, finish: "hasl-lead-free", assembly: { sides: "both" }, outerOz: 2 });
    // Only what was chosen may be labelled as coming from the profile. A followed value under that
    // label would look like somebody's decision.
    expect(sources.flatMap(({ field, from }) => (from === "profile" ? field : []))).toEqual(["outerOz", "quantity"]);
    // A whole profile has a choice in every field, so nothing is left for the board to fill in,
    // although this one has six layers and another finish.
    expect(follow(profile).profile).toEqual(profile);
    // What is not chosen is worked out from the choices before the board: two layers of 0.8 mm
    // give JLC0208, not the template of the 6-layer board.
    expect(follow({ fab: "jlcpcb", layers: 2, thickness: 0.8 }).profile).toMatchObject({
      stackup: "JLC0208",
      innerOz: null,
    });
    // The board no longer names the fab that offered this.
    const plain = boardOf(stackup("JLC04161H-7628"));
    // This board has the default stackup, so its fab is the generic one, which has no economic
    // assembly. A stored choice that no longer fits gives way to "standard"; the same pair given
    // as a change is refused with an error.
    expect(follow({ assembly: { type: "economic" } }, plain).profile).toMatchObject({
      fab: "generic",
      assembly: { type: "standard" },
    });
  });

  it("compares the dielectric of two layers with the fab’s only where impedance hangs on it", () => {
    // Two-layer board with one dielectric of 1.51 mm, which is not what the template has. The same
    // profile is checked twice and only its impedance flag differs.
    const own = boardOf(stackup("JLC0216", { thickness: 1.51 }));
    const two = applyProfilePatch({ ...profile, fab: "generic", layers: 2 }, { fab: "jlcpcb", impedance: false }, own);
    expect(two.stackup).toBe("JLC0216");
    const said = (impedance: boolean) =>
      profileFindings({ ...two, impedance }, own).filter(({ text }) => text.includes("stackup differs"));
    expect([said(false).length, said(true).length]).toEqual([0, 1]);
  });

  // The patches are applied to a JLCPCB profile of four layers, which is why JLC0216 is refused
  // for its two. A value outside the schema is reported under the field's name, hence the bare
  // "layers: ".
  it.each([
    [{ fab: "acme" }, "No fab acme. Fabs: generic, jlcpcb."],
    [{ layers: 40 }, "layers: "],
    [{ stackup: "JLC0216" }, "JLC0216 is a 2-layer stackup; the profile has 4 layers."],
    [{ fab: "generic", stackup: "X" }, "Generic has no stackup templates in Vesk’s data: stackup null."],
    [{ finish: "osp" }, "OSP is not a JLCPCB finish: HASL (with lead), Lead-free HASL, ENIG."],
    [{ fab: "generic", assembly: { type: "economic" } }, "Generic has no economic assembly: none, standard."],
  ])("refuses %j", (patch, sentence) => expect(() => applyProfilePatch(profile, patch)).toThrow(sentence));

  // The short texts are compared in order and in full, so an extra finding fails a row as much as
  // a missing one. Changes go in by spreading, past applyProfilePatch, so contradictory profiles
  // can be checked at all: two layers with a 1.2 mm template at 1.6 mm. The board has parts on its
  // top alone, which is what the last row trips over.
  it.each<[Partial<FabProfile>, string[]]>([
    [{}, []],
    [{ layers: 2, stackup: "JLC0212" }, ["Layers 2 ≠ board 4", "No impedance control (4–32 L)", "JLC0212 1.2 ≠ 1.6"]],
    [
      { stackup: "JLC04161H-7628", thickness: 2 },
      ["Thickness 2 ≠ stackup 1.5642", "Board’s stackup is JLC04161H-3313", "JLC04161H-7628 1.6 ≠ 2"],
    ],
    [{ innerOz: 1 }, ["JLC04161H-3313 inner 0.5 oz ≠ 1"]],
    [{ finish: "hasl", impedance: false }, ["Impedance control not ordered", "Finish HASL (with lead) ≠ board ENIG"]],
    [{ assembly: { type: "economic", sides: "both" } }, ["Economic PCBA: one side only"]],
    [{ assembly: { type: "standard", sides: "bottom" } }, ["Top parts, bottom-only assembly"]],
  ])("is checked against the board and the fab: %j", (change, shorts) => {
    expect(profileFindings({ ...profile, ...change }, board).flatMap(({ short }) => short ?? [])).toEqual(shorts);
  });

  it("says which layers have another weight than the order, which has one for the inner and one for the outer", () => {
    // Puts one copper thickness in mm per layer on a 6-layer board, the first and last being the
    // outer ones. The result is the texts for the order, followed by the findings about copper.
    // The generic fab is given so that the seeded weights come from the board.
    const said = (copper: number[], change: Partial<FabProfile> = {}) => {
      const board = boardOf(stackup("JLC06161H-3313"));
      board.stackup!.copper = copper;
      const profile = { ...seedProfile({ board, panelAssembly: null }, GENERIC).profile, ...change };
      const shorts = profileFindings(profile, board).flatMap(({ short = "" }) => (/copper/.test(short) ? short : []));
      return [copperTexts(profile, board), ...shorts];
    };
    expect(said([0.035, 0.035, 0.035, 0.035, 0.035, 0.035])).toEqual([{ outer: "1 oz", inner: "1 oz" }]);
    // L2 and L5 have 0.5 oz, L3 and L4 have 1 oz. Two against two goes to 0.5 oz, and the others
    // are named as exceptions.
    expect(said([0.035, 0.018, 0.035, 0.035, 0.018, 0.035])).toEqual([
      { outer: "1 oz", inner: "0.5 oz, but L3 and L4 1 oz" },
      "Inner copper not all 0.5 oz: L3 1 oz, L4 1 oz",
    ]);
    // Weights are rounded before they are compared: 0.06 mm is about 1.7 oz and counts as 2, so L4
    // agrees with L2 and is not named. The outer layers are one against one, and the first
    // decides.
    expect(said([0.035, 0.07, 0.105, 0.06, 0.14, 0.07])).toEqual([
      { outer: "1 oz, but L6 2 oz", inner: "2 oz, but L3 3 oz, L5 4 oz" },
      "Outer copper not all 1 oz: L6 2 oz",
      "Inner copper not all 2 oz: L3 3 oz, L5 4 oz",
    ]);
    // Both outer layers agree on 2 oz, so no layer is an exception; it is the order's 1 oz that
    // differs from the board. The texts give the weight of the order.
    expect(said([0.07, 0.035, 0.035, 0.035, 0.035, 0.07], { outerOz: 1 })).toEqual([
      { outer: "1 oz", inner: "1 oz" },
      "Outer copper 1 oz ≠ board 2",
    ]);
  });

  it("names no template for another thickness than the board's, and the nearest by what impedance goes by", () => {
    // The gaps stay close to those of the 3313 template, but the board is 1.2 mm thick. The match
    // still names that 1.6 mm template, and the profile must not take it over, or the order would
    // ask for the wrong thickness.
    const thin = stackup("JLC04161H-3313");
    for (const [i, thickness] of [0.1, 0.84, 0.1].entries()) thin.gaps[i]!.thickness = thickness;
    const board = { ...boardOf(thin), thickness: 1.2 };
    expect(board.match?.template).toBe("JLC04161H-3313");
    const { profile, sources } = seedProfile({ board, panelAssembly: null }, JLC);
    expect(profile).toMatchObject({ thickness: 1.2, stackup: null });
    expect(sources.find(({ field }) => field === "stackup")).toEqual({
      field: "stackup",
      from: "default",
      text: "No JLCPCB template of 1.2 mm for 4 layers",
    });
    // A missing stackup is mentioned either way. It becomes a warning of its own when impedance
    // control is ordered, as there is then no dielectric to hold the impedance to.
    const said = (impedance: boolean) => profileFindings({ ...profile, impedance }, board);
    expect(said(false).map(({ text }) => text)).toContain(
      "No stackup chosen: JLCPCB’s form offers its default (none listed).",
    );
    const unheld = expect.objectContaining({ severity: "warning", short: "Impedance control without a stackup" });
    expect([said(false), said(true)]).toEqual([expect.not.arrayContaining([unheld]), expect.arrayContaining([unheld])]);
    const generic = seedProfile({ board, panelAssembly: null }, GENERIC).profile;
    // Choosing the fab later must end where seeding with it did: no template, and the board's
    // thickness kept.
    expect(applyProfilePatch(generic, { fab: "jlcpcb" }, board)).toMatchObject({ thickness: 1.2, stackup: null });
  });

  // The pads are 4 mm long around the footprint's y. On the 40 mm board those of BUS1 at 37 reach
  // from 35 to 39, within 1 mm of the edge, and count as contacts there. The same pads of TP1 at
  // 20 end at 22, far inside, and must not be named.
  it("asks for gold fingers where contacts end at the edge, not further inside, bevelled as the setup says", () => {
    const pads = [1, 2, 3, 4].map((x) => `(pad "${x}" connect rect (at ${x} 0) (size 0.7 4) (layers "F.Cu" "F.Mask"))`);
    const contacts = (ref: string, y: number) =>
      `(footprint "L:C" (layer "F.Cu") (at 10 ${y}) (property "Reference" "${ref}") ${pads.join(" ")})`;
    const card = (
      setup: string,
    ) => `(kicad_pcb (layers (0 "F.Cu" signal) (2 "B.Cu" signal) (25 "Edge.Cuts" user)) ${setup}
      (gr_rect (start 0 0) (end 40 40) (layer "Edge.Cuts")) ${contacts("BUS1", 37)} ${contacts("TP1", 20)})`;
    const asked = (finish: FabProfile["finish"], setup = "") =>
      profileFindings({ ...profile, finish }, boardFab(new BoardFile("card.kicad_pcb", card(setup)))).flatMap(
        ({ text }) => (text.includes("gold fingers") ? text : []),
      );
    const asks = "BUS1: contacts on the board’s edge. Order gold fingers, and a bevel if the socket asks for one.";
    expect([asked("enig"), asked("hasl")]).toEqual([[asks], [`${asks} HASL (with lead) wears off in a socket.`]]);
    expect(asked("enig", "(setup (stackup (edge_connector bevelled)))")).toEqual([
      "BUS1: contacts on the board’s edge. Order gold fingers, with the bevel that the board’s setup asks for.",
    ]);
  });

  // The hole has a radius of 0.3 mm and the board ends at x = 40. Centred at 40 or 39.9 it is cut
  // by the edge, so it is a half hole; at 39 it ends at 39.3 and is an ordinary one.
  it("knows the colours and the plated edge that the board's setup names, and half holes on its edge", () => {
    const asked = (x: number, top = "", bottom = top) => {
      const masks = [top, bottom].map((colour) => `(layer "Mask" (type "Solder Mask") ${colour})`);
      // Silkscreen colour and edge plating are put in only where the two masks differ, so one call
      // covers them and the others show that both stay undefined when not named.
      if (top !== bottom) masks.push('(layer "F.SilkS" (type "Top Silk Screen") (color "Black")) (edge_plating yes)');
      const pad = `(pad "1" thru_hole circle (at 0 0) (size 1 1) (drill 0.6) (layers "*.Cu"))`;
      const text = `(kicad_pcb (layers (0 "F.Cu" signal) (25 "Edge.Cuts" user)) (setup (stackup ${masks.join(" ")}))
        (gr_rect (start 0 0) (end 40 40) (layer "Edge.Cuts"))
        (footprint "L:J" (layer "F.Cu") (at ${x} 20) (property "Reference" "J1") ${pad}))`;
      const { mask, silkscreen, castellated, platedEdge } = boardFab(new BoardFile("a.kicad_pcb", text));
      return [mask, castellated, platedEdge, ...(silkscreen ? [silkscreen] : [])];
    };
    const [blue, red] = ['(color "Blue")', '(color "Red")'];
    expect([asked(40, blue), asked(39.9), asked(39), asked(39, red, blue)]).toEqual([
      ["Blue", true, undefined],
      [undefined, true, undefined],
      [undefined, undefined, undefined],
      ["Red on the top, Blue on the bottom", undefined, true, "Black"],
    ]);
  });

  it("names vias that don't go through the board or are filled, as the board's setup says for those that don't", () => {
    // Builds a 4-layer board in which In1.Cu is L2. Through vias that aren't filled give undefined
    // rather than an empty list.
    const vias = (setup: string, ...forms: string[]) => {
      const layers = '(0 "F.Cu" signal) (4 "In1.Cu" power "PWR") (6 "In2.Cu" signal) (2 "B.Cu" signal)';
      const all = forms.map((form) => `(via (at 1 1) (size 0.6) (drill 0.3) ${form})`);
      return boardFab(new BoardFile("a.kicad_pcb", `(kicad_pcb (layers ${layers}) ${setup} ${all.join(" ")})`)).vias;
    };
    const through = '(layers "F.Cu" "B.Cu")';
    // Layers named in either order are the same span, so two vias count from L1 to L2. In the last
    // case the setup fills vias: the one that says nothing and the one with "none" take that over,
    // while "no" overrules it, which makes 2 filled.
    expect([
      vias("(setup (filling no))", through, through),
      vias("", '(layers "In1.Cu" "F.Cu")', `${through} (filling yes) (capping yes)`, '(layers "F.Cu" "In1.Cu")'),
      vias("(setup (filling yes))", through, `${through} (filling none)`, `${through} (filling no)`),
    ]).toEqual([undefined, ["2 only from L1 to L2", "1 filled and capped"], ["2 filled"]]);
  });

  it("says that a design's variants are not what the order files hold", () => {
    // Variants matter through the parts that are mounted, so the remark is expected with assembly
    // and not with "none".
    const said = (form: string, type: FabProfile["assembly"]["type"] = "standard") => {
      const board = boardFab(new BoardFile("a.kicad_pcb", `(kicad_pcb (layers (0 "F.Cu" signal)) ${form})`));
      const { assembly } = profile;
      const found = profileFindings({ ...profile, assembly: { ...assembly, type } }, board);
      return found.flatMap(({ short = "" }) => (short.includes("variant") ? short : []));
    };
    const two = '(variants (variant (name "Lite")) (variant (name "Pro")))';
    expect([said(""), said(two, "none"), said(two)]).toEqual([[], [], ["Default variant, not Lite, Pro"]]);
  });

  it("says beforehand which parts the fab could not buy", () => {
    // One Map of fields is shared by the three parts here. That is why the last check gives each
    // part a new one instead of changing it.
    const part = { fields: new Map([["MPN", "X"]]), value: "", footprint: "", out: undefined };
    const parts = [
      { ...part, ref: "R2" },
      { ...part, ref: "R1" },
      { ...part, ref: "LOGO", out: "no part" as const },
    ];
    // There is no board, so the findings about parts rest on withoutNumber, which is asked for the
    // same fab as the profile names.
    const said = (type: FabProfile["assembly"]["type"], fab: Fab) =>
      profileFindings(
        { ...profile, fab: fab.id, assembly: { type, sides: "top" } },
        null,
        [],
        withoutNumber(parts, fab),
      )
        .filter(({ text }) => text.includes("left off"))
        .map(({ severity, text, short }) => [severity, text, short]);
    // R2 comes before R1 in the input, and the text has them sorted. LOGO is marked as no part, so
    // two parts are counted, not three.
    expect(said("economic", JLC)).toEqual([
      [
        "error",
        "JLCPCB assembles parts by their LCSC number: 2 parts without one on the board would be left off (R1, R2). Add an LCSC field to each, or put them on the leave-off list. A part’s “Replace…” › “Another value or part number” sets the field on the board, too. 2 of them have an MPN: LCSC’s catalogue finds the number by it, and fabs that buy by MPN (Generic in the profile) need none.",
        "No LCSC: R1, R2",
      ],
    ]);
    expect([said("none", JLC), said("standard", GENERIC)]).toEqual([[], []]);
    // Now no part has an MPN, and R1 has an LCSC number under another field name. The generic fab
    // misses both parts, but can point out that JLCPCB could buy one of them.
    for (const part of parts) part.fields = new Map(part.ref === "R1" ? [["JLCPCB Part #", "C1"]] : []);
    expect(said("standard", GENERIC)[0]![1]).toMatch(
      /too\. 1 of them has an LCSC number, by which JLCPCB buys: choose that as the fab in the profile, if it is to make/,
    );
  });
});

describe("the settings files", () => {
  it("fab.json keeps what a write does not concern, and no folder that is the fab's own", async () => {
    // The entries of the wrong type, 2 and "90", are left out on reading while their neighbours
    // stay.
    const outputs = { leaveOff: ["R1", 2], rotations: { A: 90, B: "90" }, folder: { panel: "out" } };
    const root = project({ "fab.json": { mine: true, profile: { layers: 40 }, outputs } });
    const read = await readFabSettings(root, JLC);
    expect(read).toEqual({
      version: 1,
      outputs: { leaveOff: ["R1"], rotations: { A: 90 }, folder: { board: "jlcpcb", panel: "out" } },
    });
    // What was read has no profile, as 40 layers are not valid. Writing it back must still leave
    // the file's own profile and unknown keys alone.
    await writeFabSettings(root, read, JLC);
    expect(JSON.parse(readFileSync(join(root, ".gavrovesk/fab.json"), "utf8"))).toMatchObject({
      mine: true,
      profile: { layers: 40 },
    });
    // Read without a fab, the board's folder is "fab". Had the write stored "jlcpcb", which was
    // just that fab's default, the folder would stay behind after a change of fab.
    expect((await readFabSettings(root)).outputs.folder).toEqual({ board: "fab", panel: "out" });
  });

  // These changes all end in one fab.json. Unless they wait for one another, two of them start
  // from the same old content and the later write drops the earlier one's field.
  it("twenty changes at once lose no field", async () => {
    const { hub, projectId } = await stage({ watch: false });
    const ask = (method: string, patch?: object) => handlers(hub).get(method)!({ projectId, patch }, {});
    // Blanks, the empty entry and the repeated R2 are cleaned away, and the sort goes by number:
    // R2 before R10.
    const outputs = [
      { leaveOff: [" R10", "R2", "", "R2"] },
      { rotations: { A: 90 } },
      { folder: { board: "a" } },
      { folder: { panel: "b" } },
    ];
    const fields = [
      { quantity: 5 },
      { finish: "enig" },
      { outerOz: 2 },
      { impedance: true },
      { thickness: 1 },
      { layers: 4 },
    ];
    const changes = [
      ...outputs.map((patch) => () => ask("fab.set", patch)),
      ...fields.map((patch) => () => ask("fab.setProfile", patch)),
    ];
    // The ten changes are sent twice and started together, so a repeated change must leave the
    // same result as a single one.
    await Promise.all([...changes, ...changes].map((change) => change()));
    expect(await ask("fab.get")).toMatchObject({
      profile: Object.assign({}, ...fields),
      outputs: { leaveOff: ["R2", "R10"], rotations: { A: 90 }, folder: { board: "a", panel: "b" } },
    });
    // Reading the file skips what is malformed, but a request with it is refused, so the caller
    // learns of it.
    await expect(ask("fab.set", { leaveOff: "R1" })).rejects.toThrow("leaveOff: ");
  });

  it("fab.json and panel.json hold no value of the board’s, and Reset leaves no choice", async () => {
    const { hub, projectId, root } = await stage({ watch: false });
    const ask = (method: string, params: object) => handlers(hub).get(method)!({ projectId, ...params }, {});
    const file = (name: string) => JSON.parse(readFileSync(join(root, ".gavrovesk", name), "utf8"));
    await ask("fab.setProfile", { patch: { quantity: 5 } });
    expect(file("fab.json")).toEqual({ version: 1, profile: { quantity: 5 } });
    // Assembly is a choice of the profile even when set through the panel, so it lands in
    // fab.json. The rows do not, which the exact comparison shows.
    await ask("panel.set", { patch: { assembly: "none", layout: { rows: 3 } } });
    expect(file("fab.json").profile).toEqual({ quantity: 5, assembly: { type: "none" } });
    const reset = await ask("fab.setProfile", { reset: true });
    expect(reset).toMatchObject({ seeded: true, profile: { quantity: null, assembly: { type: "standard" } } });
    // Reset takes the profile out of fab.json altogether. If panel.json still held the assembly,
    // the next seeding would bring "none" back.
    expect([file("fab.json"), file("panel.json").settings.assembly]).toEqual([{ version: 1 }, undefined]);
  });

  it("a part on the leave-off list lacks no number", async () => {
    const { hub, projectId, root } = await stage({ watch: false });
    const ask = (method: string, patch?: object) => handlers(hub).get(method)!({ projectId, patch }, {});
    // No part has a number field. R1 will be left off by choice, TP1 is kept out by its own
    // attributes, and so R2 is the one that lacks something.
    const part = (ref: string, kept = "") =>
      `(footprint "L:R" (layer "F.Cu") (at 0 0) (attr through_hole${kept}) (property "Reference" "${ref}"))`;
    const parts = `${part("R1")} ${part("R2")} ${part("TP1", " exclude_from_pos_files exclude_from_bom")}`;
    const layers = '(layers (0 "F.Cu" signal) (2 "B.Cu" signal))';
    writeFileSync(join(root, "amp.kicad_pcb"), `(kicad_pcb (version 20260206) ${layers} ${parts})`);
    await ask("fab.setProfile", { fab: "jlcpcb", assembly: { type: "standard" } });
    await ask("fab.set", { leaveOff: ["R1"] });
    const { findings } = (await ask("fab.profile")) as ProfileStatus;
    expect(findings.map(({ text }) => text)).toContainEqual(expect.stringMatching(/: 1 part without one .*\(R2\)/));
    const { missing } = await (await hub.fab()).notes(projectId, "board");
    expect(missing.map(({ short }) => short)).toContain("No LCSC: R2");

    // The fab buys R2 by its LCSC number alone; R1, and all of a bare board's, whoever mounts it.
    const sourced = async () => {
      // The callback says which kind of number a supplier has, and the result lists the parts that
      // count as sourced if just that kind is found.
      const isSourced = await sourcing(hub, projectId);
      const having = (number: string) => ["R1", "R2"].filter((ref) => isSourced(ref, (one) => one === number));
      return ["MPN", "LCSC", "Mouser"].map((number) => having(number).join(" "));
    };
    expect(await sourced()).toEqual(["R1", "R1 R2", "R1"]);
    await ask("fab.setProfile", { assembly: { type: "none" } });
    expect(await sourced()).toEqual(["R1 R2", "R1 R2", "R1 R2"]);
    const isSourced = await sourcing(hub, projectId);
    // For TP1, which is not in the BOM, a number not found gives null instead of false: nothing is
    // missing. A number found still gives true.
    expect([false, true].map((isNumbered) => isSourced("TP1", () => isNumbered))).toEqual([null, true]);
  });

  it("a layout plan that can't be read is no plan without impedances", async () => {
    const { hub, projectId, root } = await stage({ watch: false });
    const todos = async () => (await (await hub.fab()).notes(projectId, "board")).missing.map(({ short }) => short);
    expect(await todos()).not.toContain("Controlled lines unknown");
    mkdirSync(join(root, ".gavrovesk"), { recursive: true });
    // A lone brace is not valid JSON. Taking it for a project without a plan would hide that there
    // may be controlled lines, so the note has to appear.
    writeFileSync(join(root, ".gavrovesk/layout.json"), "{");
    expect(await todos()).toContain("Controlled lines unknown");
  });

  it("an antenna in the board's copper is to be analyzed before ordering, and so is each setup to be run", async () => {
    const { hub, projectId, root } = await stage({ watch: false });
    // A copper shape in the footprint, 15 mm long, beside a single pad on the net ANT: this is
    // what gets AE1 noticed as an antenna.
    const arm = '(fp_poly (pts (xy 0 0) (xy 15 0) (xy 15 4)) (layer "F.Cu") (fill yes))';
    const pad = '(pad "1" smd rect (at 0 0) (size 0.5 0.5) (layers "F.Cu") (net 1 "ANT"))';
    const part = `(footprint "L:IFA" (layer "F.Cu") (at 9 9) (property "Reference" "AE1") ${pad} ${arm})`;
    const layers = '(layers (0 "F.Cu" signal) (2 "B.Cu" signal))';
    writeFileSync(join(root, "amp.kicad_pcb"), `(kicad_pcb (version 20241229) ${layers} (net 1 "ANT") ${part})`);
    const known = async () => {
      const { missing } = await (await hub.fab()).notes(projectId, "board");
      return missing.flatMap(({ short }) => (/^(?:No antenna|To run)/.test(short ?? "") ? short : []));
    };
    // Something is already to be run before any setup is added, so the test asks that TH-1 isn't
    // in that text, not that the text is missing.
    expect(await known()).toEqual(["No antenna analysis: AE1", expect.not.stringContaining("TH-1")]);
    const band = { name: "ISM", start: 2.4e9, stop: 2.4835e9 };
    const ops = [
      { op: "add", rf: { name: "BLE", kind: "antenna", footprint: "AE1", bands: [band] } },
      // A source of the schematic's may drive it, which can't be read here.
      { op: "add", bench: { name: "Bench 1", probes: ["V(ANT)"], analysis: { kind: "op" } } },
      // Nobody has set this up so that it could run.
      { op: "add", rf: { name: "Feed 2", kind: "feed", net: "ANT" } },
      { op: "add", thermal: { name: "Full load", ambient: 40, air: "still", power: [{ ref: "U1", watts: 1 }] } },
    ];
    expect(await handlers(hub).get("sim.edit")!({ projectId, ops }, {})).toMatchObject({ ok: true });
    const { analyses, unrun } = await designFindings(hub, projectId);
    // Three setups count as not run. The bench is among them although its source can't be read,
    // whereas "Feed 2", which is not ready to run, is left out.
    expect([analyses, unrun.map(({ setupId }) => setupId)]).toEqual([[], ["SB-1", "RF-1", "TH-1"]]);
    // Once a setup covers the antenna, the remark names the setup, RF-1, in place of the part.
    expect(await known()).toEqual(["No antenna analysis: RF-1", expect.stringContaining("To run: ")]);
  });

  it("a panel's defaults reach the fab's least size, and a cut brings its spacing and tabs", () => {
    const grid = (width: number, height: number, fab = JLC) => {
      const { rows, cols } = defaultSettings({ width, height }, fab).layout;
      return `${rows}×${cols}`;
    };
    // Written as rows×columns. The smaller the board, the more copies it takes: 5 × 5 mm gets
    // 9×10, 100 × 80 mm gets 2×1. The same 30 × 20 mm board gets 3×3 at JLCPCB and 2×1 at the
    // generic fab, so the least size is the fab's.
    expect([grid(30, 20), grid(100, 80), grid(5, 5), grid(30, 20, GENERIC)]).toEqual(["3×3", "2×1", "9×10", "2×1"]);
    const settings = defaultSettings(null, JLC);
    // V-cuts run straight from board to board, so the spacing goes to 0 and the tabs to "full";
    // rows are untouched. A spacing named in the same patch wins over this, as the next check
    // shows.
    expect(applyPatch(settings, { cuts: { type: "vcut" } })).toMatchObject({
      layout: { spacing: 0, rows: 2 },
      tabs: { type: "full" },
    });
    expect(applyPatch(settings, { cuts: { type: "vcut" }, layout: { spacing: 3 } }).layout.spacing).toBe(3);
    expect(() => applyPatch(settings, { name: "a b" })).toThrow("letters, digits and _ . + - only");
  });

  it("a panel's spacing, tabs and rail gap come back with the kind of cut that they were set for", async () => {
    const { hub, projectId } = await stage({ watch: false });
    const panels = await hub.panels();
    // Returns the three values that belong to a kind of cut, after the change was saved. With
    // replace, the patch stands in place of the earlier settings.
    const set = async (patch: PanelPatch, replace = false) => {
      const { layout, tabs, rails } = (await panels.set(projectId, patch, { replace })).settings;
      return [layout.spacing, tabs.type, rails.gap];
    };
    const chosen = [3, "fixed", 4];
    expect(await set({ layout: { spacing: 3 }, tabs: { type: "fixed" }, rails: { gap: 4 } })).toEqual(chosen);
    expect(await set({ cuts: { type: "vcut" } })).toEqual([0, "full", null]);
    // This gap of 1 is set while V-cuts are chosen and belongs to them. Going back to mousebites
    // brings 3, "fixed" and 4 again, and the next V-cut finds its gap of 1 still there.
    expect(await set({ layout: { rows: 3 }, rails: { gap: 1 } })).toEqual([0, "full", 1]);
    expect(await set({ cuts: { type: "mousebites" } })).toEqual(chosen);
    expect(await set({ cuts: { type: "vcut" }, layout: { spacing: 1 } })).toEqual([1, "full", 1]);
    // Replacing by nothing also forgets what was kept for the other kind of cut, so V-cuts start
    // from their defaults again.
    await set({}, true);
    expect(await set({ cuts: { type: "vcut" } })).toEqual([0, "full", null]);
  });

  // Settings and the saved record are judged apart. A saved record whose files are no list is
  // dropped without harm to the settings, and 25 rows put the settings back to the defaults
  // without losing the record. A file that holds a list instead of an object counts as empty.
  it.each([
    [
      { settings: { layout: { rows: 4 } }, saved: { files: "a" } },
      { defaults: false, settings: { layout: { rows: 4, cols: 2 } }, saved: null },
    ],
    [
      { settings: { layout: { rows: 25 } }, saved: { files: ["a"] } },
      { defaults: true, saved: { files: ["a"] } },
    ],
    [[], { defaults: true, saved: null }],
  ])("panel.json always reads as something usable: %j", async (file, read) => {
    expect(await readPanelFile(project({ "panel.json": file }), null, JLC)).toMatchObject(read);
  });
});
