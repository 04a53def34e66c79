import { i18n } from '#renderer/core/i18n/i18n.ts'
import { isDraftSending } from '../../draft-coordination.ts'
import type { EmailContext } from './context.ts'
import type { selection } from './reading/selection.ts'

export const emailGone = ({ state, user, actions }: EmailContext<typeof selection>) => ({
  /** Tells the user when the message that is read or edited has been deleted or moved elsewhere. */
  handleEmailGone(emailId: string, kind: 'removed' | 'unmapped'): void {
    if (!emailId || ![state.selectedEmailId, state.composerActiveEmailId].includes(emailId)) return
    if (emailId === state.selectedEmailId) actions.clearSelection()
    if (isDraftSending(emailId)) return
    const key = kind === 'unmapped' ? 'mail.detail.movedByOther' : 'mail.detail.removedByOther'
    user.showToast({ tone: 'info', text: i18n.global.t(key), logKey: key })
  },
})
