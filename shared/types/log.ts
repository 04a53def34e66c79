/** Written as "name:value" behind the line, `{ accountId }` as "account_id:…". */
export type LogFacts = Readonly<Record<string, unknown>>

/** After the line come its facts, an error, or both: `log.warn('[Drafts] save failed', { emailId }, error)`. */
export type LogWriter = (line: string, ...details: readonly unknown[]) => void

/** Where a module writes what happened, with shortened ids and no secrets. */
export type Log = Readonly<Record<'debug' | 'info' | 'warn' | 'error', LogWriter>>
