/** The time limit for calls to the browser or the system that should return at once. */
export const DEFAULT_MOJO_DEADLINE_MS = 5_000

/** Rejects when a call does not return in time. The call itself goes on, and its late result is dropped. */
export const withMojoDeadline = async <Result>(
  call: Promise<Result>,
  deadlineMs: number,
  label: string,
): Promise<Result> => {
  const { promise: deadline, reject } = Promise.withResolvers<never>()
  const timer = setTimeout(() => reject(new Error(`${label} timed out after ${deadlineMs}ms`)), deadlineMs)
  try {
    return await Promise.race([call, deadline])
  } finally {
    clearTimeout(timer)
  }
}
