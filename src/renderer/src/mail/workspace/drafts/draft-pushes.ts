// What happens to the open draft elsewhere: a server gives it new ids, it is written on, or it is deleted.

import { useEventListener } from '@vueuse/core'
import { htmlToPlain } from '#renderer/core/html/html-to-plain.ts'
import type { WorkspaceContext } from '../workspace-context.ts'
import { contentEqualsBaseline, contentOfSnapshot, followNewIds } from './draft-content.ts'
import type { DraftSession } from './draft-session.ts'

type Context = WorkspaceContext<
  | 'emptyComposer'
  | 'findOpenDraft'
  | 'forgetAiWriteOfDraft'
  | 'keepAsNewDraft'
  | 'moveAiWriteOfDraft'
  | 'openDraftForEditing'
  | 'parkAiWrite'
>

/** Before that, the user is still at it, and a server may yet tell of the own save. */
const REST_MS = 300_000

export const createDraftPushes = ({ store, state, mail, composerRef, actions }: Context) => {
  /** An open draft that holds nothing beyond its last save, which is some time ago. */
  const findRestingDraft = (): DraftSession | null => {
    const { session, composer } = actions.findOpenDraft() ?? {}
    const savedMs = Date.parse(state.composerDraftSavedAt ?? '')
    if (!session || !composer || session.discarding || state.composerSending) return null
    if (state.composerSaveStatus !== 'saved' || !(Date.now() - savedMs > REST_MS)) return null
    const isUnchanged =
      composer.listOwnUploads().length === 0 &&
      contentEqualsBaseline(contentOfSnapshot(composer.snapshot()), session.baseline)
    return isUnchanged && session.emailId === store.selectedEmailId ? session : null
  }

  /** At Outlook a draft keeps its id when another device saves it. Whoever went on here would replace the newer text. */
  const takeNewerText = async (emailId: string): Promise<void> => {
    const session = findRestingDraft()
    if (session?.emailId !== emailId || !session.senderAccountId) return
    const query = { emailId, accountId: session.senderAccountId, cacheOnly: true }
    const stored = await mail.readEmail(query).catch(() => null)
    const known = [session.baseline.body, session.originMail?.htmlBody ?? '']
    if (!stored?.htmlBody || known.map(lettersOf).includes(lettersOf(stored.htmlBody))) return
    if (findRestingDraft() !== session) return
    actions.parkAiWrite()
    actions.emptyComposer()
    await actions.openDraftForEditing(stored)
  }

  mail.onEmailDetailUpdated(({ emailId }) => void takeNewerText(emailId))
  // Reading a cached message asks its server whether it has changed.
  useEventListener('focus', () => {
    const { emailId, senderAccountId: accountId } = findRestingDraft() ?? {}
    if (emailId && accountId) mail.readEmail({ emailId, accountId }).catch(() => null)
  })

  mail.onDraftIdRewired(rewire => {
    const { oldId, newId } = rewire
    actions.moveAiWriteOfDraft(oldId, newId)
    const { session } = state
    if (session) {
      followNewIds({ session, composer: composerRef.value }, rewire)
      state.composerEmailId = session.emailId
      state.composerDraftId = session.draftId
    }
    if (store.selectedEmailId === oldId) store.markSelectedById(newId, store.selectedThreadId)
  })

  mail.onEmailRemoved(({ accountId, emailId }) => {
    const { session } = state
    actions.forgetAiWriteOfDraft(emailId)
    // Two accounts can use the same id.
    if (session?.emailId !== emailId || (accountId && accountId !== session.senderAccountId)) return
    // Gmail also removes the old message of a draft that another device has saved.
    if (!actions.keepAsNewDraft()) actions.emptyComposer()
  })

  return {}
}

/** A server writes the HTML of a draft anew, and leaves its letters alone. */
const lettersOf = (html: string): string => htmlToPlain(html).replace(/\s+/g, '')
