/** One row of a result's figures. */
export interface Figure {
  label: string;
  value: string;
  warn?: boolean;
  /** Before `warn`. */
  error?: boolean;
  title?: string;
}

/** The rows that have a value, in the order given. */
export const figuresOf = (values: Record<string, string | false | null | undefined>): Figure[] =>
  Object.entries(values).flatMap(([label, value]) => (value ? { label, value } : []));
