/** How long a call to the browser or the system may take that should answer at once. */
export const DEFAULT_MOJO_DEADLINE_MS = 5_000

/** For calls that may never answer. The call itself goes on; what it brings later is dropped. */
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
