// One part of the design: its pictures, properties and pins, and what can be done with it. Its
// close button is the drawer's.

import { mpnOf } from "@gavrovesk/protocol/fabs";
import type { NetlistPart } from "@gavrovesk/protocol/kicad/reports";
import { unique } from "@gavrovesk/protocol/lists";
import { replacedRefs } from "@gavrovesk/protocol/swap";
import { joined, labelled } from "@gavrovesk/protocol/text";
import type { BoardPlacement, PartInspection } from "@gavrovesk/protocol/wire/library";
import { useMemo } from "react";
import { useAsk } from "../client.js";
import { InspectorComments } from "../comments.js";
import { useKept } from "../desk.js";
import {
  AgentButton,
  Breakable,
  ErrorNotice,
  Loading,
  NetChip,
  RefChip,
  useDesign,
  useGrowingList,
  useStable,
} from "../kit.js";
import { isRealNet } from "../lib/design-index.js";
import { formatFixed, formatNumber } from "../lib/numbers.js";
import { libName } from "../lib/text.js";
import type { PartInspectorProps } from "../shell/pieces.js";
import { DrawnText, Fact, OutLink, Picture, SheetFact, ShowInKicad, SupplierField } from "./pieces.js";
import { type Replaced, ReplacePartDialog, SwapNotesList } from "./ReplacePartDialog.js";
import { partsAlike, replacedPart, withNumberFields } from "./swap.js";

/**
 * The hub's inspection of the part feeds everything shown here, while the design's index supplies
 * the list of similar parts. Replacing happens in a dialog within the same panel, whose outcome
 * comes back through done.
 */
export function PartInspectorView(props: PartInspectorProps) {
  const { project, partRef, version, chat, onAskAbout, onReplaced } = props;
  const {
    answer: info,
    error,
    loading,
    refresh,
    setAnswer,
  } = useAsk("part.inspect", { projectId: project.id, ref: partRef }, { version });
  // The part's reference is in both keys, so an open dialog or a finished replacement belongs to
  // one part and doesn't appear when another is inspected.
  const [replacing, setReplacing] = useKept(`replace ${partRef}`, false);
  // The notes on a replacement are shown only while the project's tree is still the one it left
  // behind. A later change or an undo gives another tree and hides them; an outcome without a tree
  // is shown regardless.
  const [replaced, setReplaced] = useKept<Replaced | null>(`replaced ${partRef}`, null);
  // The order counts: the dialog closes and the known answer is patched with the new part at once,
  // then refresh fetches the hub's own version. Without the patch the old part would stay on show
  // until that arrives.
  const done = useStable((outcome: Replaced) => {
    setReplacing(false);
    setReplaced(outcome);
    if (info) setAnswer(replacedPart(info, outcome.swap));
    refresh();
    // A replacement can succeed without touching a file. The message then says so, and no earlier
    // state is passed along because there is nothing to go back from.
    if (outcome.files.length === 0) return onReplaced(`Nothing changed · ${replacedRefs(outcome.swap)}`);
    // Several places on the sheet may still show the same old text, so duplicates are dropped.
    // With "10k" left over for R5 the message reads "Replaced · R5 · Sheet still shows 10k".
    const still = outcome.swap.stillShown?.map(({ text }) => text) ?? [];
    const shown = still.length > 0 && `Sheet still shows ${unique(still).join(", ")}`;
    onReplaced(joined(["Replaced", replacedRefs(outcome.swap), shown], " · "), outcome.before);
  });
  const parts = useParts();
  // The list includes the part itself, which is why the "alike" note above needs more than one
  // entry.
  const alike = useMemo(() => partsAlike(parts, partRef), [parts, partRef]);
  // This is false after an error and otherwise the answer, so an error doesn't also bring up
  // "Loading" or "Not found". The replace dialog tests info instead and thus stays open when a
  // later refresh fails.
  const shown = error === null && info;
  return (
    <>
      <div className="scroll inspector">
        <div className="group">
          <div className="row">
            <RefChip part={partRef} />
            <span className="cut muted">{info?.value}</span>
            {alike.length > 1 && (
              <span className="faint" title="Replace… changes this one, or all of them where symbol and footprint stay">
                1 of {alike.length} alike
              </span>
            )}
            {info?.dnp && (
              <span className="badge end" title="Do not populate">
                DNP
              </span>
            )}
          </div>
          <ErrorNotice error={error} />
          {shown === null && (loading ? <Loading /> : <p className="faint">Not found</p>)}
          {shown && (
            <>
              <Pictures info={shown} />
              {replaced && (replaced.afterTree ?? project.tree) === project.tree && (
                <SwapNotesList swap={replaced.swap} />
              )}
              <Actions {...props} info={shown} onReplace={replacing ? null : () => setReplacing(true)} />
            </>
          )}
        </div>
        {info && replacing && (
          <ReplacePartDialog
            projectId={project.id}
            info={withNumberFields(info, parts)}
            alike={alike}
            onDone={done}
            onCancel={() => setReplacing(false)}
          />
        )}
        {shown && (
          <>
            <Properties info={shown} />
            <PartPinsTable info={shown} />
          </>
        )}
        {/* Also while it is looked for, and when the part has gone: somebody may be writing about it. */}
        <InspectorComments
          project={project}
          on={{ ref: partRef }}
          onAsk={(text, label) => onAskAbout(label ?? partRef, text)}
        />
      </div>
      {chat}
    </>
  );
}

