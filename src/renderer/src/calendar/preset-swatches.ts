import { CALENDAR_COLOR_PRESETS, GOOGLE_EVENT_COLORS } from '#shared/calendar/constants.ts'
import type { ColorSwatch } from './color-swatches.vue'

const NAMES = new Map<string, string>(
  GOOGLE_EVENT_COLORS.map(({ name, color }) => [color, name.toLowerCase()]),
)

/** Where any colour will do, such as for a calendar. The key of each is its hex text. */
export const presetSwatches = (t: (key: string) => string): readonly ColorSwatch[] =>
  CALENDAR_COLOR_PRESETS.map(hex => ({ key: hex, hex, label: t(`calendar.color.names.${NAMES.get(hex)}`) }))
