// Files and pictures from the hub's routes, which want the session's credential.

import { authFetch } from "../client/session.js";

/** Without a commit, the file as it is on disk. */
export function fileUrl(projectId: string, path: string, commit?: string | null): string {
  const url = `/api/file?project=${encodeURIComponent(projectId)}&path=${encodeURIComponent(path)}`;
  return commit ? `${url}&commit=${commit}` : url;
}

export async function loadImage(route: string): Promise<ImageBitmap> {
  const answer = await authFetch(route);
  if (!answer.ok) throw new Error(String(answer.status));
  return createImageBitmap(await answer.blob());
}
