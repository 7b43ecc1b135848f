// What agents are told of the tools for the Brief.

import type { Words } from "../words.js";

/**
 * Holds the sentences about the Brief that agents are given, one text for each place named by its
 * key. Tool names and record ids such as CAND-n stand in them as plain text, so a renamed tool has
 * to be changed here by hand, and also in the message that design.ts gives when there is no KiCad
 * project. Most entries are whole sentences, but noDesign stops at a semicolon and needs something
 * after it. The rules on proposed and agreed items are told here, not enforced.
 */
export const BRIEF_WORDS: Words = {
  briefMap:
    "The Brief (requirements, functions with their candidates, diagrams, decisions, questions): `brief_get` reads it; `brief_edit`, `brief_diagram` and `brief_candidates` change it. Plan chats propose the work with `next_steps`.",
  stagedMap: "The Brief is always the project's.",
  brief:
    "The Brief holds the board's requirements, diagrams (block diagram, power tree), the parts to choose with their candidates, decisions and open questions. Read it with `brief_get` before design work, and keep to what the person has agreed; what earlier chats proposed there, or noted in the layout, are ideas, not work to do. Change it only with `brief_edit`, `brief_diagram` and `brief_candidates`; .gavrovesk/brief.md is generated from it. Requirements and decisions that you write stay proposed, and candidates that you favor are recommended: the person agrees, accepts, chooses and answers questions. Nothing waits on a proposed item.",
  noDesign: "The Brief tools work without one;",
  context: "It also says what the person changed in the Brief since your last message.",
  sourcing:
    "For a candidate of the Brief, `brief_get` with the id \"CAND-n\" gives Vesk's checked suggestion of a symbol and footprint. Record each candidate with where and when it was found. Distributor numbers, the fab's assembly tier, price and stock go in as the source page states them, with its link and date; Vesk shows them as reported.",
  questions: "Record only what you and the person settle, or what they ask you to write down.",
  replies: "Leave out record numbers (DEC-2, Q-5) too, unless they are asked for or are the point.",
};
