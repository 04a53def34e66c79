import { CALENDAR_COLOR_PRESETS, GOOGLE_EVENT_COLORS } from '#shared/calendar/constants.ts'
import type { ColorSwatch } from './color-swatches.vue'

const NAMES = new Map<string, string>(
  GOOGLE_EVENT_COLORS.map(({ name, color }) => [color, name.toLowerCase()]),
)

/**
 * Swatches of the preset colours, for a choice that can take any colour, such as that of a calendar. Each key is the
 * hex colour.
 */
export const presetSwatches = (t: (key: string) => string): readonly ColorSwatch[] =>
  CALENDAR_COLOR_PRESETS.map(hex => ({ key: hex, hex, label: t(`calendar.color.names.${NAMES.get(hex)}`) }))
