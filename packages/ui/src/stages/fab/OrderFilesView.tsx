// The files for the fab: their settings, the button that writes them, and what the last write came to.

import { changedList } from "@gavrovesk/protocol/lists";
import { leaveOffWord, rotationSourceWord } from "@gavrovesk/protocol/orderfiles";
import { firstFew, plural } from "@gavrovesk/protocol/text";
import type {
  FabRule,
  OrderFilesRequest,
  OrderFilesResult,
  OrderTarget,
  OutputsPatch,
} from "@gavrovesk/protocol/wire/fab";
import type { PanelStatus } from "@gavrovesk/protocol/wire/panel";
import { type MouseEvent, useRef } from "react";
import { useAsk, useClient } from "../../client.js";
import { CommitTextField, useAddition, useKept, useTyped, type Work } from "../../desk.js";
import { ErrorNotice, Icon, IconButton, Segmented, Spinner, TextField } from "../../kit.js";
import { leftOffByReason } from "../../lib/fab/order.js";
import { parseNumber } from "../../lib/numbers.js";
import { splitLinks } from "../../lib/text.js";
import { OrderNotes } from "./OrderNotes.js";
import { FabFindings, FabGroup, Point, Ruled, TermList, WRITING } from "./pieces.js";

/** The checks end one after the other. */
const SETTLE_MS = 300;

interface OrderFilesViewProps {
  projectId: string;
  st: PanelStatus;
  rules: readonly FabRule[];
  work: Work;
  version: string;
  /** The notes tell how the board differs from its schematic. */
  sheetsVersion: string;
  /** They also tell what the design's checks and analyses found, and which of them are to run. */
  findingsVersion: number;
  chatRunning: boolean;
  /**
   * Returns nothing to wait for. The outcome comes back through the notes, whose answer carries
   * the last written files, and through work, whose label hides that older result while a write is
   * running.
   */
  onWrite(request: OrderFilesRequest): void;
}

