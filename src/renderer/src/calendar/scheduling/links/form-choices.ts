// The choices in the editor of a booking link, and how they change the draft.

import { i18n } from '#renderer/core/i18n/i18n.ts'
import type {
  SchedulingQuestionType,
  SchedulingVideoProviderId,
  SchedulingVideoProviderOption,
} from '#shared/types/scheduling.ts'
import type { SchedulingPickerOption } from '../scheduling-picker-option.ts'
import type { EventTypeDraft, QuestionDraft } from './event-type-draft.ts'
import type { MeetingApp, MeetingPlace } from './location-options.ts'

export const DURATIONS = [10, 15, 20, 25, 30, 45, 50, 60, 90, 120]
export const INCREMENTS = [5, 10, 15, 20, 30, 60]
export const BUFFERS = [0, 5, 10, 15, 30, 45, 60]

/** Includes the stored value, even if it is not among the offered ones. */
export const minuteOptions = (
  offered: readonly number[],
  stored: number,
  zeroKey?: string,
): readonly SchedulingPickerOption[] => {
  const { t } = i18n.global
  const minutes = [...new Set([...offered, stored])].filter(Number.isFinite).sort((one, other) => one - other)
  return minutes.map(n => ({
    value: String(n),
    name: n === 0 && zeroKey ? t(zeroKey) : t('calendar.scheduling.minutes', { n }),
  }))
}

type CalendarAccounts = readonly Readonly<{ id: string; displayEmail: string }>[]

/** Whether the link's calendar belongs to a mailbox that is no longer connected. */
export const isCalendarBindingStale = (calendarId: string, accounts: CalendarAccounts): boolean =>
  calendarId !== '' && accounts.every(({ id }) => id !== calendarId)

export const calendarOptions = (
  calendarId: string,
  accounts: CalendarAccounts,
): readonly SchedulingPickerOption[] => [
  ...(calendarId ? [] : [{ value: '', name: i18n.global.t('calendar.scheduling.calendarAccountDefault') }]),
  ...accounts.map(({ id, displayEmail }) => ({ value: id, name: displayEmail })),
  ...(isCalendarBindingStale(calendarId, accounts)
    ? [{ value: calendarId, name: calendarId.replace(/^(?:gmail|google|outlook)-/, '') }]
    : []),
]

type Location = Pick<EventTypeDraft, 'locationType' | 'videoProvider'>

export const locationPickerValue = ({ locationType, videoProvider }: Location): string =>
  locationType === 'video' ? `video:${videoProvider}` : locationType

/** `value` belongs to an option of `locationOptions`. */
export const applyLocationPick = (draft: Location, value: string): void => {
  const [type, provider] = value.split(':')
  draft.locationType = type as MeetingPlace | 'video'
  if (provider) draft.videoProvider = provider as SchedulingVideoProviderId
}

/** The app for the link's video meetings, if the user still has to connect it. */
export const findUnconnectedApp = (
  { locationType, videoProvider }: Location,
  automaticApp: MeetingApp | undefined,
  providers: readonly SchedulingVideoProviderOption[],
): SchedulingVideoProviderId | undefined => {
  if (locationType !== 'video') return undefined
  const app = videoProvider === 'auto' ? automaticApp : videoProvider
  return providers.find(
    ({ id, available, requiresConnection }) => id === app && !available && requiresConnection,
  )?.id
}

/** Whether a new slug would break an address that people may already have. */
export const slugChangeBreaksLink = (originalSlug: string, slug: string): boolean =>
  originalSlug !== '' && slug.trim() !== originalSlug

export const addQuestion = (questions: QuestionDraft[], nowMs = Date.now()): void => {
  const id = `q-${nowMs.toString(36)}-${questions.length + 1}`
  questions.push({ id, label: '', type: 'text', required: false })
}

/** Changes the type of a question. Options with text are kept, in case the user changes the type back. */
export const setQuestionType = (question: QuestionDraft, type: SchedulingQuestionType): void => {
  question.type = type
  const hasOptions = question.options?.some(option => option.trim() !== '')
  if (type !== 'select' && !hasOptions) delete question.options
  if (type === 'select' && !question.options?.length) question.options = ['']
}
