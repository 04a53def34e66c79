/** An operation that always works and whose answer nobody reads. It keeps what it was given. */
export const recordCalls = <Arguments extends readonly unknown[]>() => {
  const calls: Arguments[] = []
  const answer = (...args: Arguments) => {
    calls.push(args)
    return { success: true, data: true } as const
  }
  return { calls, answer }
}
