// The Brief's diagrams, and their editor with its preview.

import { DIAGRAM_KINDS, isBriefSlug } from "@gavrovesk/protocol/brief";
import type { Brief, BriefDiagram } from "@gavrovesk/protocol/brief/document";
import type { BriefOp } from "@gavrovesk/protocol/brief/ops";
import { entryOf } from "@gavrovesk/protocol/state";
import { capitalize, messageOf, plural } from "@gavrovesk/protocol/text";
import { useEffect, useState } from "react";
import { DiagramFigure } from "../../chat/DiagramFigure.js";
import { useKept } from "../../desk.js";
import { AgentButton, ConfirmButton, useSettled } from "../../kit.js";
import { useBrief, useBriefSave } from "./context.js";
import { BriefField, ChoiceField, ItemEditor, useFields } from "./editors.js";
import { AddButton, BriefSection, EditButton, RowButton, useItemPlace } from "./items.js";
import { useOpenEditors } from "./open-editors.js";
import { diagramErrorLine, idFault, orNull, type Starter, slugsOf, starterDiagram } from "./words.js";

/**
 * Draws the Brief's diagrams as figures and lets them be edited in place. For each diagram the
 * section shows either the figure or the editor. A new diagram starts from one of these starters,
 * is filled in by newDiagram and goes into the same editor. The editor lets the typed source
 * settle, then checks and previews it, and gives ItemEditor an op only once the fields and the
 * check allow it. Figures and editors alike take the Brief from the context.
 */
const STARTERS = [
  ["block", "Block diagram"],
  ["power", "Power tree"],
  ["blank", "Blank"],
] as const;

/**
 * Milliseconds given to useSettled, so that parsing and drawing follow settled source and not each
 * keystroke.
 */
const PAUSE_MS = 250;

export function ArchitectureSection() {
  const { brief, editable } = useBrief();
  const { diagrams } = brief;
  const { rows, open, close } = useOpenEditors("diagrams", diagrams);
  const [drawing, setDrawing] = useKept<DiagramFields | null>("brief new diagram", null);
  // Plain state, gone when the section unmounts. Nothing typed goes with it, since a draft exists
  // only after a starter is clicked.
  const [choosing, setChoosing] = useState(false);
  const add = () => setChoosing(true);
  const start = (starter: Starter) => {
    setChoosing(false);
    setDrawing(newDiagram(starter, brief));
  };
  const starters = (
    <>
      {STARTERS.map(([starter, label]) => (
        <RowButton key={starter} label={label} solid onClick={() => start(starter)} />
      ))}
      <RowButton label="Cancel" onClick={() => setChoosing(false)} />
    </>
  );
  // Rows, draft and choice must all be absent for the empty state, or it would cover the new
  // editor or the starter buttons. The draft's key is its kind, so going from a block draft to a
  // power one mounts a fresh editor. Only an existing diagram is passed as `diagram`; that is how
  // the editor tells the two apart.
  return (
    <BriefSection
      id="architecture"
      title="Architecture"
      meta={diagrams.length > 0 && plural(diagrams.length, "diagram")}
      empty={rows.length === 0 && !drawing && !choosing && { add: "Add", onAdd: add }}
      actions={choosing && editable ? starters : <AddButton onClick={add} />}
    >
      {drawing && editable && <BriefDiagramEditor key={drawing.kind} start={drawing} onDone={() => setDrawing(null)} />}
      {rows.map(({ item, opened }) =>
        opened ? (
          <BriefDiagramEditor key={item.id} diagram={item} start={item} onDone={() => close(item.id)} />
        ) : (
          <BriefDiagramItem key={item.id} diagram={item} onEdit={() => open(item)} />
        ),
      )}
    </BriefSection>
  );
}

/**
 * What a draft and a stored diagram share. A draft has no `rev`, as nothing is stored yet.
 */
type DiagramFields = Pick<BriefDiagram, "id" | "title" | "kind" | "mermaid" | "caption">;

/**
 * Block and Blank both give kind "block" and differ only in their source. If the suggested id is
 * in use by another diagram, it is left empty for the person to fill in: with "blocks" taken,
 * Blank starts with neither id nor title, while a second power tree keeps its title and lacks only
 * the id.
 */
function newDiagram(starter: Starter, brief: Brief): DiagramFields {
  const free = (id: string) => (brief.diagrams.some((diagram) => diagram.id === id) ? "" : id);
  const mermaid = starterDiagram(starter, brief);
  if (starter === "power") return { id: free("power"), title: "Power tree", kind: "power", mermaid, caption: null };
  return { id: free("blocks"), title: free("blocks") && "Block diagram", kind: "block", mermaid, caption: null };
}

