// Features whose use is measured in three steps: shown, started, ended.

import { buildEvent, type TelemetryEvent, type TelemetryValue } from './build-event.ts'

const DOMAINS = {
  mailbox_connect: 'app',
  second_account_add: 'app',
  inbox_list: 'mail',
  thread_open: 'mail',
  search: 'mail',
  compose: 'mail',
  reply: 'mail',
  reply_all: 'mail',
  forward: 'mail',
  send: 'mail',
  draft_save: 'mail',
  ai_reply_suggestions: 'agent',
  ai_agent_task: 'agent',
  ai_draft_generate: 'agent',
  ai_translate: 'agent',
  ai_summarize: 'agent',
  manage_today: 'agent',
  auto_classification: 'brain',
  skill_install: 'brain',
  skill_run: 'brain',
  calendar_view: 'calendar',
  event_detail: 'calendar',
  rsvp: 'calendar',
  join_meeting: 'calendar',
  create_event: 'calendar',
  print: 'mail',
  attachment_preview: 'mail',
  referral_invite: 'app',
} as const

export type FeatureKey = keyof typeof DOMAINS

export type FeatureStep = 'view' | 'start' | 'result'

type Feature = Readonly<{ domain: string } & Record<FeatureStep, string>>

/** Maps each feature to its domain and the names of its three events. */
export const FEATURES = Object.fromEntries(
  Object.entries(DOMAINS).map(([key, domain]) => [
    key,
    {
      domain,
      view: `vedovud_${key}_view`,
      start: `vedovud_${key}_start`,
      result: `vedovud_${key}_result`,
    },
  ]),
) as Readonly<Record<FeatureKey, Feature>>

export type FeatureUse = Readonly<{
  feature: FeatureKey
  /** Where in the application the feature was used. */
  surface: string
  accountProvider?: string | undefined
}>

type Dimensions = Readonly<Record<string, TelemetryValue | undefined>>

const stepProperties = ({ feature, surface, accountProvider }: FeatureUse, step: FeatureStep) => ({
  feature,
  step,
  platform: 'desktop',
  surface,
  account_provider: accountProvider,
})

export const buildFeatureStep = (input: FeatureUse, step: 'view' | 'start'): TelemetryEvent => {
  const feature = FEATURES[input.feature]
  return buildEvent(feature.domain, feature[step], stepProperties(input, step))
}

export const buildFeatureResult = (
  input: FeatureUse & Readonly<{ dims?: Dimensions; ok: boolean; reason?: string }>,
): TelemetryEvent => {
  const { domain, result } = FEATURES[input.feature]
  return buildEvent(domain, result, {
    ...stepProperties(input, 'result'),
    ...input.dims,
    ok: input.ok,
    reason: input.ok ? undefined : input.reason || 'error',
  })
}

/** Reports whether a new account is the user's first, and how many they have now. */
export const buildAccountAddSucceededDims = (input: {
  knownAccountCount: number
  mergedIntoExisting: boolean
}): Readonly<{ is_first_account: boolean; account_count: number }> => {
  const known = Math.max(0, Math.floor(input.knownAccountCount))
  const added = input.mergedIntoExisting ? 0 : 1
  return { is_first_account: known === 0 && added === 1, account_count: known + added }
}

/** Returns the provider of an account as the steps of a feature name it. */
export const featureProviderOf = (kind: string | null | undefined): string | undefined => kind || undefined

export const funnelProviderOf = (
  provider: string | null | undefined,
): 'gmail' | 'outlook' | 'imap' | 'unknown' | undefined => {
  if (!provider) return undefined
  if (provider === 'google') return 'gmail'
  return provider === 'outlook' || provider === 'imap' ? provider : 'unknown'
}

/** Whether to end the funnel of an attempt to add an account: once, when the attempt has ended. */
export const shouldCloseAddAccountFunnel = (input: {
  terminal: unknown
  funnelAlreadyClosed: boolean
}): boolean => Boolean(input.terminal) && !input.funnelAlreadyClosed
