/*
 * Checks what a board keeps and what it takes back when an Undo or Redo changes the design around
 * it. Each test builds small boards as text, pairs them with a netlist as the state now and the
 * state to go to, and hands both to `broughtAlong`. The result is either `null`, when the board
 * needs nothing brought along, or a text in which references and nets have been carried over.
 * Parts are matched through paths such as `/s0`, which the board and netlist builders number
 * alike.
 */
import { broughtAlong } from "@gavrovesk/hub/hub/restore/along";
import { BoardFile } from "@gavrovesk/kicad/board";
import type { Netlist } from "@gavrovesk/protocol/kicad/reports";
import { expect, it } from "vitest";

/** Two parts, by the references of their symbols. */
const board = (...refs: string[]) =>
  `(kicad_pcb (version 20241229) (generator "pcbnew") (layers (0 "F.Cu" signal)) ${refs
    .map(
      (ref, i) => `(footprint "L:R" (layer "F.Cu") (uuid "f${i}") (at ${i} 0) (path "/s${i}")
        (property "Reference" "${ref}" (at 0 0 0) (layer "F.SilkS") (uuid "r${i}"))
        (property "Value" "1k" (at 0 0 0) (layer "F.Fab") (uuid "v${i}")))`,
    )
    .join("\n")})`;
/**
 * A part's place in the list gives its path, so `netlist("R2", "R1")` means that the symbol `/s0`
 * is called R2.
 */
const netlist = (...refs: string[]) =>
  ({
    parts: refs.map((ref, i) => ({ ref, value: "1k", footprint: "L:R", path: `/s${i}`, fields: {} })),
    nets: [],
  }) as unknown as Netlist;

it.each([
  ["follow the schematic's where they were its", ["R2", "R1"], ["R2", "R1"], ["R1", "R2"]],
  ["stay where somebody has them otherwise on the board", ["R7", "R8"], ["R2", "R1"], ["R7", "R8"]],
])("after an Undo a board's references %s", (_, on, now, left) => {
  // The board text is the same in both states; only the netlist goes from `now` back to R1, R2. In
  // the first case the board shows R2, R1 as the schematic does now, so it follows. In the second,
  // R7 and R8 came from neither netlist and stay.
  const text = board(...on);
  const brought = broughtAlong(
    "a.kicad_pcb",
    { board: text, netlist: netlist(...now) },
    { board: text, netlist: netlist("R1", "R2") },
    board("R1", "R2"),
  );
  // Without a result the board stays as it was, so its own text is read then.
  const refs = new BoardFile("a.kicad_pcb", brought?.text ?? text).footprints().map(({ reference }) => reference);
  expect(refs).toEqual(left);
});

it("after an Undo a pad that is back on the schematic's net is as it was, also where KiCad 10 would call its pin otherwise", () => {
  // The pattern takes the last three brackets off the board, those of the last property, the
  // footprint and the board. The replacement closes the property, adds the pad inside the
  // footprint and closes the rest again.
  const on = (net: string) =>
    board("Q1")
      .replace("20241229", "20260206")
      .replace(
        /\)\)\)$/,
        `)
		(pad "1" smd rect
			(at 0 0)
			(size 1 1)
			(layers "F.Cu")
			(net "${net}")
			(pinfunction "G")
			(pintype "input")
			(uuid "p0")
		)))`,
      );
  const nodes = [{ ref: "Q1", pin: "1", fn: "G", type: "input" }];
  const drawn = { ...netlist("Q1"), nets: [{ name: "GATE", netClass: null, nodes }] };
  // Both states share a netlist in which the pad is on GATE, but the board to go to has it on
  // DRIVE. Going by that board alone would put the pad on a net that the schematic doesn't have.
  const [now, then] = ["GATE", "DRIVE"].map((net) => ({ board: on(net), netlist: drawn }));
  // The text must equal the present board to the letter, so the pad's other fields, such as its
  // pin function, may not be rewritten on the way.
  expect(broughtAlong("a.kicad_pcb", now!, then!, null, true)).toEqual({
    text: now!.board,
    isNew: true,
    isSame: true,
    kept: ["Q1"],
  });
});

