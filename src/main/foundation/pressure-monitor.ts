// Evidence that the machine, not the application, is slow. The HTTP client and the boundary recorder write here,
// so this file imports nothing of the foundation.

type SlowOperation = Readonly<{ atMs: number; durationMs: number }>

const PRESSURE_WINDOW_MS = 60_000

const slowOperations = new Map<string, readonly SlowOperation[]>()

/** Notes one slow operation of a domain such as "http" or "db_rpc". */
export const notePressureSlowOp = (domain: string, nowMs: number, durationMs: number): void => {
  const recent = slowOperations.get(domain)?.filter(({ atMs }) => nowMs - atMs < PRESSURE_WINDOW_MS) ?? []
  slowOperations.set(domain, [...recent, { atMs: nowMs, durationMs }])
}
