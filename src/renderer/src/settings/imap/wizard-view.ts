// The types of the wizard's inputs and events.

import type { ProviderLogoName } from '#renderer/components/provider-logos.ts'
import type { ImapProfile } from '#shared/mail/imap-profiles.ts'
import type { HelpLinkType } from './provider-profiles.ts'

export type ImapProviderCard = Readonly<{
  profile: ImapProfile
  displayName: string
  logo: ProviderLogoName | null
  /** Whether there is advice for exactly this provider. */
  guided: boolean
  disabled: boolean
}>

/** A step that is reported as a usage event. */
export type ImapWizardMoment =
  | Readonly<{ name: 'provider_selected' | 'preflight_completed'; profile: ImapProfile }>
  | Readonly<{ name: 'help_opened'; profile: ImapProfile; link_type: HelpLinkType }>
