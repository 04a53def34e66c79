export type TurnResult = 'success' | 'stopped' | 'timeout' | 'error'

/** Classifies the server's reason for the end of a turn. The reason has many forms, such as "user_cancelled". */
export const turnResultFromReason = (reason: string | undefined): TurnResult => {
  const word = reason?.toLowerCase() ?? ''
  if (/stop|cancel|abort/.test(word)) return 'stopped'
  if (/timeout|timed_out/.test(word)) return 'timeout'
  return /error|fail/.test(word) ? 'error' : 'success'
}