/**
 * The array is rebuilt only with a new index. A new array on each render would defeat the memo
 * around partsAlike.
 */
function useParts(): readonly NetlistPart[] {
  const { index } = useDesign();
  return useMemo(() => [...(index?.parts.values() ?? [])], [index]);
}

/**
 * One drawing is enough to show both frames, and the one without a drawing still gets its caption.
 * With neither, the block is left out.
 */
function Pictures({ info: { ref, libId, footprint, symbolSvg, footprintSvg } }: { info: PartInspection }) {
  if (!symbolSvg && !footprintSvg) return null;
  return (
    <div className="previews">
      <Picture
        kind="symbol"
        svg={symbolSvg}
        title="Schematic symbol"
        caption={`Symbol${labelled(" · ", libId)}`}
        alt={`${ref} symbol`}
      />
      <Picture
        kind="footprint"
        svg={footprintSvg}
        title="Footprint"
        caption={`Footprint · ${libName(footprint)}`}
        alt={`${ref} footprint`}
      />
    </div>
  );
}

function Actions(props: PartInspectorProps & { info: PartInspection; onReplace: (() => void) | null }) {
  const { info, onReplace, onShowInKicad, onPlot, onAskAbout } = props;
  const { ref } = info;
  // A part without a library id has no symbol to swap, as it exists on the board alone. The button
  // stays visible but disabled, and its title tells what to do instead.
  const isPlacedOnly = info.libId === null;
  // The fields become a map because mpnOf looks them up by name. If a name occurs twice, the later
  // value counts.
  const mpn = mpnOf(new Map(info.fields.map(({ name, value }) => [name, value])));
  // For R5 with value 10k and part number ABC this gives "R5 (10k, ABC)", which all three prompts
  // use to name the part.
  const phrase = `${ref} (${joined([info.value, mpn], ", ")})`;
  const explain = `Explain what ${phrase} does in this circuit and what connects to it.`;
  // The request names the tools to use, and has part_swap run with apply: false so that checking a
  // pin map changes nothing in the design.
  const alternatives = `Find drop-in alternatives for ${phrase}: same footprint and electrical fit. Record them in the Brief with brief_candidates, under a function with refs [${ref}], with their sources; check each pin map with part_swap apply: false.`;
  const check = `Check ${phrase} against its datasheet: footprint, pin mapping and ratings in this circuit.`;
  return (
    <>
      <div className="wrap">
        <ShowInKicad title="Select it in the KiCad board editor and center the view on it" onClick={onShowInKicad} />
        <button
          type="button"
          className="button sm"
          title={
            isPlacedOnly
              ? "Not in the schematic: change its footprint in KiCad"
              : "Replace with another symbol and footprint, keeping every connection"
          }
          disabled={!onReplace || isPlacedOnly}
          onClick={() => onReplace?.()}
        >
          Replace…
        </button>
        {/^[RCLVI]\d/i.test(ref) && (
          <button type="button" className="button sm" onClick={() => onPlot(`I(${ref})`)}>
            Plot I
          </button>
        )}
      </div>
      <div className="wrap">
        <AgentButton sm label="Explain" onClick={() => onAskAbout(`Explain ${ref}`, explain)} />
        <AgentButton
          sm
          label="Alternatives"
          title="Find alternatives"
          onClick={() => onAskAbout(`Alternatives for ${ref}`, alternatives)}
        />
        <AgentButton sm label="Check" onClick={() => onAskAbout(`Check ${ref}`, check)} />
      </div>
    </>
  );
}

