// Reads the skills of two servers: that of the agent, where users write their own, and that of the mail with the
// published library.

import { isRecord } from '#shared/outside-values.ts'
import {
  filledText,
  finiteNumber,
  recordOf,
  textOrNull,
  type WireRecord,
  wireBoolean,
  wireList,
  wireText,
} from '#shared/read-fields.ts'
import type { NativeAgentSkill, SkillSchedule } from '#shared/types/agent-home.ts'
import type { LocaleTexts } from '#shared/types/email-brain.ts'

type Preset = NativeAgentSkill & Readonly<{ order: number }>

/** The home page shows these two skills in exchanged positions. */
const EXCHANGED_SLUGS = ['find-it-for-me', 'meeting-prep']

/** Null for a card without a slug. */
export const _customCardToSkill = (value: unknown): NativeAgentSkill | null => {
  const card = recordOf(value)
  const slug = filledText(card.slug)
  if (!slug) return null
  return {
    slug,
    label: filledText(card.display_name) ?? filledText(card.label) ?? slug,
    labelI18n: null,
    sub: filledText(card.description) ?? null,
    subI18n: null,
    prompt: null,
    icon: filledText(card.icon) ?? null,
    order: null,
    // A card without this field is enabled if a version of the skill is installed.
    enabled: wireBoolean(card.enabled) ?? (card.installed_commit_sha ?? null) !== null,
    preset: false,
    ownerDorovId: filledText(card.owner_dorov_id) ?? null,
    autoExecute: card.auto_execute === true,
    schedule: _normalizeSkillSchedule(card.schedule),
    emailSurface: card.surface === 'email',
  }
}

/** Returns the library's skills for the home page, in its order. */
export const readPresets = (cards: unknown): readonly NativeAgentSkill[] => {
  const presets = wireList(cards).flatMap(card => readPreset(recordOf(card)) ?? [])
  const [first, second] = EXCHANGED_SLUGS.map(slug => presets.find(preset => preset.slug === slug))
  const exchangedOrders = new Map(
    first &&
      second && [
        [first.slug, second.order],
        [second.slug, first.order],
      ],
  )
  return presets
    .map(preset => ({ ...preset, order: exchangedOrders.get(preset.slug) ?? preset.order }))
    .sort((a, b) => a.order - b.order || a.label.localeCompare(b.label))
}

const readPreset = (card: WireRecord): Preset | undefined => {
  const home = recordOf(card.home)
  const [slug, label] = [filledText(card.slug), filledText(card.display_name)]
  const prompt = wireText(home.starter_prompt).trim()
  if (!slug || !label || !prompt) return undefined
  return {
    slug,
    label,
    labelI18n: _i18nMap(card.display_name_i18n),
    sub: filledText(home.subtitle) ?? null,
    subI18n: _i18nMap(home.subtitle_i18n),
    prompt,
    icon: filledText(home.icon) ?? null,
    order: finiteNumber(home.order) ?? 0,
    enabled: true,
    preset: true,
    ownerDorovId: filledText(card.owner_dorov_id) ?? null,
    autoExecute: null,
    schedule: null,
  }
}

export const _normalizeSkillSchedule = (value: unknown): SkillSchedule | null => {
  if (!isRecord(value)) return null
  const deliveryAccount = filledText(value.email_delivery_target)
  return {
    actionId: wireText(value.action_id),
    isActive: value.is_active !== false,
    pausedReason: filledText(value.paused_reason) ?? null,
    nextRunAt: textOrNull(value.next_run_at),
    scheduleConfig: recordOf(value.schedule_config),
    timeZone: wireText(value.time_zone),
    timeZoneCity: wireText(value.time_zone_city),
    emailDelivery: value.email_delivery === true,
    emailDeliveryAccounts: deliveryAccount === undefined ? null : [deliveryAccount],
  }
}

/** Null when no text is left. */
export const _i18nMap = (value: unknown): LocaleTexts | null => {
  const texts = Object.entries(recordOf(value)).flatMap(([locale, text]) =>
    typeof text === 'string' && text.trim() !== '' ? [[locale, text]] : [],
  )
  return texts.length > 0 ? Object.fromEntries(texts) : null
}
