// Marks conversations that have returned from a snooze: by a chip until they are opened, and then by a hint.

import { computed, watch } from 'vue'
import { formatMailRowTime } from '#renderer/core/formats/mail-time.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { mailTelemetry } from '#renderer/core/telemetry/mail-telemetry.ts'
import { isEarlyWake } from '#shared/mail/snooze.ts'
import { countHistoryTooltipImpression, resurfaceChipKey } from '../../store/email/resurfaced.ts'
import type { ListModel } from '../list-model.ts'
import type { ListEntry } from '../list-types.ts'
import { usePulses } from './line-pulses.ts'

const RESURFACE_PULSE_MS = 1600

export const useResurfaceChips = ({ store, dateLocale, today }: ListModel) => {
  /** The conversations to mark. Those that returned early because of new mail need no mark. */
  const records = computed(() =>
    [...store.resurfacedByAccount].flatMap(([accountId, threads]) =>
      [...threads]
        .filter(([, record]) => !isEarlyWake(record))
        .map(([threadId, record]) => ({ ...record, key: resurfaceChipKey(accountId, threadId) })),
    ),
  )
  // Acknowledging moves a conversation from this set to the map below, so it has either a chip or
  // a hint, not both.
  const resurfaceChipKeys = computed(
    () => new Set(records.value.filter(({ acknowledged }) => !acknowledged).map(({ key }) => key)),
  )
  const previouslySnoozed = computed(
    () =>
      new Map(
        records.value
          .filter(({ acknowledged }) => acknowledged)
          .map(({ key, snoozedUntil }) => [key, snoozedUntil]),
      ),
  )

  const { keys: resurfacePulseKeys, start } = usePulses(RESURFACE_PULSE_MS)
  // Plain sets, since nothing on the page depends on them. They keep what was counted for as long
  // as the list lives, so a chip that goes and comes back is not counted again.
  const countedChips = new Set<string>()
  const countedTooltips = new Set<string>()
  watch(
    resurfaceChipKeys,
    (keys, before) => {
      const uncounted = keys.difference(countedChips)
      for (const key of uncounted) countedChips.add(key)
      if (uncounted.size > 0) mailTelemetry.snoozeChipShown({ count: uncounted.size })
      // Chips that appear when there were none, as on the first run, do not pulse. When the set
      // goes from a to a and b, only b is counted and only b pulses.
      if (before?.size) start([...keys.difference(before)])
    },
    { immediate: true },
  )

  return {
    hasResurfaceChip: (entry: ListEntry): boolean => resurfaceChipKeys.value.has(chipKeyOf(entry)),
    isResurfacePulsing: (entry: ListEntry): boolean => resurfacePulseKeys.value.has(chipKeyOf(entry)),

    // Gives undefined for a line without an acknowledged record, which includes one that still
    // shows its chip.
    rowPreviouslySnoozedTooltip(entry: ListEntry): string | undefined {
      const snoozedUntil = previouslySnoozed.value.get(chipKeyOf(entry))
      if (!snoozedUntil) return undefined
      const when = formatMailRowTime(snoozedUntil, dateLocale.value, today.value)
      return i18n.global.t('mail.snooze.previouslySnoozedTooltip', { when })
    },

    onDateCellEnter(entry: ListEntry): void {
      const key = chipKeyOf(entry)
      const snoozedUntil = previouslySnoozed.value.get(key)
      // The set is handed over so that repeated visits to the same line can be told from the
      // first: entering it twice for one snooze sends one event.
      if (snoozedUntil && countHistoryTooltipImpression(countedTooltips, key, snoozedUntil))
        mailTelemetry.snoozeHistoryTooltipShown()
    },
  }
}

/** The key of a line's chip. Empty for a line of a single message. */
const chipKeyOf = ({ email, isThreadMember }: ListEntry): string =>
  !isThreadMember && email.accountId && email.threadId
    ? resurfaceChipKey(email.accountId, email.threadId)
    : ''
