// The order notes: the answer to each question of the fab's order form, in its own labels and with its source; the
// rules to confirm with the fab; and what is still to do before ordering.

export type { NotesInput } from "./notes/form.js";
export { notesText, orderNotes } from "./notes/order.js";
