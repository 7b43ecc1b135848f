// The Thermal tab: the cases, the board with the picked one's heat map, and its form and result in the drawer.

import type { ThermalCase, ThermalFields } from "@gavrovesk/protocol/sim/document";
import { RangeLegend } from "../../../analysis/RangeLegend.js";
import { useAsk, useClient } from "../../../client.js";
import { NumberField, useKept } from "../../../desk.js";
import { CanvasCorner, EmptyState, Field, Segmented, SelectField, useLayerLabel } from "../../../kit.js";
import { NoBoard } from "../../absent.js";
import {
  type BoardPaneProps,
  RunSteps,
  SetupFields,
  SetupHead,
  SetupList,
  unlessStopped,
  usePaneAction,
  useSimView,
  useSolve,
  useTrouble,
  useUnsaved,
} from "../pane.js";
import { RfBoardView } from "../RfBoardView.js";
import { PowerTable } from "./PowerTable.js";
import { ThermalResultView } from "./ThermalResultView.js";

const AIRS = [
  { value: "still", label: "Still" },
  { value: "fan", label: "Fan" },
] as const;

/**
 * Brings together the list of cases, the board under its heat map and the drawer. The picked case
 * decides which result is asked for, that result gives the layers, and the layer in turn decides
 * which overlay is asked for.
 */
