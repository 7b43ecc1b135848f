// The last answer to each question, so that a view that is made anew shows at once what was known. They go with their
// project: curves and pictures of several would fill the memory.

/** One tour of the stages asks some forty questions; each inspected part adds its own. */
const MOST = 100;

export class Answers {
  readonly #known = new Map<string, unknown>();
  #projectId: string | null = null;

  read(subject: string): unknown {
    return this.#known.get(subject) ?? null;
  }

  write(subject: string, answer: unknown): void {
    // Those asked last stand last.
    this.#known.delete(subject);
    this.#known.set(subject, answer);
    if (this.#known.size > MOST) this.#known.delete(this.#known.keys().next().value!);
  }

  /** Another project is open. */
  open(projectId: string | null): void {
    if (projectId === this.#projectId) return;
    this.#projectId = projectId;
    this.#known.clear();
  }
}
