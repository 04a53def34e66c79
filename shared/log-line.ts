import { isRecord } from './outside-values.ts'
import type { LogFacts } from './types/log.ts'

const MAXIMUM_CAUSES = 5
/** Stays undivided in log lines: a request of the assistant is searched for by this name in every log. */
const UNDIVIDED_NAME = 'reqId'

/** Writes one log line with its facts, and with the stack and the causes of its error. */
export const toLogLine = (line: string, ...details: readonly unknown[]): string =>
  [line, ...details.map(detail => (isFacts(detail) ? describeFacts(detail) : describeError(detail)))]
    .filter(text => text !== '')
    .join(' ')

const describeFacts = (facts: LogFacts): string =>
  Object.entries(facts)
    .map(([name, value]) => `${toLogName(name)}:${toLogWord(value)}`)
    .join(' ')

export const describeError = (error: unknown, remainingCauses = MAXIMUM_CAUSES): string => {
  if (!(error instanceof Error)) return error === undefined ? '' : String(error)
  const own = error.stack ?? `${error.name}: ${error.message}`
  if (error.cause === undefined || remainingCauses === 0) return own
  return `${own}\nCaused by: ${describeError(error.cause, remainingCauses - 1)}`
}

const isFacts = (detail: unknown): detail is LogFacts => isRecord(detail) && !(detail instanceof Error)

const toLogName = (name: string): string =>
  name === UNDIVIDED_NAME ? name : name.replace(/[A-Z]/g, letter => `_${letter.toLowerCase()}`)

/** Writes a dash for what is absent or empty. */
const toLogWord = (value: unknown): string =>
  (value instanceof Error ? value.message : String(value ?? '')) || '-'
