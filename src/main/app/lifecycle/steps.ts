/** One line of a start, an opening, a sign-out or a quit. */
export type Step = Readonly<{ name: string; run: () => unknown }>

type ReportFailure = (step: string, error: unknown) => void

/** Starts every step before it returns, in order. One that fails, at once or later, holds up no other. */
export const startAll = (steps: readonly Step[], reportFailure: ReportFailure): void => {
  for (const { name, run } of steps) Promise.try(run).catch(error => reportFailure(name, error))
}

/** Each step begins when the one before has ended, well or not. */
export const finishInTurn = async (steps: readonly Step[], reportFailure: ReportFailure): Promise<void> => {
  for (const { name, run } of steps) await Promise.try(run).catch(error => reportFailure(name, error))
}
