// The Brief's title and its summary, which are one item.

import type { BriefOp } from "@gavrovesk/protocol/brief/ops";
import { useState } from "react";
import { MarkdownText } from "../../chat/MarkdownText.js";
import { useKept, useTyped } from "../../desk.js";
import { editorKeys, IconButton, takeFocus, useOnChange } from "../../kit.js";
import { useBrief } from "./context.js";
import { EditorActions, ProseEditor, type TypedTitle, useItemEditing } from "./editors.js";
import { AuthorLine, BriefSection, SectionButton, useItemPlace } from "./items.js";

/**
 * The stored title may be empty, and then the project's name stands in for it. Only the fallback
 * is displayed; nothing is written to the Brief until the editor saves.
 */
export function BriefTitle({ projectName }: { projectName: string }) {
  const { brief, editable } = useBrief();
  const [editing, setEditing] = useKept("brief title editor", false);
  const title = brief.summary.title || projectName;
  // The kept flag alone is not enough: while a past revision or an unreadable file is shown, the
  // editor must be out of reach. The flag isn't cleared by that, so the editor can come back once
  // the Brief is editable again.
  if (editing && editable) {
    return <TitleEditor title={title} projectName={projectName} onDone={() => setEditing(false)} />;
  }
  return (
    <header className="row">
      <h2>{title}</h2>
      {editable && <IconButton c="edit" sm label="Edit title" onClick={() => setEditing(true)} />}
    </header>
  );
}

/**
 * `typed` stays null until the text differs from the title shown. From the first such key it also
 * carries `was`, the stored title at that moment, which later keys leave alone so that a conflict
 * is judged against what the person started from.
 */
function TitleEditor({ title, projectName, onDone }: { title: string; projectName: string; onDone(): void }) {
  const { brief, api } = useBrief();
  const { value: typed, changed, set: setTyped, done } = useTyped<TypedTitle>("brief title", null);
  const [busy, setBusy] = useState(false);
  // Reads `editing`, which is declared below, so it must not run before `useItemEditing` has
  // returned.
  const close = () => {
    done();
    editing.titled(false);
    onDone();
  };
  const editing = useItemEditing("summary", brief.summary.rev, close);
  useOnChange(changed, () => editing.titled(changed));
  const save = async () => {
    if (busy) return;
    // Nothing typed, or typed back to the same title, closes without sending an edit.
    if (typed === null) return close();
    setBusy(true);
    const { text, was } = typed;
    // An empty text and the project's own name both end as null, so the title goes on following
    // the project's name. " Pump " is saved as "Pump".
    const own = text.trim() !== projectName && text.trim();
    const edit = (base: number): BriefOp => ({ op: "summary", title: own || null, base });
    const { saved } = await editing.send(edit, undefined, () => ({ title: was }));
    // Waits for the latest read, so that closing doesn't bring back the old title for a moment. If
    // the save failed, the editor stays open with its text.
    await api.reading;
    setBusy(false);
    if (saved) close();
  };
  return (
    <header className="row title-editor">
      <input
        className="input"
        aria-label="Title"
        ref={takeFocus}
        value={typed?.text ?? title}
        onChange={({ target: { value: text } }) =>
          setTyped((now) => (text === title ? null : { text, was: now ? now.was : brief.summary.title }))
        }
        onKeyDown={editorKeys(save, close)}
      />
      <EditorActions onSave={save} onCancel={close} busy={busy} />
    </header>
  );
}

export function SummarySection() {
  const { brief, editable } = useBrief();
  const { summary } = brief;
  const [opened, setOpened] = useKept("brief summary editor", false);
  const editing = opened && editable;
  const place = useItemPlace("summary", "passage");
  // Double click, Add and Edit share this. Setting the flag to `editable`, not to true, keeps a
  // double click on a past revision from leaving an editor that would open later.
  const edit = () => setOpened(editable);
  return (
    <BriefSection
      id="summary"
      title="Summary"
      empty={!summary.text && !editing && { add: "Add", onAdd: edit }}
      actions={!editing && <SectionButton c="edit" label="Edit" onClick={edit} />}
    >
      {/* biome-ignore lint/a11y/noStaticElementInteractions: a short cut to the Edit button */}
      <div {...place} onDoubleClick={edit}>
        {editing ? (
          <ProseEditor
            id="summary"
            item={summary}
            op={(text, base) => ({ op: "summary", text, base })}
            label="Summary"
            placeholder="Summary"
            rows={6}
            onClose={() => setOpened(false)}
          />
        ) : (
          <MarkdownText text={summary.text} />
        )}
        {!editing && summary.rev > 0 && <AuthorLine by={summary.by} at={summary.at} />}
      </div>
    </BriefSection>
  );
}