it("after an Undo a board keeps the names that an older KiCad gave its nets", () => {
  // `$&` puts the matched path back in front of the pad, which is needed because the netlist finds
  // the part by it.
  const pad = (net: string) => `$& (pad "1" smd rect (at 0 0) (size 1 1) (layers "F.Cu") (net 1 "${net}"))`;
  const text = board("R1")
    .replace('(path "/s0")', pad("Net-(R1-Pad1)"))
    .replace("signal))", '$& (net 0 "") (net 1 "Net-(R1-Pad1)")');
  // The netlist calls the pad's net `unconnected-(R1-Pad1)`, the board `Net-(R1-Pad1)`. Between
  // the states only the value differs, and the two names for one net must not count as a change to
  // bring along: hence `null`.
  const nets = [{ name: "unconnected-(R1-Pad1)", netClass: null, nodes: [{ ref: "R1", pin: "1" }] }];
  const drawn = { ...netlist("R1"), nets } as unknown as Netlist;
  const now = { board: text.replace('"1k"', '"2k"'), netlist: drawn };
  expect(broughtAlong("a.kicad_pcb", now, { board: text, netlist: drawn }, null, true)).toBeNull();
});

it("what is left out of a Redo keeps its net, and so do the tracks to the parts that stay on it", () => {
  // The first net is the track's, the others are those of the pads of R1 and R2 in turn.
  const on = (...nets: string[]) => {
    const [track, ...pads] = nets.map((net) => `(net ${net === "OLD" ? '1 "OLD"' : '2 "NEW"'})`);
    const parts = pads.reduce(
      (text, net, i) =>
        text.replace(
          `(path "/s${i}")`,
          `$& (pad "1" smd rect (at 0 0) (size 1 1) (layers "F.Cu") ${net} (uuid "p${i}"))`,
        ),
      board("R1", "R2"),
    );
    // The track names its net by number alone: the first six characters of `(net 1 "OLD")` are
    // `(net 1`, and the bracket is added again.
    const segment = `(segment (start 0 0) (end 1 0) (width 0.2) (layer "F.Cu") ${track!.slice(0, 6)}) (uuid "t"))`;
    return parts.replace('(layers (0 "F.Cu" signal))', `$& (net 0 "") (net 1 "OLD") (net 2 "NEW") ${segment}`);
  };
  const nodes = ["R1", "R2"].map((ref) => ({ ref, pin: "1" }));
  const drawn = { ...netlist("R1", "R2"), nets: [{ name: "OLD", netClass: null, nodes }] } as unknown as Netlist;
  // Now everything is on OLD. The other board has the track and R2 on NEW, while R1 stays on OLD,
  // so the track must go back along with R2's pad.
  const [now, then] = [on("OLD", "OLD", "OLD"), on("NEW", "OLD", "NEW")].map((text) => ({
    board: text,
    netlist: drawn,
  }));
  const { text } = broughtAlong("a.kicad_pcb", now!, then!, null, true)!;
  // Not even the declaration of NEW may remain, once nothing uses it.
  expect(text).not.toContain("NEW");
  expect(text).toContain('(net 1) (uuid "t")');
});

it.each([
  ["have exchanged their names", "AABB", "BBAA"],
  ["have each taken the next one's name", "BBCCC", "AABBC"],
])("where nets %s in what is left out of a Redo, they get them back with their tracks", (_, now, then) => {
  // Each letter is the net of one part, which gets a pad and a track on it. Every track is
  // inserted right after the layers, so they stand in reverse: `AABB` reads B B A A for the
  // tracks, then A A B B for the pads.
  const on = (nets: string) =>
    [...nets].reduce(
      (text, net, i) =>
        text
          .replace(`(path "/s${i}")`, `$& (pad "1" smd rect (at 0 0) (size 1 1) (layers "F.Cu") (net "${net}"))`)
          .replace("signal))", `$& (segment (start ${i} 0) (end ${i} 1) (width 0.2) (layer "F.Cu") (net "${net}"))`),
      board(...[...nets].map((_, i) => `R${i}`)).replace("20241229", "20260206"),
    );
  const nodesOn = (name: string) => [...now].flatMap((net, i) => (net === name ? { ref: `R${i}`, pin: "1" } : []));
  const nets = [...new Set(now)].map((name) => ({ name, netClass: null, nodes: nodesOn(name) }));
  const drawn = { ...netlist(...[...now].map((_, i) => `R${i}`)), nets } as unknown as Netlist;
  // From `AABBC` to `BBCCC`, A becomes B and B becomes C. Done one after the other, the parts that
  // had just come to B would be carried on to C, so all names have to change at once.
  const [is, was] = [now, then].map((nets) => ({ board: on(nets), netlist: drawn }));
  const netsIn = (text: string) => [...text.matchAll(/\(net "(\w)"\)/g)].map(([, net]) => net);
  expect(netsIn(broughtAlong("a.kicad_pcb", is!, was!, null, true)!.text)).toEqual(netsIn(is!.board));
});