export function OrderFilesView(props: OrderFilesViewProps) {
  const { projectId, st, rules, work, version, sheetsVersion, findingsVersion, chatRunning, onWrite } = props;
  const client = useClient();
  // Asked apart from the notes and with a shorter version: findings, sheets and chats change the
  // notes but not these settings.
  const settings = useAsk("fab.get", { projectId }, { version });
  // The starting target only. The panel may go out of date while it stays chosen, so the Write
  // button checks panelPossible for itself.
  const [target, setTarget] = useKept("order target", firstTarget(st));
  // Null means that nothing is being typed and the saved folder shows. The text is held apart from
  // the settings, so an answer that arrives during typing does not replace it.
  const { value: typedFolder, set: setTypedFolder } = useTyped<string | null>("order folder", null);
  const notes = useAsk(
    "fab.notes",
    { projectId, target },
    {
      version: `${version} ${sheetsVersion} ${findingsVersion} ${chatRunning}`,
      delayMs: SETTLE_MS,
    },
  );
  const folderField = useRef<HTMLInputElement>(null);
  // This return must stay below all the hooks above, since React needs the same hooks in the same
  // order on each render. While the first answer is awaited, the notice has no error to show.
  if (settings.error || !settings.answer) {
    return (
      <div className="subject">
        <ErrorNotice error={settings.error} />
      </div>
    );
  }

  const { outputs } = settings.answer;
  // A folder of blanks counts as not typed, so the saved one for this target is used instead. The
  // field itself still shows the text as typed.
  const folder = typedFolder?.trim() || outputs.folder[target];
  // Either source is enough: a saved panel that is not stale, or a last build that succeeded and
  // is current. A stale saved panel with a fresh build beside it can therefore still be ordered.
  const panelPossible = Boolean((st.saved && !st.stale) || (st.lastBuild?.ok && st.buildCurrent));
  // Chooses the wording only. Something saved or built means that it is out of date; if there was
  // nothing, or only a failed build, the panel has yet to be built.
  const isOld = st.saved !== null || st.lastBuild?.ok;
  const noPanel = isOld ? "The panel is out of date: build it again first" : "Build the panel first";
  const whyNoPanel = panelPossible ? undefined : noPanel;

  // The answer is put in place at once, so the form does not fall back to the old values while the
  // refresh is under way.
  const set = async (patch: OutputsPatch) => {
    settings.setAnswer(await client.request("fab.set", { projectId, patch }));
    settings.refresh();
  };
  const save = (patch: OutputsPatch) => work.save(() => set(patch));
  // Runs when the field loses focus, and Enter gets here by blurring the field. An unchanged
  // folder needs no request. If the save fails, the typed text stays in the field to be tried
  // again.
  const saveFolder = async () => {
    if (folder !== outputs.folder[target] && !(await save({ folder: { [target]: folder } }))) return;
    // Clears only the text that was just saved. If the user typed on from out/a to out/ab during
    // the save, the current text differs from the one captured here and is kept.
    setTypedFolder((now) => (now === typedFolder ? null : now));
  };
  // These two are sent whole, so they are made from what is saved when their turn comes: an agent adds to them too.
  const saved = async () => (await client.request("fab.get", { projectId })).outputs;
  const saveLeaveOff = (text: string, was: readonly string[]) =>
    work.save(async () => {
      // Applies the difference between an earlier text and the new one to the list as saved now,
      // rather than replacing that list. If R1, R2 became R1, C3 while somebody added U4, the edit
      // is R2 out and C3 in, and U4 is not lost. The reduce below repeats this for each earlier
      // text, starting from the fresh list.
      const laidOver = (theirs: string[], was: string) => changedList(splitLinks(was), splitLinks(text), theirs);
      await set({ leaveOff: was.reduce(laidOver, (await saved()).leaveOff) });
    });
  // Null removes the footprint's correction, and a number sets it. A footprint that already has
  // one gets the new angle, as the map holds one entry for each.
  const saveRotation = (footprint: string, degrees: number | null) =>
    work.save(async () => {
      const rotations = new Map(Object.entries((await saved()).rotations));
      if (degrees === null) rotations.delete(footprint);
      else rotations.set(footprint, degrees);
      await set({ rotations: Object.fromEntries(rotations) });
    });
  /** A folder that is being typed is then not left, and so not saved. */
  const stayInFolder = (event: MouseEvent) => document.activeElement === folderField.current && event.preventDefault();

  // Pressing the mouse on the target switch or on Write would normally take the focus from the
  // folder field and so save it. Preventing that default keeps the focus, and Write sends the
  // typed folder within its own request instead.
  return (
    <>
      <div className="side scroll order-form">
        <FabGroup title="Files for">
          <div className="field wide" onMouseDownCapture={stayInFolder}>
            <Segmented
              label="Files for"
              options={[
                { value: "board", label: "The board" },
                { value: "panel", label: "Its panel", disabled: !panelPossible, title: whyNoPanel },
              ]}
              value={target}
              onChange={(next) => {
                setTarget(next);
                // The typed folder was meant for the target that was just left. Kept, it would be
                // shown and written for the other one.
                setTypedFolder(null);
              }}
            />
          </div>
          <TextField
            ref={folderField}
            wide
            mono
            label="Folder"
            value={typedFolder ?? folder}
            onChange={setTypedFolder}
            onBlur={saveFolder}
            onKeyDown={({ key, currentTarget }) => key === "Enter" && currentTarget.blur()}
          />
        </FabGroup>
        <FabGroup title="Not assembled">
          <CommitTextField wide mono label="Leave off" value={outputs.leaveOff.join(", ")} onChange={saveLeaveOff} />
        </FabGroup>
        <FabGroup title="Rotation corrections">
          {Object.entries(outputs.rotations).map(([footprint, degrees]) => (
            <div key={footprint} className="row wide rotation">
              <span className="mono cut" title={footprint}>
                {footprint}
              </span>
              <span className="end small">{degrees}°</span>
              <IconButton sm c="remove" onClick={() => saveRotation(footprint, null)} />
            </div>
          ))}
          <RotationAddRow onAdd={saveRotation} />
        </FabGroup>
      </div>
      <div className="subject scroll stack">
        <div className="row">
          <button
            type="button"
            className="button primary"
            title={target === "panel" ? whyNoPanel : undefined}
            disabled={work.locked || (target === "panel" && !panelPossible)}
            onMouseDown={stayInFolder}
            // The set folder may have followed a new fab since this page heard of it.
            onClick={() => onWrite(typedFolder?.trim() ? { target, folder } : { target })}
          >
            <Icon c="save" />
            Write
          </button>
          {notes.answer && notes.loading && (
            <span className="row small muted" role="status">
              <Spinner />
              Updating
            </span>
          )}
          {chatRunning && <span className="small faint">Chat running: board in progress</span>}
        </div>
        {notes.answer?.written && work.busy?.label !== WRITING && (
          <Written result={notes.answer.written} outdated={notes.answer.outdated} rules={rules} />
        )}
        <OrderNotes notes={notes} />
      </div>
    </>
  );
}

/** The panel where there is one, but none that a fab would refuse and nobody has saved all the same. */
function firstTarget({ saved, lastBuild }: PanelStatus): OrderTarget {
  // The build must have succeeded and have no finding of severity error; warnings don't count
  // against it. Whether it is still current is not asked here.
  const isSound = lastBuild?.ok && !lastBuild.findings.some(({ severity }) => severity === "error");
  // A saved panel wins even if its build had errors. With neither a saved panel nor a sound build,
  // the board is the target.
  return saved || isSound ? "panel" : "board";
}

