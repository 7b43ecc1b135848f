// One Mermaid diagram, whose nodes open the parts or Brief items that they name. One that
// cannot be drawn shows its source.

import type { DiagramKind } from "@gavrovesk/protocol/brief";
import { type KeyboardEvent, type MouseEvent, type ReactNode, useContext, useEffect, useRef, useState } from "react";
import { useTyped } from "../desk.js";
import { Icon, IconButton, Spinner, useDesign } from "../kit.js";
import { capitalize } from "../lib/text.js";
import { DiagramContext } from "./diagram-saver.js";
import { SaveDiagramBox } from "./markdown/SaveDiagramBox.js";

export interface DiagramFigureProps {
  text: string;
  title?: string;
  /** The title's tooltip. */
  caption?: string;
  kind?: DiagramKind;
  /** The tooltips of the nodes that `onNode` opens, by their ids. */
  linked?: ReadonlyMap<string, string>;
  onNode?(id: string): void;
  /** In place of "Save to Brief"; null only hides that. */
  actions?: ReactNode;
}

/** A reply that streams in is drawn once it rests. */
const REST_MS = 120;

export function DiagramFigure({ text, title = "Diagram", caption, kind, linked, onNode, actions }: DiagramFigureProps) {
  const save = useContext(DiagramContext);
  const { index, openRef } = useDesign();
  const area = useRef<HTMLDivElement>(null);
  const [failed, setFailed] = useState(false);
  const [source, setSource] = useState(false);
  const [drawings, setDrawings] = useState(0);
  // The title; null while nobody saves it.
  const saving = useTyped<string | null>(`diagram ${text}`, null);

  useEffect(() => {
    let current = true;
    const timer = setTimeout(async () => {
      const drawing = await import("./markdown/mermaid.js")
        .then((module) => module.drawDiagram(text))
        .catch(() => null);
      if (!current) return;
      if (drawing) area.current?.replaceChildren(drawing);
      setFailed(!drawing);
      setDrawings((count) => count + 1);
    }, REST_MS);
    return () => {
      current = false;
      clearTimeout(timer);
    };
  }, [text]);

  const ownTip = (id: string) => onNode && linked?.get(id);
  // After every drawing of this figure: the nodes are the renderer's, not React's.
  useEffect(() => {
    for (const node of area.current?.querySelectorAll<SVGElement>(".node[data-id]") ?? []) {
      const id = node.dataset.id!;
      const part = index?.parts.get(id);
      markLinked(node, ownTip(id) ?? (part && `${part.ref} · ${part.value}`));
    }
  });

  const activate = (event: MouseEvent | KeyboardEvent) => {
    const target = event.target as Element;
    const link = target.closest("a");
    const id = target.closest<SVGElement>(".linked")?.dataset.id;
    if (!link && !id) return;
    event.preventDefault();
    const address = link?.getAttribute("href") ?? "";
    if (/^https:\/\//i.test(address)) open(address, "_blank", "noopener,noreferrer");
    else if (id && !link) ownTip(id) === undefined ? openRef(index!.parts.get(id)!.ref, event.shiftKey) : onNode?.(id);
  };

  return (
    <figure className="card diagram">
      <figcaption className="card-line">
        <Icon c="diagram" size={14} className="faint" />
        <strong className="cut" title={caption}>
          {title}
        </strong>
        <span className="what">{kind && capitalize(kind)}</span>
        {drawings === 0 && <Spinner />}
        {actions === undefined
          ? save &&
            saving.value === null && <IconButton c="save" label="Save to Brief" sm onClick={() => saving.open("")} />
          : actions}
        <IconButton label={source ? "Show diagram" : "Show source"} sm onClick={() => setSource(!source)}>
          <Icon c={source ? "diagram" : "source"} size={14} />
        </IconButton>
      </figcaption>
      {saving.value !== null && save && (
        <SaveDiagramBox text={text} title={saving.value} setTitle={saving.set} save={save} onDone={saving.done} />
      )}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: it listens for the links among its nodes */}
      <div
        ref={area}
        className="drawing"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls a wide one
        tabIndex={0}
        hidden={failed || source}
        onClick={activate}
        onKeyDown={(event) => (event.key === "Enter" || event.key === " ") && activate(event)}
      />
      {(failed || source) && <pre className="source">{text}</pre>}
    </figure>
  );
}

function markLinked(node: SVGElement, tip: string | undefined): void {
  node.classList.toggle("linked", tip !== undefined);
  for (const [name, value] of Object.entries({
    tabindex: "0",
    role: "link",
    title: tip ?? "",
  })) {
    if (tip === undefined) node.removeAttribute(name);
    else node.setAttribute(name, value);
  }
}
