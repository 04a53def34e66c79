// The settings of the promotional line: whether it goes into the user's mail, for all accounts and for each.

import { defineStore } from 'pinia'
import { computed, toRefs } from 'vue'
import { IPC_UNAVAILABLE } from '#renderer/core/bridge.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { MailIpcError } from '#renderer/mail/mail-error.ts'
import { useMail } from '#renderer/mail/mail-facade.ts'
import { useEmailStore } from '#renderer/mail/store/email/email-store.ts'
import { messageOf } from '#shared/outside-values.ts'
import { omitUndefined } from '#shared/read-fields.ts'
import type { PromoSignatureChange, PromoSignatureSettings } from '#shared/types/promo-signature.ts'

type PromoSignatureState = {
  settings: PromoSignatureSettings | null
  loaded: boolean
  loading: boolean
  saving: boolean
  /** The error of the last load or change, if that has failed. */
  error: string | null
}

type CreateChange = (settings: PromoSignatureSettings | null) => PromoSignatureChange

export const usePromoSignature = defineStore('promoSignature', () => {
  const mail = useMail()
  const user = useUserScope()
  const state = user.state<PromoSignatureState>(() => ({
    settings: null,
    loaded: false,
    loading: false,
    saving: false,
    error: null,
  }))
  const activity = user.state(() => ({
    sharedRead: Promise.resolve(),
    lastWrite: Promise.resolve(),
    hasWritten: false,
  }))

  /**
   * Applies the settings to the accounts. From the first change in this window on, the next mail follows these
   * settings, and no longer what its account says.
   */
  const applyToAccounts = ({ enabled = true, disabledAccountIds = [] }: PromoSignatureSettings): void =>
    useEmailStore().applyPromoSignatureSettings(enabled, disabledAccountIds)

  const read = async (): Promise<void> => {
    const isSameUser = user.fence()
    const known = state.settings
    state.loading = true
    try {
      const answer = await mail.getPromoSignatureSettings()
      if (!isSameUser()) return
      state.error = null
      // The answer may be older than a change that was made meanwhile.
      if (state.saving || state.settings !== known) return
      state.settings = fillFromKnown(answer, known)
      state.loaded = true
      // Another device may have changed the settings since.
      if (activity.hasWritten) applyToAccounts(state.settings)
    } catch (error) {
      if (!isSameUser()) return
      state.error = messageOf(error)
      throw error
    } finally {
      if (isSameUser()) state.loading = false
    }
  }

  const refresh = (): Promise<void> => {
    if (!state.loading) activity.sharedRead = read()
    return activity.sharedRead
  }

  const ensureLoaded = async (): Promise<void> => {
    if (!state.loaded) await refresh()
  }

  /** Changes the settings. The switches show the change at once, and go back if the server refuses it. */
  const write = async (createChange: CreateChange): Promise<void> => {
    const isSameUser = user.fence()
    const before = state.settings
    state.settings = { ...before, ...createChange(before) }
    state.saving = true
    try {
      // The server takes the list of accounts as a whole, and another device may have changed it.
      const newest = fillFromKnown(await mail.getPromoSignatureSettings(), before)
      if (!isSameUser()) return
      const change = createChange(newest)
      const answer = await mail.updatePromoSignatureSettings(change)
      if (!isSameUser()) return
      const stored = { ...newest, ...change, ...omitUndefined(answer) }
      Object.assign(state, { settings: stored, error: null })
      activity.hasWritten = true
      applyToAccounts(stored)
    } catch (error) {
      if (!isSameUser()) return
      Object.assign(state, { settings: before, error: messageOf(error) })
      throw error
    } finally {
      if (isSameUser()) state.saving = false
    }
  }

  /** Sends the changes one after the other, because each sends the whole list that the one before has left. */
  const queueWrite = async (createChange: CreateChange): Promise<void> => {
    const isSameUser = user.fence()
    await ensureLoaded()
    if (!isSameUser()) return
    const writing = activity.lastWrite.then(() => (isSameUser() ? write(createChange) : undefined))
    activity.lastWrite = writing.catch(() => undefined)
    await writing
  }

  const isAccountEnabled = (accountId: string): boolean =>
    !state.settings?.disabledAccountIds?.includes(accountId)

  return {
    ...toRefs(state),
    /** A setting that the server has never reported counts as on. */
    enabled: computed(() => state.settings?.enabled ?? true),
    campaignLine: computed(() => state.settings?.campaignLine ?? null),
    offHint: computed(() => state.settings?.offHint ?? null),
    confirmLine: computed(() => state.settings?.confirmLine ?? null),
    /** The account's own switch, whatever the one for all accounts says. */
    isAccountEnabled,
    refresh,
    /**
     * Reads what another device may have changed. Until the first change in this window, the accounts themselves tell
     * it.
     */
    renew: async (): Promise<void> => {
      if (activity.hasWritten) await refresh()
    },
    ensureLoaded,
    setGlobalEnabled: (enabled: boolean) => queueWrite(() => ({ enabled })),
    setAccountEnabled: (accountId: string, isEnabled: boolean) =>
      queueWrite(settings => {
        const others = settings?.disabledAccountIds?.filter(id => id !== accountId) ?? []
        return { disabledAccountIds: isEnabled ? others : [...others, accountId] }
      }),
  }
})

/** Adds the known values to an answer, because the server leaves out settings that were never changed. */
const fillFromKnown = (
  answer: PromoSignatureSettings,
  known: PromoSignatureSettings | null,
): PromoSignatureSettings => ({
  ...answer,
  enabled: answer.enabled ?? known?.enabled,
  disabledAccountIds: answer.disabledAccountIds ?? known?.disabledAccountIds,
})

const REASONS: Readonly<Record<string, string>> = {
  EOFFLINE: 'offline',
  ETIMEDOUT: 'timeout',
  ENETWORK: 'network',
  [IPC_UNAVAILABLE]: 'ipc_unavailable',
  needs_reauth: 'unauthorized',
}

/** Names the reason of a failure for usage events. */
export const promoSignatureFailureReason = (error: unknown): string => {
  if (!(error instanceof MailIpcError)) return 'unknown'
  if (error.code) return REASONS[error.code] ?? 'server_rejected'
  return error.status ? 'server_rejected' : 'unknown'
}