export function ThermalCasesPane(props: BoardPaneProps & { noStackup: boolean }) {
  const { projectId, read, rows, runs, pcb, pcbVersion, edits, edit, report } = props;
  const client = useClient();
  const view = useSimView();
  const [chosenLayer, setChosenLayer] = useKept("heat layer", "");
  // Falls back to the first case when none is picked or the picked one is gone. It is undefined
  // only when there are no cases, and then both questions below are given nothing to ask and the
  // drawer offers a new case.
  const shown = read.doc.thermal.find(({ id }) => id === view.picked.thermal) ?? read.doc.thermal[0];
  const progress = runs.find(({ setupId }) => setupId === shown?.id);
  const solve = useSolve(shown?.id);

  // The version names what the answer hangs on: the document's revision, the board, the run under
  // way and the end of a solve. A change in any of them makes it a different version.
  const judged = useAsk("thermal.result", shown && { projectId, caseId: shown.id }, {
    version: `${read.doc.rev} ${pcbVersion} ${progress?.runId} ${solve.ended}`,
  });
  const result = judged.answer?.result;
  const layerLabel = useLayerLabel();
  const layers = result?.layers.map(({ name }) => name) ?? [];
  // A remembered layer counts only if this result has it; otherwise the first one shows. The
  // remembered name is not overwritten, so it applies again for a case that does have that layer.
  // Without a result there is no layer.
  const layer = layers.includes(chosenLayer) ? chosenLayer : layers[0];
  // Needs a board as well as a case. Its version goes by the result's id, not the document's
  // revision, so an edit that leaves the result in place keeps the overlay's version too.
  const overlay = useAsk("sim.overlay", shown && pcb !== null && { projectId, setupId: shown.id, layer }, {
    version: `${result?.id} ${pcbVersion}`,
  });
  useTrouble(props.trouble, judged, overlay);

  const run = (caseId: string) =>
    solve.run("Solving", () => client.request("thermal.run", { projectId, caseId }).catch(unlessStopped), edits);
  const { unsaved, watch } = useUnsaved(edits);
  // A bench or any part above 0 W is enough. Unsaved input counts as well, because the watts just
  // typed may not have reached the drawn case; without that the button would stay disabled.
  const heated = shown && (unsaved || shown.bench !== null || shown.power.some(({ watts }) => watts > 0));
  // A missing stackup is named before missing power, and only one reason is given at a time. A
  // lone part at 0 W, with no bench and nothing unsaved, gives No power.
  const missing = props.noStackup ? "No stackup" : heated ? undefined : "No power";
  // Without a case no action is published. Any run in the list disables it, also one of another
  // case, while busy looks only at this case's progress and solve.
  usePaneAction(
    props.publish,
    shown
      ? {
          disabled: pcb === null || missing !== undefined || runs.length > 0 || read.invalid !== null,
          title: missing,
          busy: solve.locked || progress !== undefined,
          run: () => run(shown.id),
        }
      : null,
  );

  // Serves clicks in the list and is also handed to edit by add, so that a new case can be picked
  // once it exists.
  const pick = (id: string | undefined) => {
    view.pick("thermal", id);
    props.onPicked();
  };
  // The number comes from the document being edited, so a next.TH of 3 names it Case 3. Only the
  // name is given here.
  const add = () => edit(({ next }) => [{ op: "add", thermal: { name: `Case ${next.TH}` } }], pick);
  // The key is the case's id, so switching cases mounts the form anew and no field state passes
  // from one case to another.
  const setup = shown ? (
    <div key={shown.id} className="scroll stack analysis">
      <SetupHead id={shown.id} name={shown.name} onRemove={() => props.remove(shown.id)} />
      <SetupFields of={shown.id}>
        <CaseFields {...props} shown={shown} />
        {props.stackupLine}
        <PowerTable shown={shown} row={rows.find(({ id }) => id === shown.id)} edit={edit} />
      </SetupFields>
      {progress && (
        <RunSteps progress={progress} onStop={() => client.request("thermal.cancel", { projectId }).catch(report)} />
      )}
      {judged.answer && <ThermalResultView {...judged.answer} />}
    </div>
  ) : (
    <EmptyState c="heat" text="No cases" action={{ label: "New case", disabled: read.invalid !== null, run: add }} />
  );

  // Without a board only the picture is replaced; the list and the drawer stay usable. The layer
  // switch appears only when there are at least two layers to choose from.
  return (
    <div className="stage-body" {...watch}>
      <div className="with-list">
        <SetupList rows={rows} runs={runs} read={read} picked={shown?.id} onPick={pick} onNew={add} />
        <div className="stage-main">
          {pcb === null ? (
            <NoBoard />
          ) : (
            <RfBoardView projectId={projectId} path={pcb} version={pcbVersion} overlay={overlay.answer}>
              {layers.length > 1 && (
                <CanvasCorner at="tl" className="scroll">
                  <Segmented
                    label="Layer"
                    options={layers.map((value) => ({ value, label: layerLabel(value) }))}
                    value={layer ?? null}
                    onChange={setChosenLayer}
                  />
                </CanvasCorner>
              )}
              <RangeLegend overlay={overlay.answer} />
            </RfBoardView>
          )}
        </div>
      </div>
      {props.drawer(setup)}
    </div>
  );
}

function CaseFields({ shown, read, edit }: BoardPaneProps & { shown: ThermalCase }) {
  // Sends just the fields that changed, so edits to different fields of a case don't overwrite
  // each other. The empty bench option is turned into null before it gets here.
  const set = (patch: Partial<ThermalFields>) => edit(() => [{ op: "set", id: shown.id, patch }]);
  const benches = read.doc.benches.map(({ id, name }) => ({ value: id, label: `${id} ${name}` }));
  return (
    <div className="form">
      <NumberField
        label="Ambient"
        unit="°C"
        min={-60}
        max={200}
        value={shown.ambient}
        onChange={(ambient: number) => set({ ambient })}
      />
      <Field label="Air">
        <Segmented label="Air" options={AIRS} value={shown.air} onChange={(air) => air !== shown.air && set({ air })} />
      </Field>
      {benches.length > 0 && (
        <SelectField
          wide
          label="Bench"
          options={[{ value: "", label: "No bench" }, ...benches]}
          value={shown.bench ?? ""}
          onChange={(bench) => set({ bench: bench || null })}
        />
      )}
    </div>
  );
}
