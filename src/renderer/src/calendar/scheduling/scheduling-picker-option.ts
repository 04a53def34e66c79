import type { IconName } from '#renderer/core/icons.ts'

export type SchedulingPickerOption = Readonly<{
  /** Unique within the list. */
  value: string
  name: string
  detail?: string
  icon?: IconName
  /** Drawn instead of the icon. Markup, so only pictures of our own. */
  iconSvg?: string
  tags?: readonly string[]
  /** Other values for which this option counts as chosen. */
  aliases?: readonly string[]
  dividerBefore?: boolean
}>
