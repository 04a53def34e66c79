/** One step of a start, an opening, a sign-out or a quit. */
export type Step = Readonly<{ name: string; run: () => unknown }>

type ReportFailure = (step: string, error: unknown) => void

/** Starts all steps in order, without waiting for them. A failing step does not affect the others. */
export const startAll = (steps: readonly Step[], reportFailure: ReportFailure): void => {
  for (const { name, run } of steps) Promise.try(run).catch(error => reportFailure(name, error))
}

/** Runs the steps one after the other, whether they fail or not. */
export const finishInTurn = async (steps: readonly Step[], reportFailure: ReportFailure): Promise<void> => {
  for (const { name, run } of steps) await Promise.try(run).catch(error => reportFailure(name, error))
}
