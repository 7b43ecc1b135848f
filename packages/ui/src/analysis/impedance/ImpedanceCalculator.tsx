// Any line on the board's stackup or a fab's: its impedance, or the dimension that gives one.

import { type ImpedanceResult, isPair, isStripline, STRUCTURES } from "@gavrovesk/protocol/impedance";
import { calcLayers } from "@gavrovesk/protocol/stackup";
import type { DesignStackup } from "@gavrovesk/protocol/wire/fab";
import type { TemplateRow } from "@gavrovesk/protocol/wire/impedance";
import { useState } from "react";
import { type Asked, useAsk } from "../../client.js";
import { classes, ErrorNotice, Loading, Segmented, SelectField, Spinner, TextField, useSettled } from "../../kit.js";
import {
  BOARD_STACKUP_ID,
  type CalcContext,
  type CalcForm,
  calcContext,
  calcFigures,
  calcFlags,
  dimensionsOf,
  firstStackup,
  impedanceRequest,
  outOfReachText,
  ownMask,
  STRUCTURE_WORDS,
  withStructure,
} from "../../lib/impedance/calculator.js";
import { fixedOrDash } from "../../lib/numbers.js";
import { FiguresTable } from "../FiguresTable.js";
import { StackupCard } from "../stackup.js";

/**
 * The form is owned by the parent. The calculator gets it as typed and sends back a whole new form
 * on each change, never a part of one.
 */
interface CalculatorProps {
  projectId: string;
  /**
   * The whole query and not just its answer, because the calculator has to tell "still loading"
   * from "loaded, but without a stackup that can be used".
   */
  board: Asked<DesignStackup>;
  typed: CalcForm;
  /** What the dimensions leave out of the line that they are of. */
  note: string | null;
  setForm(form: CalcForm): void;
}

/**
 * Milliseconds for which the request must stay the same before it is sent, so that typing "0.35"
 * does not ask for each character on the way.
 */
const SETTLE_MS = 350;

/**
 * Keyed by the same letters as the form's fields and the values of solve. title explains the input
 * field of a dimension; solve explains the option that finds it.
 */
const DIMENSIONS = {
  w: { title: "Width: each track’s width", solve: "The width that gives the target" },
  s: { title: "Spacing: the gap between the pair’s two tracks", solve: "The pair’s spacing that gives the target" },
  g: {
    title: "Ground gap: from the track to the ground copper beside it",
    solve: "The ground gap that gives the target",
  },
};

/**
 * The typed form is first completed with a stackup that exists, then turned into a context. The
 * fields and the request both work from that pair, so what is shown and what is calculated agree.
 */
export function ImpedanceCalculator({ projectId, board, typed, note, setForm }: CalculatorProps) {
  const templates = useAsk("impedance.templates", { projectId });
  // A board stackup counts only if calcLayers can make something of it. Otherwise it is treated as
  // if the board had none, and the templates take over.
  const usable = board.answer && calcLayers(board.answer.stackup) ? board.answer.stackup : null;
  // The fab's profile only helps to pick a first stackup, so it is not asked for while the board
  // is loading or once the board's own stackup is usable. In those cases false is passed in place
  // of the parameters.
  const profile = useAsk("fab.profile", !board.loading && !usable && { projectId });
  if (templates.error) return <ErrorNotice error={templates.error} />;
  // With a usable board stackup only the templates are waited for. An error from the profile does
  // not stop the calculator: its answer is then missing and null goes to firstStackup.
  if (!templates.answer || (!usable && (board.loading || profile.loading))) return <Loading />;

  // A form can still name the board's stackup when the board has none that is usable. The empty
  // string makes the next step choose again instead of looking up a stackup that is not there.
  const chosen = typed.template === BOARD_STACKUP_ID && !usable ? "" : typed.template;
  // Worked out on each render and not stored. The fields edit this completed form, so the chosen
  // stackup enters the parent's state together with the person's first change.
  const form = {
    ...typed,
    template: chosen || firstStackup(templates.answer, usable, profile.answer?.profile.stackup ?? null),
  };
  const context = calcContext(form, templates.answer, usable);
  // The board's stackup goes before the template's. With neither, the card is left out and the
  // fields still show.
  const stack = context.board ?? context.template?.stack;
  const fields = { form, context, setForm };
  return (
    <>
      {stack && <StackupCard compact stackup={stack} preset={context.template?.name ?? board.answer?.preset} />}
      <LineFields {...fields} templates={templates.answer} hasBoard={usable !== null} />
      <Dimensions {...fields} />
      {note && <p className="small muted">{note}</p>}
      <Solution projectId={projectId} request={impedanceRequest(form, context)} />
    </>
  );
}

