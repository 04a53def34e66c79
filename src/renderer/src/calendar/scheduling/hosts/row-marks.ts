// The icon and colour of a host's row.

import type { IconName } from '#renderer/core/icons.ts'
import type { HostRow } from './roster-draft.ts'

type Marked = Pick<HostRow, 'state' | 'switchValue'>

const ICONS: Partial<Record<HostRow['state'], IconName>> = {
  invited: 'mail',
  expired: 'clock',
  undeliverable: 'alertCircle',
  unreadable: 'alertCircle',
  not_sharing: 'alertCircle',
}

/**
 * The switch counts only in these two states. An invited host whose switch is on still gets the
 * mail icon and a neutral tone.
 */
const isChecked = ({ state, switchValue }: Marked): boolean =>
  (state === 'joined' || state === 'shared') && switchValue

export const statusIcon = (row: Marked): IconName | undefined => (isChecked(row) ? 'check' : ICONS[row.state])

export const rowTone = (row: Marked): 'good' | 'warning' | 'neutral' => {
  if (isChecked(row)) return 'good'
  // The tone follows the icon, so a state that is given alertCircle above becomes a warning too.
  return ICONS[row.state] === 'alertCircle' ? 'warning' : 'neutral'
}
