// The lines of versions that the history keeps, and the names under which git knows them.

/** One line of versions. */
export interface Chain {
  kind: ChainKind;
  id: string;
}

export type ChainKind =
  "threads" | "projects" | "saves" | "drafts" | "briefs" | "layouts" | "sims" | "settings" | "targets" | "models";

/** The design after each step of a chat. */
export const threadChain = (threadId: string): Chain => ({ kind: "threads", id: threadId });
/** The design as found on disk, and design edits made outside any chat. */
export const projectChain = (projectId: string): Chain => ({ kind: "projects", id: projectId });
/** The design before and after what the person saved while a chat was at work, without what others did meanwhile. */
export const savesChain = (projectId: string): Chain => ({ kind: "saves", id: projectId });
/** A chat's staged changes, recorded from its draft folder. */
export const draftChain = (threadId: string): Chain => ({ kind: "drafts", id: threadId });
export const briefChain = (projectId: string): Chain => ({ kind: "briefs", id: projectId });
export const layoutChain = (projectId: string): Chain => ({ kind: "layouts", id: projectId });
export const simChain = (projectId: string): Chain => ({ kind: "sims", id: projectId });
/** The fab and panel settings. */
export const settingsChain = (projectId: string): Chain => ({ kind: "settings", id: projectId });

/** What a change did to the impedance targets, by the version of the design that it made. */
export const targetsChain = (version: string): Chain => ({ kind: "targets", id: version });

/** A SPICE model that was brought into a project's folder, which no version of the design holds. */
export const modelChain = (id: string): Chain => ({ kind: "models", id });

/** Ids that may stand in a ref and a file name. */
export const SAFE_ID = /^[A-Za-z0-9_-]{1,64}$/;

/** Whether a text that a caller gives is a commit id, whole or shortened, and not another way to name an object. */
export function isCommitId(text: unknown): text is string {
  return typeof text === "string" && /^[0-9a-f]{7,64}$/.test(text);
}

/** A chat's id stands for its chain of design steps. */
export function chainOf(chain: Chain | string): Chain {
  return typeof chain === "string" ? threadChain(chain) : chain;
}

export function checkChain(chain: Chain): void {
  if (!SAFE_ID.test(chain.id)) throw new Error(`Not a chain id: ${chain.id}.`);
}

export const chainRef = (chain: Chain): string => `refs/gavrovesk/${chain.kind}/${chain.id}/steps`;
export const checkpointRef = (checkpointId: string): string => `refs/gavrovesk/checkpoints/${checkpointId}`;

/** The branch in the person's repository that follows the design. */
export const VESK_BRANCH = "refs/heads/vesk";
/** The last commit that the product put on that branch. */
export const VESK_MADE = "refs/gavrovesk/branches/vesk";

/** The index file in which a chain's versions are put together; it stays, so that only changed files are hashed. */
export function indexName({ kind, id }: Chain): string {
  if (kind === "threads") return `gavrovesk-${id}.index`;
  if (kind === "saves") return `gavrovesk-saves-${id}.index`;
  return `gavrovesk-${kind === "projects" ? "project" : "draft"}-${id}.index`;
}
