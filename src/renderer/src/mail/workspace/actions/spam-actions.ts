// Reports mail as spam or phishing. In the spam folder the same action moves mail out of it.

import { i18n } from '#renderer/core/i18n/i18n.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { resolveFolderId } from '#shared/mail/folder-tree.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { MessageRef } from '#shared/types/mail-changes.ts'
import type { ActionSource, SpamActionItem } from '../../store/email/change-types.ts'
import type { createViewFlags } from '../view-flags.ts'
import type { WorkspaceContext } from '../workspace-context.ts'
import type { createRemovalRunner } from './removal-runner.ts'

type Context = WorkspaceContext<typeof createViewFlags | typeof createRemovalRunner>

type ReportKey = 'mail.toast.spamMarked' | 'mail.toast.phishingReported'

const SPAM_UNDO_TOAST_MS = 6000

export const createSpamActions = ({ store, list, actions, log, findAccount }: Context) => {
  const user = useUserScope()
  const { t } = i18n.global

  /** Reloads the list of snoozed mail, which no push does at once. */
  const updateSnoozed = (items: readonly SpamActionItem[]): void => {
    // Several messages of one account lead to a single entry, so the probe names each account
    // once.
    const accountIds = [...new Set(items.map(({ accountId }) => accountId))]
    if (store.isSnoozedView) void store.probeSnoozedVisibility({ accountIds, force: true })
  }

  /** Offers an undo, which marks the same messages as not spam and returns them to their folder. */
  const offerUndo = (key: ReportKey, items: readonly SpamActionItem[]): void => {
    updateSnoozed(items)
    const undo = async (): Promise<void> => {
      // Taken at the click and not when the toast is shown, so they belong to the user who asks
      // for the undo.
      const isSameUser = user.fence()
      const tellFailure = user.prepareFailure()
      // The report had these messages leaving. Without this step they could be passed over when
      // the next message to open is chosen.
      actions.markStaying(items.map(({ emailId }) => emailId))
      const isUndone = await store.bulkMarkNotSpam(items, 'toolbar')
      if (!isSameUser()) return
      if (!isUndone) tellFailure('mail.toast.spamUndoFailed')
      // Runs after a failed undo too, so the list shows what really holds.
      updateSnoozed(items)
    }
    user.showToast({
      text: t(key, { n: items.length }),
      duration: SPAM_UNDO_TOAST_MS,
      logKey: key,
      action: { label: t('mail.toast.spamUndo'), onClick: undo },
    })
  }

  /** Reports the messages. Returns whether any was reported. */
  const reportMany = async (
    key: ReportKey,
    ids: readonly string[],
    report: () => Promise<readonly SpamActionItem[]>,
  ) => {
    // The successor is worked out while the rows are still listed, and opened only after the
    // report has succeeded. The removable ids are read now for the same reason.
    const openSuccessor = actions.prepareSuccessor(ids)
    const removableIds = store.selectRemovableIds(ids)
    const items = await report()
    // Nothing was reported, so no toast appears and the open message stays. Telling the user is
    // left to the caller.
    if (items.length === 0) return false
    offerUndo(key, items)
    const reportedIds = items.map(({ emailId }) => emailId)
    // For example, with a, b and c removable and only a and c reported, b is refused. If b is
    // open, a successor is prepared anew for a and c alone; otherwise the one prepared at the
    // start opens.
    const refusedIds = new Set(removableIds).difference(new Set(reportedIds))
    // When the open message could not be reported, it stays, and only the others are leaving.
    if (refusedIds.has(store.selectedEmailId ?? '')) actions.prepareSuccessor(reportedIds)()
    else openSuccessor()
    // Takes all given ids, not only the removable ones, so a sent answer in the same conversation
    // is marked as staying too.
    actions.markStaying(new Set(ids).difference(new Set(reportedIds)))
    return true
  }

  // A message whose folders are not known counts as outside spam.
  const isInSpam = ({ accountId, folders }: EmailRow): boolean =>
    folders?.includes(resolveFolderId(findAccount(accountId), 'spam') ?? '') === true

  /**
   * Finds the messages that lie in the spam folder. A conversation can have older spam below the loaded rows, and its
   * messages in other folders stay there.
   */
  const findSpam = (ids: readonly string[]): readonly MessageRef[] => {
    const members = [...store.threadMessagesCache.values(), store.selectedRowsOutside].flat().filter(isInSpam)
    // Listed rows are taken as they are, and only the members from the cache and the outside
    // selection are filtered. For a listed row a, a cached spam message b and a cached sent
    // message c, the result holds a and b; c has no entry and drops out.
    const accountIds = new Map([...store.emails, ...members].map(({ id, accountId }) => [id, accountId]))
    return ids.flatMap(emailId => {
      const accountId = accountIds.get(emailId)
      return accountId ? { emailId, accountId } : []
    })
  }

  const onBulkSpam = async (ids: readonly string[], source: ActionSource = 'toolbar'): Promise<void> => {
    if (actions.hideSpamAction.value || ids.length === 0) return
    if (!actions.spamView.value) {
      await reportMany('mail.toast.spamMarked', ids, () => store.bulkMarkSpam(ids, source))
      return
    }
    // Looked up before the removal starts, while the rows are still in the store. The removal
    // covers all the ids, but only the messages found here are moved.
    const items = findSpam(ids)
    await actions.runRemoval(ids, () => store.bulkMarkNotSpam(items, source))
  }

  const toggleSpamOfSelected = async (message: MessageRef, source: ActionSource): Promise<void> => {
    if (actions.spamView.value) {
      await actions.runRemoval([message.emailId], () => store.markNotSpam(message, source))
      return
    }
    const openSuccessor = actions.prepareSuccessor([message.emailId])
    // The store acts on its own selected message and gets no id, so the message passed in has to
    // be the selected one. Without a result nothing is offered or opened.
    const item = await store.markSpamSelected(source)
    if (!item) return
    offerUndo('mail.toast.spamMarked', [item])
    openSuccessor()
  }

  return {
    onBulkSpam,

    async onPrimarySpam(source: ActionSource = 'toolbar'): Promise<void> {
      if (actions.hideSpamAction.value || store.isScheduledView || actions.selectionIsGroupPost.value) return
      const target = actions.resolveTarget('spam')
      // A conversation is handled with all its removable members, a single message on its own. Any
      // other target except none is left to the list component, which knows its selection.
      if (target.kind === 'thread')
        await onBulkSpam(actions.threadRemovalIds(target.thread.threadId, target.memberIds), source)
      else if (target.kind === 'message')
        await toggleSpamOfSelected({ emailId: target.email.id, accountId: target.email.accountId }, source)
      else if (target.kind !== 'none') list.value?.bulkSpam(source)
    },

    async onBulkReportPhishing(
      ids: readonly string[],
      source: ActionSource = 'toolbar',
      knownRows: readonly MessageRef[] = [],
    ): Promise<void> {
      if (actions.hideSpamAction.value || actions.spamView.value || ids.length === 0) return
      const isSameUser = user.fence()
      const tellFailure = user.prepareFailure()
      const report = () => store.bulkReportPhishing(ids, source, knownRows)
      // A successful report ends here, its toast already shown. The failure text appears only if
      // nothing was reported and the user is still the same.
      if ((await reportMany('mail.toast.phishingReported', ids, report)) || !isSameUser()) return
      log.warn(`[MailWorkspace] reportPhishing resolved no rows ids:${ids.length} source:${source}`)
      tellFailure('mail.toast.phishingFailed')
    },
  }
}