function BriefDiagramItem({ diagram, onEdit }: { diagram: BriefDiagram; onEdit(): void }) {
  const { brief, status, editable, open, ask } = useBrief();
  const { save } = useBriefSave();
  const { id, title } = diagram;
  // May be undefined when the status has no entry for this diagram, so the badge below tests for
  // `false` and an unchecked diagram shows no error.
  const check = entryOf(status.diagrams, id);
  // Labels for the nodes whose ids name something in the Brief. Functions come last, so on an
  // equal id the function's label wins. A function without a status entry reads as "open", as in
  // "mcu · Controller · open".
  const linked = new Map([
    ...brief.diagrams.filter((other) => other !== diagram).map(({ id, title }) => [id, `${id} · ${title}`] as const),
    ...brief.functions.map(
      ({ id, name }) => [id, `${id} · ${name} · ${entryOf(status.functions, id)?.state ?? "open"}`] as const,
    ),
  ]);
  const review = `Review diagram ${id} (${title}) against the Brief’s functions and requirements; correct it with brief_diagram.`;
  const actions = (
    <>
      {check?.ok === false && (
        <span className="badge error" title={diagramErrorLine(check.line, check.column, check.error)}>
          Parse error
        </span>
      )}
      <EditButton id={id} onClick={onEdit} />
      <AgentButton iconOnly sm onClick={() => ask(review)} />
      {editable && (
        <ConfirmButton
          label="Remove"
          icon="remove"
          onConfirm={() => save({ op: "remove", id, base: diagram.rev }, diagram)}
        />
      )}
    </>
  );
  return (
    <div {...useItemPlace(id, "framed")}>
      <DiagramFigure
        text={diagram.mermaid}
        title={title}
        caption={diagram.caption ?? undefined}
        kind={diagram.kind}
        linked={linked}
        onNode={open}
        actions={actions}
      />
    </div>
  );
}

function BriefDiagramEditor(props: { diagram?: BriefDiagram; start: DiagramFields; onDone(): void }) {
  const { diagram, start, onDone } = props;
  const { brief } = useBrief();
  // Drafts are keyed by the diagram's id, or by kind for a new one, as in "new power diagram". The
  // caption is held as a string for its input, and orNull converts it for the op.
  const [typed, field, form] = useFields(
    diagram?.id ?? `new ${start.kind} diagram`,
    {
      ...start,
      caption: start.caption ?? "",
    },
    diagram,
  );
  const { id, kind, mermaid } = typed;
  const title = typed.title.trim();
  const preview = useSettled(mermaid, PAUSE_MS);
  const check = useDiagramCheck(preview);
  // Asked only of a new diagram: the slugs of the Brief would be expected to hold an existing
  // one's own id.
  const taken = !diagram && slugsOf(brief).has(id);
  const op: BriefOp = { op: "diagram", id, title, kind, mermaid, caption: orNull(typed.caption) };
  // While the first check runs, `check?.error` is undefined and not null, so nothing can be saved
  // before it ends.
  const ready = check?.error === null && title && isBriefSlug(id) && !taken;
  return (
    <div className="card editing">
      <ItemEditor form={form} item={diagram} op={ready ? op : null} enterSaves={false} onDone={onDone}>
        {!diagram && (
          <BriefField
            label="Id"
            mono
            error={idFault(id, taken)}
            value={id}
            onChange={(id) => field("id").onChange(id.trim())}
          />
        )}
        <BriefField label="Title" focus={!diagram} {...field("title")} />
        <ChoiceField label="Kind" {...field("kind")} of={DIAGRAM_KINDS} word={capitalize} />
        <BriefField label="Caption" {...field("caption")} />
        <div className="wide beside">
          <div className="field">
            <textarea
              className="input mono"
              aria-label="Mermaid source"
              spellCheck={false}
              rows={14}
              value={mermaid}
              onChange={(event) => field("mermaid").onChange(event.target.value)}
            />
            {check?.error && <p className="small error">{check.error}</p>}
          </div>
          <DiagramFigure text={preview} title={title || "Preview"} kind={kind} actions={null} />
        </div>
      </ItemEditor>
    </div>
  );
}

/** Null until the first check has ended. */
function useDiagramCheck(source: string): { error: string | null } | null {
  const [check, setCheck] = useState<{ error: string | null } | null>(null);
  useEffect(() => {
    let current = true;
    // The import is dynamic, so the Mermaid code is loaded when an editor needs it. No fault
    // passes through as null; a failed import or check becomes its message instead of an unhandled
    // rejection. The former result stays until the new one is there.
    import("../../chat/markdown/mermaid.js")
      .then(({ diagramFault }) => diagramFault(source))
      .then((fault) => fault && diagramErrorLine(fault.line, fault.column, fault.error), messageOf)
      .then((error) => current && setCheck({ error }));
    // Checks may end out of order. Clearing the flag keeps the result for older source from
    // replacing that of the newer.
    return () => {
      current = false;
    };
  }, [source]);
  return check;
}
