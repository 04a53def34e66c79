// What the cards of drafts share, and the work that continues after a card has closed. Ends at sign-out.

import { defineStore } from 'pinia'
import { listenToMain } from '#renderer/core/bridge.ts'
import { dismissToast } from '#renderer/core/toasts.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import type { VedovudFileScope } from './draft-binding.ts'

/** What has happened to a draft. All times are ISO texts. */
export type DraftEnd =
  | Readonly<{
      kind: 'sent'
      at: string
      /** Addresses, separated by commas. */
      to: string
      messageId: string | null
      /** The id and address of the account that has sent the message. Null when only the file says that it was sent. */
      accountId: string | null
      email: string | null
    }>
  | Readonly<{ kind: 'scheduled'; at: string; actionId: string | null }>
  /** The message was scheduled and then cancelled, so it is an ordinary draft again. */
  | Readonly<{ kind: 'returned' }>
  | Readonly<{ kind: 'discarded' }>

type OpenCard = Readonly<{
  projectId: string
  saveUnsaved: () => unknown
  /** The card opened with a text that an earlier one could not save. */
  hasEarlierWords: boolean
}>

type FailedStep = 'save' | 'send'

export const useOpenDrafts = defineStore('agentOpenDrafts', () => {
  const user = useUserScope()
  const state = user.state(() => ({ ends: new Map<string, DraftEnd>() }))
  const cards = new Map<string, OpenCard>()
  const uploads = new Set<Promise<unknown>>()
  user.onSignOut(() => {
    cards.clear()
    uploads.clear()
  })
  const retries = new Map<string, () => void>()

  const unfinished = new Set<Promise<unknown>>()
  // The main process limits how long this can take.
  listenToMain(main => main.app?.registerQuitDraftFlush(() => Promise.allSettled(unfinished)))

  // Unfinished uploads belong to no draft yet, and take longer than a quit can wait. So the user is asked first.
  listenToMain(main => main.app?.registerQuitDraftFlush(() => (uploads.size > 0 ? 'draft' : undefined)))

  /** Makes the application wait for this work before it quits. */
  const finishBeforeQuit = <Result>(work: Promise<Result>): Promise<Result> => {
    unfinished.add(work)
    const forget = () => void unfinished.delete(work)
    work.then(forget, forget)
    return work
  }

  /** The last send of each file. */
  const sends = new Map<string, Promise<void>>()

  const failureToasts = new Map<string, string>()
  const withdrawFailure = (scope: VedovudFileScope, step: FailedStep): void =>
    dismissToast(failureToasts.get(`${step}:${keyOf(scope)}`) ?? '')

  return {
    fence: user.fence,
    showToast: user.showToast,
    finishBeforeQuit,

    /** The message stays until this step succeeds or fails again, in any card of the file. */
    showFailure(scope: VedovudFileScope, step: FailedStep, text: string, logKey: string): void {
      withdrawFailure(scope, step)
      failureToasts.set(`${step}:${keyOf(scope)}`, user.showToast({ tone: 'error', text, logKey }))
    },
    withdrawFailure,

    /** Before a quit would interrupt these uploads, the user is asked. */
    trackUploads(uploading: Promise<unknown>): void {
      uploads.add(uploading)
      void uploading.finally(() => uploads.delete(uploading))
    },

    /** The next card of the file waits for this send. Otherwise it would offer to send the message again. */
    trackSend(scope: VedovudFileScope, sending: Promise<void>): Promise<void> {
      if (scope.projectId && scope.path) sends.set(keyOf(scope), sending)
      return finishBeforeQuit(sending)
    },
    /** Whether any card is sending this draft. */
    isBeingSent(scope: VedovudFileScope): boolean {
      const sending = sends.get(keyOf(scope))
      return sending !== undefined && unfinished.has(sending)
    },
    /** Never rejects. */
    async waitForSendEnd(scope: VedovudFileScope): Promise<void> {
      await Promise.allSettled([sends.get(keyOf(scope))])
    },

    /** The side pane and the dialog can show the same draft, which must be sent only once. */
    endOf: (scope: VedovudFileScope): DraftEnd | undefined => state.ends.get(keyOf(scope)),
    reportEnd(scope: VedovudFileScope, end: DraftEnd): void {
      withdrawFailure(scope, 'save')
      withdrawFailure(scope, 'send')
      if (scope.projectId && scope.path) state.ends = new Map(state.ends).set(keyOf(scope), end)
    },

    /** Registers a card, which replaces an earlier one of the same file. The returned function removes it. */
    registerCard(
      scope: VedovudFileScope,
      saveUnsaved: OpenCard['saveUnsaved'],
      hasEarlierWords = false,
    ): () => void {
      const [key, card] = [keyOf(scope), { projectId: scope.projectId, saveUnsaved, hasEarlierWords }]
      cards.set(key, card)
      return () => {
        if (cards.get(key) === card) cards.delete(key)
      }
    },
    /** Retries the save of a card that has closed with unsaved changes. */
    scheduleRetry(scope: VedovudFileScope, save: () => unknown, pauseMs: number): void {
      retries.set(keyOf(scope), user.setTimeout(save, pauseMs))
    },
    /** Whether no other card of the file has been opened since. */
    isLatest: (scope: VedovudFileScope, saveUnsaved: OpenCard['saveUnsaved']): boolean =>
      cards.get(keyOf(scope))?.saveUnsaved === saveUnsaved,
    /** Whether another card was opened with the same unsaved text. If both saved it, there would be two drafts. */
    isTakenOver(scope: VedovudFileScope, saveUnsaved: OpenCard['saveUnsaved']): boolean {
      const latest = cards.get(keyOf(scope))
      return latest?.hasEarlierWords === true && latest.saveUnsaved !== saveUnsaved
    },
    /** Called when a new card has taken over the unsaved text. */
    cancelRetry(scope: VedovudFileScope): void {
      retries.get(keyOf(scope))?.()
    },
    saveAllOf(projectId: string): void {
      for (const card of cards.values()) if (card.projectId === projectId) card.saveUnsaved()
    },
  }
})

const keyOf = ({ projectId, path }: VedovudFileScope): string => `${projectId}::${path}`