/**
 * Value and footprint show a dash when empty, since a part is expected to have them. Datasheet,
 * placement and lock pass on an empty value instead.
 */
function Properties({
  info: { value, footprint, fields, datasheet, description, sheet, board },
}: {
  info: PartInspection;
}) {
  return (
    <div className="group">
      <dl className="props">
        <Fact name="Value">{value || "—"}</Fact>
        <Fact name="Footprint">
          <Breakable text={footprint || "—"} />
        </Fact>
        {fields.map((field) => (
          <SupplierField key={field.name} {...field} />
        ))}
        <Fact name="Datasheet">
          {datasheet && (
            <OutLink href={datasheet} plain={datasheet}>
              Open
            </OutLink>
          )}
        </Fact>
        <Fact name="Description">{description}</Fact>
        <SheetFact files={sheet ? [sheet] : []} />
        <Fact name="Placement">{board && placementText(board)}</Fact>
        <Fact name="Locked">{board?.locked && "No agent moves it. Unlock it in KiCad."}</Fact>
      </dl>
    </div>
  );
}

/**
 * At x 12.5, y 30, turned by 90 on the front this reads "Top · 12.50, 30.00 mm · 90°". A rotation
 * of zero is left out, and every layer other than B.Cu counts as the top.
 */
function placementText({ layer, x, y, rotation }: BoardPlacement): string {
  const place = `${formatFixed(x, 2)}, ${formatFixed(y, 2)} mm`;
  return joined([layer === "B.Cu" ? "Bottom" : "Top", place, rotation !== 0 && `${formatNumber(rotation)}°`], " · ");
}

/**
 * The netlist's pins come first because they carry function names. The board's pads are the
 * fallback for a part the index has no pins for, and they have no names.
 */
function PartPinsTable({ info }: { info: PartInspection }) {
  const { index } = useDesign();
  // The fallback applies only when an entry is missing: an empty list in the index counts as an
  // answer and hides the table.
  const pins: readonly { pin: string; fn: string | null; net: string | null }[] =
    index?.pinsOf.get(info.ref) ?? info.board?.pads.map(({ pad, net }) => ({ pin: pad, fn: null, net })) ?? [];
  // The hook has to stay above the early return, as React needs the same hooks on every render.
  const { rows, more } = useGrowingList(pins);
  if (pins.length === 0) return null;
  // A pad on the board may name a net that the netlist doesn't have. A chip would lead to an
  // inspector that finds nothing, so such a name is plain text.
  const netOf = (net: string) => (index?.nets.has(net) ? <NetChip name={net} /> : <span className="mono">{net}</span>);
  return (
    <div className="group">
      <h3>Pins and nets</h3>
      <table className="table dense pins">
        <tbody>
          {rows.map(({ pin, fn, net }, at) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: several pads may have one number
            <tr key={at} className={isRealNet(net) ? undefined : "free"}>
              <td className="mono faint">{pin}</td>
              <td className="text">{fn && fn !== pin && <DrawnText text={fn} />}</td>
              <td className="num">{isRealNet(net) ? netOf(net) : "not connected"}</td>
            </tr>
          ))}
        </tbody>
      </table>
      {more}
    </div>
  );
}
