// The Brief's notes.

import { isBriefSlug } from "@gavrovesk/protocol/brief";
import type { BriefNote } from "@gavrovesk/protocol/brief/document";
import { MarkdownText } from "../../chat/MarkdownText.js";
import { type Typed, useTyped } from "../../desk.js";
import { ConfirmButton, useOnChange, useStable } from "../../kit.js";
import { useBrief } from "./context.js";
import { BriefField, ItemEditor, ProseEditor, type TypedTitle, useFields, useItemEditing } from "./editors.js";
import { AddButton, AuthorLine, BriefSection, SectionButton, useItemPlace } from "./items.js";
import { useOpenEditors } from "./open-editors.js";
import { noteId } from "./words.js";

/**
 * Lists the Brief's notes and edits them in place. A new note is asked only for its title; once
 * saved, it opens in its editor for the text. There the title and the text are sent separately, as
 * "note" operations on the same id, by NoteTitleEditor and ProseEditor. A note that disappears
 * while its row is open keeps the row, so that the text can still be sent again.
 */
export function NotesSection() {
  const { brief, api } = useBrief();
  const { rows, open, close, adding, add, closeNew } = useOpenEditors("notes", brief.notes);
  // Looks the note up in api.state.read, because the brief of this closure dates from an earlier
  // render and may lack it. A cancelled form passes null, which matches no note, so it only
  // closes.
  const added = (id: string | null) => {
    closeNew();
    const note = api.state.read?.brief.notes.find((note) => note.id === id);
    if (note) open(note);
  };
  return (
    <BriefSection
      id="notes"
      title="Notes"
      empty={rows.length === 0 && !adding && { add: "Add", onAdd: add }}
      actions={<AddButton onClick={add} />}
    >
      {adding && <NewNoteEditor onDone={added} />}
      {rows.map(({ item, opened }) => (
        <NoteItem
          key={item.id}
          note={item}
          editing={opened !== null}
          onEdit={() => open(item)}
          onClose={() => close(item.id)}
        />
      ))}
    </BriefSection>
  );
}

function NewNoteEditor({ onDone }: { onDone(id: string | null): void }) {
  const { brief } = useBrief();
  const [{ title }, field, form] = useFields("new note", { title: "" });
  // Derived from the title on each keystroke. Save gets an operation only while this is a valid
  // slug, and the same id goes to onDone so that the section can find and open the note.
  const id = noteId(title, brief);
  return (
    <div className="card editing">
      <ItemEditor
        form={form}
        op={isBriefSlug(id) ? { op: "note", id, title: title.trim(), text: "" } : null}
        onDone={() => onDone(id)}
        onCancel={() => onDone(null)}
      >
        <BriefField label="Title" wide focus {...field("title")} />
      </ItemEditor>
    </div>
  );
}

function NoteItem(props: { note: BriefNote; editing: boolean; onEdit(): void; onClose(): void }) {
  const { note, editing, onEdit, onClose } = props;
  const { id } = note;
  const { brief } = useBrief();
  // The row can outlive its note. The title then becomes plain text without an Edit button, and
  // ProseEditor gets an operation that carries the title and no base, the same shape that creates
  // a note.
  const removed = !brief.notes.some((note) => note.id === id);
  // Held here and not in NoteTitleEditor, which unmounts when the note is removed; close can then
  // still discard what was typed.
  const title = useTyped<TypedTitle>(`note title ${id}`, null);
  const close = () => {
    if (removed) title.done();
    onClose();
  };
  return (
    <div {...useItemPlace(id, "card brief-note")}>
      <header className="row">
        {editing && !removed ? (
          <NoteTitleEditor note={note} title={title} onEnd={onClose} />
        ) : (
          <>
            <h4>{note.title}</h4>
            <span className="mono faint">{id}</span>
            <span className="end">{!removed && <SectionButton c="edit" label="Edit" onClick={onEdit} />}</span>
          </>
        )}
      </header>
      {editing ? (
        <ProseEditor
          id={id}
          item={note}
          op={(text, base) => ({ op: "note", id, text, base })}
          again={removed && ((text) => ({ op: "note", id, title: note.title, text }))}
          label="Note"
          rows={8}
          onClose={close}
        />
      ) : (
        // biome-ignore lint/a11y/noStaticElementInteractions: a short cut to the Edit button
        <div className="passage" onDoubleClick={onEdit}>
          {note.text ? <MarkdownText text={note.text} /> : <p className="faint">Empty.</p>}
          <AuthorLine by={note.by} at={note.at} />
        </div>
      )}
    </div>
  );
}

function NoteTitleEditor(props: { note: BriefNote; title: Typed<TypedTitle>; onEnd(): void }) {
  const { note, onEnd } = props;
  const { id } = note;
  const { value: typed, changed, set: setTyped, done } = props.title;
  const editing = useItemEditing(id, note.rev, () => {
    done();
    onEnd();
  });
  useOnChange(changed, () => editing.titled(changed));
  // Runs on blur, and Enter merely blurs, so both take this path. A blank or unchanged title is
  // usually not sent: typing spaces over "Power" just brings "Power" back.
  const leave: () => Promise<void> = useStable(async () => {
    const title = typed?.text.trim();
    // The shown title, too, when another is on its way: that one is taken back.
    if (title && (title !== note.title || editing.isAhead(note.rev))) {
      // Gives the title that was on screen when typing began, not the current one. typed cannot be
      // null here, since the trimmed title is not empty. If the save fails, the function returns
      // early and the typed text stays; after a save it waits for the reading to finish, so the
      // field does not fall back to the old title in between.
      const seen = () => ({ title: typed!.was });
      const { saved, away } = await editing.send((base) => ({ op: "note", id, title, base }), undefined, seen);
      editing.doc.sendLater(`${id} title`, away ? leave : null);
      if (!saved) return;
      await editing.doc.reading;
    }
    // Clears only the text this call started with. If the user typed on during the awaits, now is
    // a newer object and is kept, with its changed flag.
    setTyped((now) => {
      if (now !== typed) return now;
      editing.titled(false);
      return null;
    });
  });
  // The first keystroke stores the shown title in was, and later ones carry it along. Enter is
  // ignored during composition, where it confirms a character and does not end the title.
  return (
    <>
      <input
        className="input"
        aria-label="Title"
        value={typed?.text ?? note.title}
        onChange={({ target: { value: text } }) => setTyped((now) => ({ text, was: now?.was ?? note.title }))}
        onBlur={leave}
        onKeyDown={(event) => event.key === "Enter" && !event.nativeEvent.isComposing && event.currentTarget.blur()}
      />
      <span className="mono faint">{id}</span>
      <ConfirmButton label="Remove" onConfirm={() => editing.send((base) => ({ op: "remove", id, base }))} />
    </>
  );
}
