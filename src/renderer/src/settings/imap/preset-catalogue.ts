// Loads the providers that the backend knows, and whether an agent may help when the set-up has failed.

import { computed, ref, shallowRef } from 'vue'
import { imapProviderLogo } from '#renderer/components/provider-logos.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { useMail } from '#renderer/mail/mail-facade.ts'
import { imapProfileLabel } from '#shared/mail/imap-profiles.ts'
import type { ImapSmtpDiscovery, ImapSmtpPreset } from '#shared/types/imap-setup.ts'
import { hasGuidedSetup } from './provider-profiles.ts'
import type { ImapProviderCard } from './wizard-view.ts'

const log = getLogger('Settings')

/** Makes calls that overlap share one run of the work. */
const shareRun = (work: () => Promise<void>): (() => Promise<void>) => {
  let running: Promise<void> | null = null
  return () => {
    running ??= work().finally(() => {
      running = null
    })
    return running
  }
}

export const usePresetCatalogue = () => {
  const presets = shallowRef<readonly ImapSmtpPreset[]>([])
  const isLoading = ref(false)
  const hasFailed = ref(false)
  const offersAgent = ref(false)
  const hasFreeAgentChat = ref(false)

  const readCatalogue = async (): Promise<readonly ImapSmtpPreset[]> => {
    const catalogue = await useMail().listImapSmtpCatalog()
    offersAgent.value = catalogue.agentHandoff
    hasFreeAgentChat.value = catalogue.agentHandoffFree
    return catalogue.presets
  }

  const load = shareRun(async () => {
    isLoading.value = true
    hasFailed.value = false
    try {
      presets.value = await readCatalogue()
      hasFailed.value = presets.value.length === 0
    } catch (error) {
      log.error('[Settings] listImapSmtpPresets failed', error)
      hasFailed.value = true
    }
    isLoading.value = false
  })

  const refreshAgentOffer = shareRun(async () => {
    try {
      await readCatalogue()
    } catch (error) {
      log.warn('[Settings] hand-off offer refresh failed', error)
    }
  })

  /** The providers that take a password here. One with a sign-in page of its own does not. */
  const passwordPresets = computed(() =>
    presets.value.filter(({ credentialKind }) => credentialKind !== 'oauth2'),
  )
  const findPreset = (profile: string | null | undefined): ImapSmtpPreset | undefined =>
    passwordPresets.value.find(preset => preset.profile === profile)

  return {
    isLoading,
    hasFailed,
    offersAgent,
    hasFreeAgentChat,
    findPreset,

    /** Called at each start of the wizard. */
    async ensureLoaded(): Promise<void> {
      if (presets.value.length === 0) await load()
      else if (!hasFreeAgentChat.value) void refreshAgentOffer()
    },

    cards: (customName: string, disabled: boolean): readonly ImapProviderCard[] => [
      ...passwordPresets.value.map(({ profile, displayName }) => ({
        profile,
        displayName: displayName || imapProfileLabel(profile),
        logo: imapProviderLogo(profile),
        guided: hasGuidedSetup(profile),
        disabled,
      })),
      { profile: 'custom', displayName: customName, logo: 'anyMailbox', guided: false, disabled },
    ],

    /**
     * Changes the result of a lookup if its provider cannot be connected with a password here: then only the servers
     * that were found can help.
     */
    connectableDiscovery(found: ImapSmtpDiscovery): ImapSmtpDiscovery {
      if (found.kind !== 'preset' || findPreset(found.profile)) return found
      return { ...found, kind: found.imap || found.smtp ? 'custom' : 'none', profile: null }
    },
  }
}

export type PresetCatalogue = ReturnType<typeof usePresetCatalogue>
