export type TurnResult = 'success' | 'stopped' | 'timeout' | 'error'

/** How a turn has ended, by the server's reason. That one is a word of many forms, such as "user_cancelled". */
export const turnResultFromReason = (reason: string | undefined): TurnResult => {
  const word = reason?.toLowerCase() ?? ''
  if (/stop|cancel|abort/.test(word)) return 'stopped'
  if (/timeout|timed_out/.test(word)) return 'timeout'
  return /error|fail/.test(word) ? 'error' : 'success'
}
