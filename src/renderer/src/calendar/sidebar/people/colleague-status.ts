import type { ColleagueOverlay } from '../../store/state.ts'

const FAILURES = new Map([
  ['colleague_calendar_forbidden', 'noAccess'],
  ['colleague_not_found', 'notFound'],
  ['no_outlook_account', 'noOutlookAccount'],
  ['no_calendar_account', 'noCalendarAccount'],
])

type Colleague = Pick<ColleagueOverlay, 'errorCode' | 'viewType' | 'isLoading' | 'preview' | 'name'>

/** Key of the message that says why less is shown of this colleague than of others. */
export const colleagueStatusKey = ({ errorCode, viewType, isLoading, preview }: Colleague): string | null => {
  if (errorCode) return `calendar.others.${FAILURES.get(errorCode) ?? 'loadFailed'}`
  // Until the first answer, a previewed colleague would otherwise seem to be free.
  if (preview && isLoading && !viewType) return 'common.loading'
  return viewType === 'free_busy' ? 'calendar.others.limitedDetails' : null
}

/** The second line of a colleague's row: why less is shown of them, or else their name. */
export const colleagueStatus = (colleague: Colleague, t: (key: string) => string): string | undefined => {
  const key = colleagueStatusKey(colleague)
  return key ? t(key) : (colleague.name ?? undefined)
}
