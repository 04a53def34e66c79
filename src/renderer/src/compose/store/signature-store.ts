// The signatures of the signed-in user, for the composer and the settings.

import { defineStore } from 'pinia'
import { computed, toRefs } from 'vue'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { unwrap } from '#renderer/mail/mail-error.ts'
import { useMail } from '#renderer/mail/mail-facade.ts'
import { sameEmail } from '#shared/mail/addresses.ts'
import { messageOf } from '#shared/outside-values.ts'
import type {
  NewSignature,
  Signature,
  SignatureAccountDefaults,
  SignaturePatch,
  SignatureSource,
  SignaturesPayload,
} from '#shared/types/signature.ts'
import { createOnce, deleteOnce, hasNewEntry } from './create-once.ts'
import { followServerList, type ServerListState } from './server-list.ts'

/**
 * `imported` and `skipped` add up to `total`, the number of signatures found at the provider.
 */
export type SignatureImport = Readonly<{ imported: number; skipped: number; total: number }>

/**
 * The payload's fields lose their readonly here, because each answer is written into the state in
 * place.
 */
type SignaturesState = ServerListState & {
  -readonly [Field in keyof SignaturesPayload]: SignaturesPayload[Field]
}

/** Stands in place of a signature's id: the account has no signature, whatever the user's default is. */
export const NO_SIGNATURE = 'none'

const NOTHING_IMPORTED: SignatureImport = { imported: 0, skipped: 0, total: 0 }

const log = getLogger('Signatures')

export const useSignatures = defineStore('signatures', () => {
  const mail = useMail()
  const user = useUserScope()
  const state = user.state<SignaturesState>(() => ({
    signatures: [],
    defaultSignatureId: null,
    defaultSignaturePerAccount: {},
    loaded: false,
    loading: false,
    error: null,
  }))
  // Imports have a queue apart from that of the changes. An import awaits `createSignature`, which
  // goes through `change`, so in that queue it would wait for itself.
  const activity = user.state(() => ({ lastImport: Promise.resolve() }))

  const findSignature = (id: string | null | undefined) => state.signatures.find(one => one.id === id)

  // The id that the server names goes first, then the first entry marked as default; null when
  // neither is found.
  const globalDefault = computed(
    () => findSignature(state.defaultSignatureId) ?? state.signatures.find(one => one.isDefault) ?? null,
  )

  // The id of a listed signature gives that one and `none` gives null. Anything else, such as the
  // id of a deleted signature or no address at all, gives the user's default.
  const getDefaultSignatureForAccount = (address: string | null | undefined): Signature | null => {
    const chosen = address ? state.defaultSignaturePerAccount[address] : undefined
    return chosen === NO_SIGNATURE ? null : (findSignature(chosen) ?? globalDefault.value)
  }

  const { refresh, ensureLoaded, change } = followServerList({
    user,
    state,
    read: mail.listSignatures,
    entries: () => state.signatures,
  })

  const createSignature = (signature: NewSignature): Promise<void> =>
    change(async () => {
      // Read when the change's turn comes, so that the list holds what earlier changes have left.
      // Before the first load an empty list says nothing about what is stored, so `isMade` then
      // stays false.
      const { loaded, signatures } = state
      const { name, content } = signature
      const answer = await createOnce({
        create: main => main.mail?.createSignature(signature),
        list: main => main.mail?.listSignatures(),
        isMade: listed => loaded && hasNewEntry(signatures, listed.signatures, { name, content }),
      })
      return unwrap(answer, 'createSignature')
    })
  const updateSignature = (id: string, patch: SignaturePatch) => change(() => mail.updateSignature(id, patch))
  const deleteSignature = (id: string): Promise<void> =>
    change(async () => {
      const answer = await deleteOnce({
        remove: main => main.mail?.deleteSignature(id),
        list: main => main.mail?.listSignatures(),
        isListed: ({ signatures }) => signatures.some(signature => signature.id === id),
      })
      return unwrap(answer, 'deleteSignature')
    })
  const setAccountDefaults = (defaults: SignatureAccountDefaults) =>
    change(() => mail.setSignatureAccountDefaults(defaults))

  /**
   * Lists the signatures that were imported from this account. Another account can have one of the same name, as all
   * without a name have here.
   */
  const listImported = (source: SignatureSource, address: string | null | undefined) =>
    state.signatures.filter(
      ({ source: from, appliedAccounts }) =>
        from === source &&
        (!address || appliedAccounts.length === 0 || appliedAccounts.some(one => sameEmail(one, address))),
    )

  // Creates the signatures one at a time. A failure rejects the import but leaves those already
  // stored, and a repeated import then skips them by name.
  const runImport = async (
    accountId: string,
    address: string | null | undefined,
    source: SignatureSource,
  ): Promise<SignatureImport> => {
    const isSameUser = user.fence()
    const readFromProvider = source === 'gmail' ? mail.syncGmailSignatures : mail.syncOutlookSignatures
    const { signatures: found } = await readFromProvider({ accountId })
    if (found.length === 0 || !isSameUser()) return NOTHING_IMPORTED
    // The taken names come from the list, so with an unloaded store no name would count as taken.
    await ensureLoaded()

    const takenNames = new Set(listImported(source, address).map(({ name }) => name.toLowerCase()))
    const newNames: string[] = []
    for (const { name: ownName, content } of found) {
      // The remaining signatures would be stored for the next user who signs in.
      if (!isSameUser()) return NOTHING_IMPORTED
      const name = ownName.trim() || i18n.global.t('mail.signature.importedFallbackName')
      if (takenNames.has(name.toLowerCase())) continue
      await createSignature({ name, content, source, ...(address && { appliedAccounts: [address] }) })
      // The name counts as taken from here on, so `Work` followed by `WORK ` in one answer gives
      // one signature.
      takenNames.add(name.toLowerCase())
      newNames.push(name)
    }

    // With nothing new, `newNames[0]` is undefined, no entry matches, and the account keeps its
    // default.
    const first = listImported(source, address).find(({ name }) => name === newNames[0])
    if (address && first && isSameUser()) {
      // The signatures are stored by now, so a refused default is only logged and the import still
      // succeeds.
      await setAccountDefaults({ [address]: first.id }).catch(error =>
        log.warn(`[Signatures] Imported signature not made the default reason:${messageOf(error)}`),
      )
    }
    return { imported: newNames.length, skipped: found.length - newNames.length, total: found.length }
  }

  /**
   * Imports the signatures of an account, except names that came from it before. Imports run one after the other, so
   * that each sees those of the last.
   */
  const importFromAccount = (...request: Parameters<typeof runImport>): Promise<SignatureImport> => {
    // The fence is set when the import is asked for, not when its turn comes, so an import still
    // waiting at a sign-out does not run for the next user.
    const isSameUser = user.fence()
    const running = activity.lastImport
      .then(() => (isSameUser() ? runImport(...request) : NOTHING_IMPORTED))
      .catch(error => {
        // An error after a sign-out becomes an empty result, because the user who asked has gone.
        if (isSameUser()) throw error
        return NOTHING_IMPORTED
      })
    // `allSettled` does not reject, so a failed import does not stop the ones behind it.
    activity.lastImport = Promise.allSettled([running]).then(() => undefined)
    return running
  }

  return {
    ...toRefs(state),
    globalDefault,
    getDefaultSignatureForAccount,
    refresh,
    ensureLoaded,
    createSignature,
    updateSignature,
    deleteSignature,
    setAccountDefaults,
    importFromAccount,
  }
})
