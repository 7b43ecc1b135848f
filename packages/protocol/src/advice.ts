// What a sentence asks for, an agent often does with one call of a design tool. A person reads the sentence alone, so
// the call stands beside it and never in it.

export interface Advice {
  text: string;
  /** "pcb_edit outline" */
  call?: string | undefined;
}

/** As an agent reads it. */
export const toAgent = ({ text, call }: Advice): string => (call ? `${text} Call ${call}.` : text);
