/** Facts of a log line. They are written behind it as "name:value", `{ accountId }` as "account_id:…". */
export type LogFacts = Readonly<Record<string, unknown>>

/** Writes a line, followed by its facts, an error, or both: `log.warn('[Drafts] not saved', { emailId }, error)`. */
export type LogWriter = (line: string, ...details: readonly unknown[]) => void

/** A module's log. Ids are shortened, and secrets never go in. */
export type Log = Readonly<Record<'debug' | 'info' | 'warn' | 'error', LogWriter>>
