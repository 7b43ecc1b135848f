// Waiting for a job only so long. The job itself goes on.

/** What a job answers, or null when that takes longer; a later failure of the job then goes to nobody. */
export async function within<T>(job: Promise<T>, ms: number): Promise<T | null> {
  let timer: NodeJS.Timeout | undefined;
  const patience = new Promise<null>((resolve) => {
    timer = setTimeout(() => resolve(null), ms);
  });
  try {
    return await Promise.race([job, patience]);
  } finally {
    clearTimeout(timer);
  }
}
