// Texts for the card of a booking link: why the link does not work as it should, and whose answer it is waiting for.

import type { SchedulingEventType, SchedulingHost, SchedulingProblem } from '#shared/types/scheduling.ts'
import { invitedLabel } from '../hosts/cohost-roster.ts'
import { hostKeyOf } from '../hosts/host-identity.ts'

type Params = Readonly<Record<string, string | number>>

/**
 * One problem as the card shows it, with translation keys instead of finished texts. `action`
 * tells `runCardAction` what to do.
 */
export type CardReasonLine = Readonly<{
  /** Lines with the same id have the same text. */
  id: string
  textKey: string
  textParams: Params
  /** Null where no single button can help. */
  actionKey: string | null
  actionParams: Params
  action: Readonly<{ kind: 'connect' | 'reconnect' | 'none' } | { kind: 'dontCount'; hostKey: string }>
}>

/**
 * Both counts are given even though the line speaks of only one group.
 */
export type CardAwaiting = Readonly<{
  invited: number
  expired: number
  lineKey: string
  lineParams: Params
}>

const KEYS = 'calendar.scheduling.card'

/** Problems that stop the whole link come first. */
const CODES_BY_PRIORITY = [
  'owner_no_calendar',
  'owner_calendar_unreadable',
  'schedule_no_calendar',
  'host_calendar_unreadable',
]

/**
 * Sorts before removing duplicates. The sort is stable, so equal priorities keep the given order,
 * and the first line with an id is the one that stays.
 */
export const cardReasonLines = (
  problems: readonly SchedulingProblem[] | undefined,
  hosts: readonly SchedulingHost[],
): readonly CardReasonLine[] => {
  const lines = (problems ?? [])
    .toSorted((one, other) => priorityOf(one) - priorityOf(other))
    .map(problem => lineFor(problem, hosts))
  return lines.filter((line, index) => lines.findIndex(({ id }) => id === line.id) === index)
}

const priorityOf = ({ code }: SchedulingProblem): number => {
  const priority = CODES_BY_PRIORITY.indexOf(code)
  // Unknown codes come after all known ones: `indexOf` gives -1, which would otherwise put them
  // first.
  return priority === -1 ? CODES_BY_PRIORITY.length : priority
}

export const lineFor = (
  { code, hostKey }: SchedulingProblem,
  hosts: readonly SchedulingHost[],
): CardReasonLine => {
  // A host that is not in the list, or whose name is blank, gets the "Unnamed" texts, which take
  // no parameters.
  const name = hosts.find(host => hostKeyOf(host) === hostKey)?.display_name.trim()
  const params: Params = name ? { name } : {}
  const ending = name ? '' : 'Unnamed'
  // The defaults describe a line without a button. The id includes the host, so the same problem
  // of two hosts gives two lines.
  const line = {
    id: hostKey ? `${code}:${hostKey}` : code,
    textParams: {},
    actionKey: null,
    actionParams: {},
    action: { kind: 'none' },
  } as const

  // The plain code replaces the id here, so the owner's problem appears once even if a host key
  // came with it.
  if (code === 'owner_no_calendar')
    return { ...line, id: code, textKey: `${KEYS}.ownerNoCalendar`, action: { kind: 'connect' } }
  if (code === 'owner_calendar_unreadable')
    return {
      ...line,
      id: code,
      textKey: `${KEYS}.ownerUnreadable`,
      actionKey: `${KEYS}.reconnect`,
      action: { kind: 'reconnect' },
    }
  if (code === 'schedule_no_calendar' && hostKey)
    return { ...line, textKey: `${KEYS}.hostNoCalendarLeft${ending}`, textParams: params }
  if (code === 'host_calendar_unreadable' && hostKey)
    return {
      ...line,
      textKey: `${KEYS}.hostUnreadable${ending}`,
      textParams: params,
      actionKey: `${KEYS}.dontCount${ending}`,
      actionParams: params,
      action: { kind: 'dontCount', hostKey },
    }
  // Also reached by a host problem without a host key. The shared id merges all such problems into
  // one line.
  return { ...line, id: 'unknown', textKey: `${KEYS}.unavailable` }
}

/** `v2` means that co-hosts share their calendar. Expired invitations are mentioned only when no others are open. */
export const cardAwaitingState = (
  { status, assignmentMode }: SchedulingEventType,
  hosts: readonly SchedulingHost[],
  v2: boolean,
): CardAwaiting | null => {
  if (!v2 || status !== 'active' || assignmentMode !== 'collective') return null
  // Leaves out the owner and hosts without co-host data, neither of whom owes an answer.
  const cohosts = hosts.filter(({ cohost }) => cohost && cohost.relationship !== 'owner')
  const withStatus = (wanted: string) => cohosts.filter(({ cohost }) => cohost?.cohost_status === wanted)
  const [invited, expired] = [withStatus('invited'), withStatus('expired')]

  // With one open and two expired invitations, the line is about the open one alone.
  const awaited = invited.length > 0 ? invited : expired
  const [first] = awaited
  if (!first) return null
  // Once somebody has joined, the user is no longer the only host, so the text differs.
  const awaiting = withStatus('joined').length > 0 ? 'awaitingNotChecked' : 'awaitingOnlyYou'
  const isOne = awaited.length === 1
  // A single person is named, several are counted: three open invitations beside a joined host
  // give `awaitingNotCheckedMany` with a count of 3.
  return {
    invited: invited.length,
    expired: expired.length,
    lineKey: `${KEYS}.${awaited === invited ? awaiting : 'expired'}${isOne ? 'One' : 'Many'}`,
    lineParams: isOne ? { name: invitedLabel(first) } : { count: awaited.length },
  }
}
