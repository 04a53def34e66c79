import { dismissToast } from '#renderer/core/toasts.ts'
import { clearDeleting, quiesceDeletes } from '../../draft-coordination.ts'
import type { WorkspaceContext } from '../workspace-context.ts'
import type { DraftSession } from './draft-session.ts'

type DiscardedDraft = Pick<
  DraftSession,
  'firstSavePromise' | 'emailId' | 'draftId' | 'senderAccountId' | 'noticeId'
> &
  Readonly<{ isReplaced?: boolean }>

/** Waits for a first save that still runs, and deletes what it has made. */
export const discardServerDraft = async (
  mail: WorkspaceContext['mail'],
  { firstSavePromise, emailId, draftId, senderAccountId: accountId, noticeId, isReplaced }: DiscardedDraft,
): Promise<void> => {
  if (noticeId) dismissToast(noticeId)
  const saved = emailId ? { emailId, draftId } : await firstSavePromise?.catch(() => null)
  if (!saved?.emailId || !accountId) return
  try {
    await quiesceDeletes([saved.emailId])
    await mail.deleteDraft({ accountId, ...saved, isReplaced })
  } catch {
    // The draft is still listed then, and can be deleted there.
  } finally {
    clearDeleting(saved.emailId)
  }
}
