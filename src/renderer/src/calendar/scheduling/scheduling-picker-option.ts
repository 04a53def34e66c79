import type { IconName } from '#renderer/core/icons.ts'

export type SchedulingPickerOption = Readonly<{
  /** Unique within the list. */
  value: string
  name: string
  detail?: string
  icon?: IconName
  /** Shown instead of the icon. This is inserted as markup, so only our own pictures are allowed. */
  iconSvg?: string
  tags?: readonly string[]
  /** Further values for which this option counts as chosen. */
  aliases?: readonly string[]
  dividerBefore?: boolean
}>
