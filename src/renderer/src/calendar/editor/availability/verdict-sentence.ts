// Says in a sentence whether the people of a meeting have time for it.

import type { Translate } from '#renderer/core/i18n/translate.ts'
import type { AvailabilityVerdict, SlotStatus } from './availability.ts'

/**
 * Further names are only counted, which keeps the sentence short however many people there are.
 */
const MAX_NAMES = 2

/** With `people`, the sentence gives the number of free people instead of names. */
export const describeVerdict = (
  { kind, names, unknownCount: count }: AvailabilityVerdict,
  {
    start,
    end,
    people,
  }: Readonly<{ start: string; end: string; people: readonly Readonly<{ status: SlotStatus }>[] | null }>,
  t: Translate,
): string => {
  // The total includes people whose times are unknown, but they do not count as free: one free,
  // one busy and one unknown give 1 of 3. When nobody's times are known, a ratio would read as if
  // nobody were free, so that case keeps its own sentence.
  if (people && kind !== 'noData') {
    const free = people.filter(({ status }) => status === 'free').length
    return t('agent.qorcal.availability.verdictRatio', { free, total: people.length, start, end })
  }
  switch (kind) {
    case 'conflict':
      return t('agent.qorcal.availability.verdictConflict', { names: listNames(names, t), start, end })
    case 'tentative':
      return t('agent.qorcal.availability.verdictTentative', { names: listNames(names, t) })
    case 'noData':
      return t('agent.qorcal.availability.verdictNoData', {})
    case 'free':
      return count > 0
        ? t('agent.qorcal.availability.verdictFreePartial', { start, end, count }, count)
        : t('agent.qorcal.availability.verdictFree', { start, end })
  }
}

const listNames = (names: readonly string[], t: Translate): string => {
  const shown = names.slice(0, MAX_NAMES).join(', ')
  // Zero or negative when all names fit. Three names give two shown and a count of 1.
  const count = names.length - MAX_NAMES
  return count > 0 ? t('agent.qorcal.availability.nameOverflow', { names: shown, count }) : shown
}
