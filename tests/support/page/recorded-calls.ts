/** Creates an operation that always succeeds and records its arguments. */
export const recordCalls = <Arguments extends readonly unknown[]>() => {
  const calls: Arguments[] = []
  const answer = (...args: Arguments) => {
    calls.push(args)
    return { success: true, data: true } as const
  }
  return { calls, answer }
}