function RotationAddRow({ onAdd }: { onAdd(footprint: string, degrees: number): Promise<boolean> }) {
  const [degrees, setDegrees] = useKept("rotation degrees", "180");
  // Null where the text is no number, which disables Add. The checks compare with null and not for
  // truth, so that an angle of 0 is accepted.
  const angle = parseNumber(degrees);
  // Resolves to whether the correction was saved, which is how the addition learns the outcome.
  // Without a valid angle it gives false and sends nothing.
  const footprint = useAddition("Footprint", async (name) => angle !== null && onAdd(name, angle));
  return (
    <form
      className="wide new-rotation"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault();
        void footprint.add();
      }}
    >
      <TextField bare mono label="Footprint" placeholder="Footprint" value={footprint.value} onChange={footprint.set} />
      <TextField bare label="Degrees" unit="°" value={degrees} onChange={setDegrees} />
      <button type="submit" className="button" disabled={!footprint.value.trim() || angle === null}>
        Add
      </button>
    </form>
  );
}

interface WrittenProps {
  result: OrderFilesResult;
  /**
   * Null while the files still match; otherwise the reason, which is shown after the words Out of
   * date.
   */
  outdated: string | null;
  rules: readonly FabRule[];
}

function Written({ result, outdated, rules }: WrittenProps) {
  // The result may come without shifted, so an empty list stands in and its table is left out. The
  // parts replaced and bare are optional too, and each adds its term only when present.
  const { folder, bomLines, placements, boards, files, leftOff, rotated, shifted = [], replaced, bare } = result;
  // One paragraph for each reason, so the reason can serve as the key. The short word is shown,
  // and the full reason is in its tooltip.
  const reasons = leftOffByReason(leftOff).map(([why, refs]) => (
    <p key={why} className="left-off" title={refs.join(", ")}>
      <span className="muted" title={why}>
        {leaveOffWord(why)}:
      </span>{" "}
      {refs.join(", ")}
    </p>
  ));
  // The number of boards is told only above one: 120 placements on 4 boards get the addition, on a
  // single board just the number. For bare boards the parts are listed as not in the BOM, and the
  // table of shifted placements is dropped. The rows of rotations need footprint, degrees and
  // source together as their key, since one footprint may appear with several.
  return (
    <>
      <Ruled label="Written">
        {outdated && <Point severity="warning">Out of date: {outdated}</Point>}
        <TermList
          terms={{
            Folder: <span className="mono">{folder}</span>,
            BOM: plural(bomLines, "line"),
            Placements: `${placements}${boards > 1 ? ` on ${plural(boards, "board")}` : ""}`,
            Files: files.map(({ path }) => path).join(" · "),
            ...(replaced && {
              Replaced: (
                <span title={replaced.files.join("\n")}>
                  {plural(replaced.files.length, "file")} · now in <span className="mono">{replaced.trash}</span>
                </span>
              ),
            }),
            ...(bare && { Assembly: "None · Bare boards take the Gerbers alone" }),
            [bare ? "Not in the BOM" : "Not assembled"]: reasons.length > 0 ? reasons : "—",
          }}
        />
        {rotated.length > 0 && (
          <table className="table dense rotated">
            <thead>
              <tr>
                <th className="text">Rotation correction</th>
                <th className="num">Degrees</th>
                <th className="num">Placements</th>
                <th>From</th>
              </tr>
            </thead>
            <tbody>
              {rotated.map(({ footprint, degrees, count, from }) => (
                <tr key={`${footprint} ${degrees} ${from}`}>
                  <td className="mono cut" title={footprint}>
                    {footprint}
                  </td>
                  <td className="num">{degrees}°</td>
                  <td className="num">{count}</td>
                  <td title={from}>{rotationSourceWord(from)}</td>
                </tr>
              ))}
            </tbody>
          </table>
        )}
        {!bare && shifted.length > 0 && (
          <table className="table dense rotated" title="KiCad’s own placement file has the footprints’ origins">
            <thead>
              <tr>
                <th className="text">Placed at the middle of the pads and holes</th>
                <th className="num">From origin</th>
                <th>Parts</th>
              </tr>
            </thead>
            <tbody>
              {shifted.map(({ footprint, refs, mm }) => (
                <tr key={`${footprint} ${mm}`}>
                  <td className="mono cut" title={footprint}>
                    {footprint}
                  </td>
                  <td className="num">{mm} mm</td>
                  <td title={refs.join(", ")}>{firstFew(refs, 3, ", ")}</td>
                </tr>
              ))}
            </tbody>
          </table>
        )}
      </Ruled>
      <FabFindings findings={result.findings} rules={rules} />
    </>
  );
}
