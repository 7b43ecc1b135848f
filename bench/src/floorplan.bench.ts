// A first plan for the large board, whose text and netlist are read already: its models, and a
// floorplan for half of its blocks.
import { placementFacts } from "@gavrovesk/hub/layout/checks";
import { floorInputFrom, modelFrom } from "@gavrovesk/hub/layout/checks/floor";
import { classProposal } from "@gavrovesk/hub/layout/context";
import { proposeFloorplan } from "@gavrovesk/hub/layout/floorplan";
import { emptyLayout } from "@gavrovesk/hub/layout/model";
import type { Row } from "./bench.js";
import { withProject } from "./hub.js";

export const rows = (on = "vme-wren"): Promise<Row[]> =>
  withProject(on, async (hub, projectId) => {
    const facts = await hub.walk().facts(projectId);
    const board = facts.board!;
    // The files are parsed when they are first asked for.
    board.footprints().map(({ pads }) => pads);
    // Read only for the parsing that it sets off.
    void facts.schematic;
    const layout = emptyLayout();

    // Timed by hand and once, since this is about a first plan, and the results are needed further
    // down.
    const start = performance.now();
    const classes = classProposal(facts, layout);
    const model = modelFrom(facts, layout, classes)!;
    const modelled = performance.now() - start;

    // Lies between the two measurements, so neither row includes preparing the input.
    const input = floorInputFrom(board, model, layout, placementFacts(facts, layout, classes));
    // Takes the parts of every second block: of five blocks, those at 0, 2 and 4. They count as
    // not on the board and so have to be given a place, while the other parts stay as they are.
    // The changed parts are copies, which leaves `input` untouched.
    const moved = new Set(model.blocks.flatMap(({ refs }, i) => (i % 2 === 0 ? refs : [])));
    const parts = new Map(
      [...input.parts].map(([ref, part]) => [ref, moved.has(ref) ? { ...part, onBoard: false } : part]),
    );
    const asked = performance.now();
    const { regions, unplaced } = proposeFloorplan({ ...input, parts });
    return [
      {
        what: `classes, topology, roles, decoupling and ${model.blocks.length} blocks`,
        on,
        ours: modelled,
        under: 2000,
      },
      {
        what: `a floorplan for half of them: ${regions.length} regions, no room for ${unplaced.length}`,
        on,
        ours: performance.now() - asked,
        under: 15_000,
      },
    ];
  });