interface FieldsProps {
  form: CalcForm;
  context: CalcContext;
  setForm(form: CalcForm): void;
}

/**
 * Edits the choices that are not numbers: structure, layer, stackup, dielectric constants and
 * mask. The constants are offered only for a template, and the mask only for a line on an outer
 * layer, as a stripline has no mask over it.
 */
function LineFields({
  form,
  context,
  setForm,
  templates,
  hasBoard,
}: FieldsProps & { templates: readonly TemplateRow[]; hasBoard: boolean }) {
  // Structure and layer are shown as the context has them, while changes are written to the form.
  // In the layer list the first is the top and the one equal to copper the bottom: with 4 copper
  // layers, L1 is the top and L4 the bottom.
  const { board, template, copper, structure, layers, layer } = context;
  const fab = template?.fab ?? "the fab";
  // Compares each template's fab with the first one's. Rows from a single fab give false and a
  // flat list; one row from another fab is enough to group them all.
  const grouped = templates.some((one) => one.fab !== templates[0]?.fab);
  const structures = STRUCTURES.map((value) => {
    // A stripline runs between planes and needs an inner layer, so at least three copper layers.
    // On a two-layer stackup the option stays visible but disabled, with the reason in its label.
    const disabled = copper < 3 && isStripline(value);
    return { value, disabled, label: STRUCTURE_WORDS[value].label + (disabled ? " (no inner layer)" : "") };
  });
  // Templates whose plies are not known are listed but cannot be chosen.
  const stackups = templates.map((one) => ({
    value: one.name,
    label: `${one.name}${one.default ? " (default)" : ""}${one.usable ? "" : " — plies not known"}`,
    disabled: !one.usable,
    group: grouped ? one.fab : undefined,
  }));
  return (
    <>
      <div className="form">
        <SelectField
          label="Structure"
          title={STRUCTURE_WORDS[structure].title}
          options={structures}
          value={structure}
          onChange={(next) => setForm(withStructure(form, next))}
        />
        <SelectField
          label="Layer"
          options={layers.map((n) => ({
            value: `${n}`,
            label: `L${n}${n === 1 ? " (top)" : n === copper ? " (bottom)" : ""}`,
          }))}
          value={`${layer}`}
          onChange={(n) => setForm({ ...form, layer: Number(n) })}
        />
        <SelectField
          wide
          label="Stackup"
          options={[...(hasBoard ? [{ value: BOARD_STACKUP_ID, label: "Board" }] : []), ...stackups]}
          value={form.template}
          onChange={(name) => setForm({ ...form, template: name })}
        />
      </div>
      {!board && (
        <Segmented
          label="Dielectric constants"
          options={[
            { value: "published", label: "Published Dk", title: `Dielectric constants from ${fab}’s stackup page` },
            {
              value: "calculator",
              label: "Calculator Dk",
              title: `Per-layer Dk from ${fab}’s calculator data (cores by thickness)`,
            },
          ]}
          value={form.dk}
          onChange={(dk) => setForm({ ...form, dk })}
        />
      )}
      {!isStripline(structure) && (
        <Segmented
          label="Mask"
          options={[
            {
              value: "fab",
              label: "Solder mask",
              title: `${board && ownMask(board, layer) ? "the board" : fab}’s solder mask over the line`,
            },
            { value: "none", label: "Bare copper", title: "No solder mask over the line" },
          ]}
          value={form.mask}
          onChange={(mask) => setForm({ ...form, mask })}
        />
      )}
    </>
  );
}

/**
 * The dimension that is solved for loses its field, and the target takes its place. With
 * dimensions w and s and solve at "s", the fields are W and the target; with "none" they are W and
 * S. The hidden text stays in the form and is there again when the person switches back.
 */
