/** The parameters of a method that takes none, and the answer of one that only says that it is done. */
export type Empty = Record<string, never>;
