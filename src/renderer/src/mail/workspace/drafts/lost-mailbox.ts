// Keeps the text when another device removes the account in which the user is writing. It becomes a draft of another
// account until the first one is back.

import { watch } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import type { createDrainToasts } from '../queue/drain-toasts.ts'
import type { WorkspaceContext } from '../workspace-context.ts'
import type { createAutosave } from './autosave.ts'
import { discardServerDraft } from './discard-server-draft.ts'
import type { DraftSession } from './draft-session.ts'

type Context = WorkspaceContext<typeof createAutosave | typeof createDrainToasts>

export const createLostMailbox = ({ store, state, mail, draftSaved, findAccount, actions }: Context) => {
  const user = useUserScope()

  draftSaved.on(({ session, lostAccountId, lostEmailId }) => {
    if (!lostAccountId) return
    actions.withdrawDraftFailure(lostAccountId)
    // The account may be back by now, or the user has discarded the message.
    if (!session.discarding) {
      const logKey = 'mail.toast.draftInOtherMailbox'
      const text = i18n.global.t(logKey, { email: session.senderAccountEmail })
      session.noticeId = user.showToast({ tone: 'warn', duration: 0, text, logKey })
    }
    // Otherwise the main process would keep the last save as one more draft.
    if (lostEmailId && !findAccount(lostAccountId))
      void callMain(main => main.mail?.clearPendingDraft(lostEmailId))
  })

  /** Moves the text back into its own account, when that is connected again or was missing from only one answer. */
  const returnToMailbox = async (session: DraftSession): Promise<void> => {
    session.forceSaveOnce = true
    const isSaved = await actions.triggerSave()
    const { successor } = session
    if (!isSaved || !successor) return
    session.successor = undefined
    successor.discarding = true
    await discardServerDraft(mail, { ...successor, isReplaced: true })
  }
  watch(
    () => store.accounts,
    () => {
      const { session } = state
      if (session?.successor && findAccount(session.senderAccountId)) void returnToMailbox(session)
    },
  )

  return {}
}
