// How a service hangs in the hub. Each says so in the `wiring.ts` of its own folder, which is loaded with the hub and
// so imports nothing heavy: its `make` imports the service itself, at the first use.

import type { DocumentStoreHost } from "../docstore/types.js";
import type { HandlersOf } from "../handlers/params.js";
import type { Hub } from "../hub.js";
import type { Route } from "../server/files.js";
import { logFailure } from "./core.js";
import { dropNote, readNote, writeNote } from "./underway.js";

export interface Wiring<Service, Methods = unknown> {
  make(hub: Hub): Promise<Service>;
  handlers(hub: Hub): HandlersOf<Methods>;
  /** By path. All are GET and need a credential. */
  routes?: Readonly<Record<string, Route>>;
  /** Work done once, a while after the hub's start. `what` names it for the log. */
  start?: { afterMs: number; what: string; when(hub: Hub): boolean; run(service: Service): Promise<unknown> };
  /**
   * The project document that it keeps, `.gavrovesk/<name>.json` and `.md`, and how it looks at them after a change.
   */
  document?: { name: string; what: string; observed(service: Service, projectId: string): Promise<unknown> };
  kicadChanged?(service: Service): void;
  /** A client's socket has closed; `client` is what its requests' handlers were given. */
  clientLeft?(service: Service, client: object): void;
  close?(service: Service): void;
}

/** What a service that keeps a project document needs of the hub. */
export const documentHost = (hub: Hub): DocumentStoreHost => ({
  state: () => hub.state,
  root: (projectId) => hub.requireProject(projectId).root,
  history: (projectId) => hub.history(projectId),
  commit: (body) => hub.commit(body),
  notes: {
    read: (projectId, name) => readNote(hub, `${projectId}-${name}`),
    write: (projectId, name, note) => writeNote(hub, `${projectId}-${name}`, note),
    drop: (projectId, name) => dropNote(hub, `${projectId}-${name}`),
  },
  now: () => hub.opts.store.now(),
});

/** One hub's service, made at its first use and kept. */
export class Lazy<Service> {
  /** The service once it stands, for those who must not make it. */
  made: Service | null = null;
  readonly #hub: Hub;
  readonly #wiring: Wiring<Service>;
  #making: Promise<Service> | null = null;
  #startTimer: NodeJS.Timeout | undefined;

  constructor(hub: Hub, wiring: Wiring<Service>) {
    this.#hub = hub;
    this.#wiring = wiring;
  }

  /** Calls go on in the order in which they asked. A making that failed is tried again at the next use. */
  get(): Promise<Service> {
    if (this.#making) return this.#making;
    // Outside the tool call that may have asked first: the service's timers and workers would keep its chat's rights.
    const making = this.#hub.outside(async () => this.#wiring.make(this.#hub));
    this.#making = making;
    making.then(
      (service) => {
        if (this.#making === making) this.made = service;
        if (this.#making !== making || this.#hub.closed) this.#wiring.close?.(service);
      },
      () => {
        if (this.#making === making) this.#making = null;
      },
    );
    return making;
  }

  start(): void {
    const { start } = this.#wiring;
    if (!start?.when(this.#hub)) return;
    const run = () => this.get().then(start.run).catch(logFailure(start.what));
    this.#startTimer = setTimeout(run, start.afterMs).unref();
  }

  /** Has it look at its document; with a path, only when that is one of the document's files. */
  documentChanged(project: { id: string; name: string }, path?: string): void {
    const { document } = this.#wiring;
    if (!document) return;
    const files = [`.gavrovesk/${document.name}.json`, `.gavrovesk/${document.name}.md`];
    if (path !== undefined && !files.includes(path)) return;
    this.get()
      .then((service) => (this.#hub.closed ? null : document.observed(service, project.id)))
      .catch(logFailure(`Reading ${project.name}'s ${document.what}`));
  }

  kicadChanged(): void {
    if (this.made) this.#wiring.kicadChanged?.(this.made);
  }

  clientLeft(client: object): void {
    if (this.made) this.#wiring.clientLeft?.(this.made, client);
  }

  close(): void {
    clearTimeout(this.#startTimer);
    this.#drop();
  }

  #drop(): void {
    if (this.made) this.#wiring.close?.(this.made);
    this.made = null;
    this.#making = null;
  }
}
