// What the cards of drafts share, and what outlives them. It ends with the user.

import { defineStore } from 'pinia'
import { listenToMain } from '#renderer/core/bridge.ts'
import { dismissToast } from '#renderer/core/toasts.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import type { VedovudFileScope } from './draft-binding.ts'

/** Times are ISO texts. */
export type DraftEnd =
  | Readonly<{
      kind: 'sent'
      at: string
      /** Addresses with commas between them. */
      to: string
      messageId: string | null
      /** The mailbox that has sent it, by id and by address. Null when only its file tells that it was sent. */
      accountId: string | null
      email: string | null
    }>
  | Readonly<{ kind: 'scheduled'; at: string; actionId: string | null }>
  /** It was scheduled, and then cancelled: from now on it is an ordinary draft. */
  | Readonly<{ kind: 'returned' }>
  | Readonly<{ kind: 'discarded' }>

type OpenCard = Readonly<{
  projectId: string
  saveUnsaved: () => unknown
  /** It begins with what an earlier card could not save. */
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
  // The main process ends the wait when it takes too long.
  listenToMain(main => main.app?.registerQuitDraftFlush(() => Promise.allSettled(unfinished)))

  // They take longer than the application waits, and are in no draft yet.
  listenToMain(main => main.app?.registerQuitDraftFlush(() => (uploads.size > 0 ? 'draft' : undefined)))

  /** The application waits for it before it quits. */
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

    /** The notice stays until that step, by whichever card of the file, has worked, or fails again. */
    showFailure(scope: VedovudFileScope, step: FailedStep, text: string, logKey: string): void {
      withdrawFailure(scope, step)
      failureToasts.set(`${step}:${keyOf(scope)}`, user.showToast({ tone: 'error', text, logKey }))
    },
    withdrawFailure,

    /** The user is asked before a quit ends them. */
    followUploads(uploading: Promise<unknown>): void {
      uploads.add(uploading)
      void uploading.finally(() => uploads.delete(uploading))
    },

    /** The next card of the file waits for it as well, or would offer to send the message again. */
    followSend(scope: VedovudFileScope, sending: Promise<void>): Promise<void> {
      if (scope.projectId && scope.path) sends.set(keyOf(scope), sending)
      return finishBeforeQuit(sending)
    },
    /** By whichever card. */
    isBeingSent(scope: VedovudFileScope): boolean {
      const sending = sends.get(keyOf(scope))
      return sending !== undefined && unfinished.has(sending)
    },
    /** Never rejects. */
    async untilSendEnds(scope: VedovudFileScope): Promise<void> {
      await Promise.allSettled([sends.get(keyOf(scope))])
    },

    /** The side pane and the dialog can show the same draft, which must not be sent from both. */
    endOf: (scope: VedovudFileScope): DraftEnd | undefined => state.ends.get(keyOf(scope)),
    tellEnd(scope: VedovudFileScope, end: DraftEnd): void {
      withdrawFailure(scope, 'save')
      withdrawFailure(scope, 'send')
      if (scope.projectId && scope.path) state.ends = new Map(state.ends).set(keyOf(scope), end)
    },

    /** Takes the place of an earlier card of the same file. Answers how to leave. */
    enter(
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
    /** For a card that has gone without having saved its words. */
    tryLater(scope: VedovudFileScope, save: () => unknown, pauseMs: number): void {
      retries.set(keyOf(scope), user.setTimeout(save, pauseMs))
    },
    /** No card of the file has opened since. */
    isLatest: (scope: VedovudFileScope, saveUnsaved: OpenCard['saveUnsaved']): boolean =>
      cards.get(keyOf(scope))?.saveUnsaved === saveUnsaved,
    /** Another card opens with the same words, and both would make a draft of them. */
    isTakenOver(scope: VedovudFileScope, saveUnsaved: OpenCard['saveUnsaved']): boolean {
      const latest = cards.get(keyOf(scope))
      return latest?.hasEarlierWords === true && latest.saveUnsaved !== saveUnsaved
    },
    /** That card has them now. */
    endRetry(scope: VedovudFileScope): void {
      retries.get(keyOf(scope))?.()
    },
    saveAllOf(projectId: string): void {
      for (const card of cards.values()) if (card.projectId === projectId) card.saveUnsaved()
    },
  }
})

const keyOf = ({ projectId, path }: VedovudFileScope): string => `${projectId}::${path}`
