import type { ColleagueOverlay } from '../../store/state.ts'

const FAILURES = new Map([
  ['colleague_calendar_forbidden', 'noAccess'],
  ['colleague_not_found', 'notFound'],
  ['no_outlook_account', 'noOutlookAccount'],
  ['no_calendar_account', 'noCalendarAccount'],
])

type Colleague = Pick<ColleagueOverlay, 'errorCode' | 'viewType' | 'isLoading' | 'preview' | 'name'>

/** The message that says why less is shown of a colleague than of others. */
export const colleagueStatusKey = ({ errorCode, viewType, isLoading, preview }: Colleague): string | null => {
  if (errorCode) return `calendar.others.${FAILURES.get(errorCode) ?? 'loadFailed'}`
  // Whoever is looked up would seem to have time until the first answer.
  if (preview && isLoading && !viewType) return 'common.loading'
  return viewType === 'free_busy' ? 'calendar.others.limitedDetails' : null
}

/** What stands below the address: why less is shown, or else who it is. */
export const colleagueStatus = (colleague: Colleague, t: (key: string) => string): string | undefined => {
  const key = colleagueStatusKey(colleague)
  return key ? t(key) : (colleague.name ?? undefined)
}
