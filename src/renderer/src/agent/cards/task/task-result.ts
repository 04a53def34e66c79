/** Extracts a helper's answer, without the parts that only the agent needs. */
export const taskSummaryOf = (result: string): string => {
  const opening = '<task_result>'
  const start = result.indexOf(opening) + opening.length
  const end = result.includes(opening) ? result.indexOf('</task_result>', start) : -1
  return (end < 0 ? result.replace(/^task_id:[^\S\r\n]*\S.*/m, '') : result.slice(start, end)).trim()
}
