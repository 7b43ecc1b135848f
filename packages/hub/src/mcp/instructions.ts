/** What the tool server itself tells an agent: which tool answers what. How to behave is in the standing instructions. */
export const INSTRUCTIONS = "";