function Dimensions({ form, context: { structure, solve }, setForm }: FieldsProps) {
  const dimensions = dimensionsOf(structure);
  const pair = isPair(structure);
  return (
    <>
      <Segmented<CalcForm["solve"]>
        label="What to find"
        options={[
          { value: "none", label: "Analyze", title: "Z for these dimensions" },
          ...dimensions.map((value) => ({
            value,
            label: `Solve ${value.toUpperCase()}`,
            title: DIMENSIONS[value].solve,
          })),
        ]}
        value={solve}
        onChange={(solve) => setForm({ ...form, solve })}
      />
      <div className="form">
        {dimensions
          .filter((one) => one !== solve)
          .map((one) => (
            <TextField
              key={one}
              label={one.toUpperCase()}
              title={DIMENSIONS[one].title}
              unit="mm"
              value={form[one]}
              onChange={(text) => setForm({ ...form, [one]: text })}
            />
          ))}
        {solve !== "none" && (
          <TextField
            label={pair ? "Zdiff" : "Z0"}
            title={pair ? "Target differential impedance" : "Target impedance"}
            unit="Ω"
            value={form.target}
            onChange={(target) => setForm({ ...form, target })}
          />
        )}
      </div>
    </>
  );
}

/** Asks once the request has stood still for a moment. The last result stays, dimmed, until the next one is there. */
function Solution({ projectId, request }: { projectId: string; request: ReturnType<typeof impedanceRequest> }) {
  // The request is compared as text because an object would differ by identity on each render even
  // when nothing in it has changed.
  const key = JSON.stringify(request);
  // True only when the delayed key has caught up with the present one. On any change it turns
  // false at once, which also withdraws the question below until the form is still.
  const settled = useSettled(key, SETTLE_MS) === key;
  // A request that is a string is no request but the reason why none can be made. It is not sent;
  // it is shown as the error further down.
  const asked = useAsk("impedance.calc", settled && typeof request !== "string" && { ...request, projectId });
  // The answer is kept with the request it belongs to, because the figures need both and the form
  // may have moved on by the time they are drawn.
  const [shown, setShown] = useState<{ last: ImpedanceResult; request: Exclude<typeof request, string> } | null>(null);
  // Sets state during render, which React allows if it comes to an end. It does: once stored, the
  // answer is the same object as shown.last and the condition fails.
  if (asked.answer && asked.answer !== shown?.last && typeof request !== "string")
    setShown({ last: asked.answer, request });
  // What is wrong with the form goes before an error from the last question. Either one hides the
  // result, but shown keeps it, so it can return when the error is gone.
  const error = typeof request === "string" ? request : asked.error;
  if (error) return <ErrorNotice error={error} />;
  if (!shown)
    return (
      <p className="row faint">
        <Spinner /> Solving…
      </p>
    );

  const { last } = shown;
  const { synthesis } = last;
  // Taken from the result and not from the form: while a dimmed result for a pair is still up, the
  // form may already describe a single track, and the figure must keep its Zdiff label.
  const pair = isPair(last.structure);
  return (
    <section
      className={classes("ruled", !asked.answer && "outdated faint")}
      aria-label="Result"
      aria-busy={!asked.answer}
    >
      {synthesis?.reachable && (
        <p>
          {synthesis.for.toUpperCase()} <strong>{synthesis.value.toFixed(4)}</strong> mm for{" "}
          {synthesis.target.toFixed(1)} Ω
        </p>
      )}
      <div className="wrap">
        <span className="figure-line">{fixedOrDash(pair ? last.zdiff : last.z0, 1)} Ω</span>
        <span className="small muted">{pair ? "Zdiff" : "Z0"}</span>
        {!asked.answer && <Spinner />}
        {synthesis?.reachable === false && (
          <span className="badge warn" title={outOfReachText(synthesis)}>
            Out of reach
          </span>
        )}
        {calcFlags(last).map(({ label, details }) => (
          <span key={label} className="badge warn" title={details.join("\n")}>
            {label}
          </span>
        ))}
      </div>
      <FiguresTable figures={calcFigures(last, shown.request)} />
    </section>
  );
}
