// The schedule on screen while the user edits it.

import { computed, ref } from 'vue'
import { systemTimeZone } from '#shared/calendar/zoned-time.ts'
import type { SchedulingSchedule, SchedulingScheduleInput } from '#shared/types/scheduling.ts'
import {
  areOverrideDraftsValid,
  type DateOverrideDraft,
  fromOverrideDrafts,
  fromWeeklyDraft,
  isWeeklyDraftValid,
  toOverrideDrafts,
  toWeeklyDraft,
  type WeeklyDayDraft,
} from './availability-draft.ts'

export type ScheduleDraft = {
  name: string
  timezone: string
  weekly: WeeklyDayDraft[]
  overrides: DateOverrideDraft[]
  /** The mailboxes whose events count as busy time. Null for all of them. */
  busyAccountIds: readonly string[] | null
}

const WORKING_DAYS = 5

const toScheduleDraft = (schedule?: SchedulingSchedule): ScheduleDraft => ({
  name: schedule?.name ?? '',
  timezone: schedule?.timezone || systemTimeZone(),
  weekly: toWeeklyDraft(schedule),
  overrides: toOverrideDrafts(schedule),
  busyAccountIds: schedule?.busyAccountIds ?? null,
})

/** A new schedule is open from Monday to Friday. */
export const newScheduleDraft = (name: string): ScheduleDraft => {
  const draft = toScheduleDraft()
  const weekly = draft.weekly.map((day, index) => ({ ...day, enabled: index < WORKING_DAYS }))
  return { ...draft, name, weekly }
}

export const hoursForServer = ({ timezone, weekly, overrides }: ScheduleDraft) =>
  ({
    timezone,
    weeklyHours: fromWeeklyDraft(weekly),
    dateOverrides: fromOverrideDrafts(overrides),
  }) satisfies SchedulingScheduleInput

/** Compares the sets of mailboxes, whatever their order. */
export const areSameMailboxes = (one: readonly string[] | null, other: readonly string[] | null): boolean =>
  buildMailboxSetKey(one) === buildMailboxSetKey(other)

const buildMailboxSetKey = (ids: readonly string[] | null): string =>
  JSON.stringify(ids && [...new Set(ids.map(id => id.trim().toLowerCase()))].sort())

const isSame = (one: unknown, other: unknown): boolean => JSON.stringify(one) === JSON.stringify(other)

/**
 * Combines the user's draft with the newest schedule. Each day and date that the user has not changed in any of the
 * `earlier` drafts comes from the newest schedule.
 */
const withChangesFromElsewhere = (
  draft: ScheduleDraft,
  earlier: readonly ScheduleDraft[],
  newest: ScheduleDraft,
): ScheduleDraft => {
  const choose = <Part>(partOf: (from: ScheduleDraft) => Part): Part =>
    partOf(earlier.every(known => isSame(partOf(known), partOf(draft))) ? newest : draft)
  const dates = new Set([...newest.overrides, ...draft.overrides].map(({ date }) => date))
  return {
    name: choose(({ name }) => name),
    timezone: choose(({ timezone }) => timezone),
    weekly: draft.weekly.map((day, index) => choose(({ weekly }) => weekly[index]) ?? day),
    overrides: [...dates].flatMap(
      date => choose(({ overrides }) => overrides.find(override => override.date === date)) ?? [],
    ),
    busyAccountIds: choose(({ busyAccountIds }) => busyAccountIds),
  }
}

export const useScheduleDraft = () => {
  const draft = ref(toScheduleDraft())
  /** The draft when it was last shown, as JSON. */
  const clean = ref(JSON.stringify(draft.value))

  const show = (shown: ScheduleDraft): void => {
    draft.value = shown
    clean.value = JSON.stringify(shown)
  }

  return {
    draft,
    isDirty: computed(() => JSON.stringify(draft.value) !== clean.value),
    isValid: computed(
      () => isWeeklyDraftValid(draft.value.weekly) && areOverrideDraftsValid(draft.value.overrides),
    ),
    /**
     * The draft, combined with changes made elsewhere since the schedule was shown. `sent` holds drafts whose saving
     * was not answered: the server may have them, so returning to the old hours counts as a change too.
     */
    mergeWithNewest: (newest: SchedulingSchedule, sent: readonly ScheduleDraft[]): ScheduleDraft =>
      withChangesFromElsewhere(draft.value, [JSON.parse(clean.value), ...sent], toScheduleDraft(newest)),
    copy: (): ScheduleDraft => JSON.parse(JSON.stringify(draft.value)),
    show,
    showSchedule: (schedule?: SchedulingSchedule): void => show(toScheduleDraft(schedule)),
  }
}
