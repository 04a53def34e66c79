// Opens the composer in the reading pane, and closes it without sending.

import { until } from '@vueuse/core'
import { onScopeDispose, watch } from 'vue'
import { useKeymapContext } from '#renderer/core/keymap/contexts.ts'
import { acquireShortcutSuspension } from '#renderer/core/keymap/suspension.ts'
import { mailTelemetry } from '#renderer/core/telemetry/mail-telemetry.ts'
import type { ComposerMode } from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { deriveGroupReadParams } from '../../group-read.ts'
import { lacksFiles, MAX_WAIT_FOR_FILES_MS, readFilesOf } from '../../quoted-files.ts'
import type { createListPosition } from '../list-position.ts'
import type { WorkspaceContext } from '../workspace-context.ts'
import type { createComposerSession } from './composer-session.ts'
import type { ComposeRequest, ComposerSlotState } from './draft-session.ts'
import type { createLastSaves } from './last-saves.ts'
import type { createWriterPanelParking } from './writer-panel-parking.ts'

type Context = WorkspaceContext<
  | typeof createComposerSession
  | typeof createWriterPanelParking
  | typeof createListPosition
  | typeof createLastSaves
>

type NewMode = Exclude<ComposerMode, 'draft'>

export const createComposerSlot = (context: Context) => {
  const { store, state, mail, shell, list, findAccount, actions, log } = context
  let latestRequest: ComposeRequest | null = null

  /**
   * Waits for the text of the message, which a reply quotes and which can come after the headers. Null when the user
   * has moved on, or it fails.
   */
  const waitForText = async ({ id }: EmailRow): Promise<EmailRow | null> => {
    const isOpen = () => store.selectedEmailId === id
    const endSuspension = acquireShortcutSuspension()
    await until(() => isOpen() && (store.awaitedTextId === id || store.detailLoading)).toBe(false)
    endSuspension()
    return isOpen() && store.detail?.id === id ? store.detail : null
  }

  const readFiles = async (origin: EmailRow): Promise<EmailRow> => {
    const findGroupName = (accountId: string, groupId: string) =>
      findAccount(accountId)?.groups?.find(({ id }) => id === groupId)?.displayName
    const endSuspension = acquireShortcutSuspension()
    const whole = await readFilesOf(
      origin,
      mail,
      deriveGroupReadParams(origin, findGroupName, store.activeFolderId),
    )
    endSuspension()
    return whole
  }

  const waitForThreadFiles = async (): Promise<boolean> => {
    const endSuspension = acquireShortcutSuspension()
    const isSettled = await store.waitForThreadAttachmentsSettled(MAX_WAIT_FOR_FILES_MS)
    endSuspension()
    return isSettled
  }

  /** Collects the files of the whole conversation for a forward, if that conversation is open. */
  const copyThreadFiles = async (origin: EmailRow): Promise<Partial<ComposerSlotState>> => {
    const isOpenThread = () =>
      Boolean(origin.threadId && origin.accountId) &&
      store.threadAttachmentsThreadId === origin.threadId &&
      store.threadAttachmentsAccountId === origin.accountId
    if (!isOpenThread()) return {}
    const wasLoading = store.threadAttachmentsLoading
    const threadAttachmentsSettled = !wasLoading || (await waitForThreadFiles())
    const threadAttachments = isOpenThread() ? [...store.threadAttachments] : undefined
    if (wasLoading)
      log.info(
        `[MailWorkspace] Forward waited for thread attachments settled:${threadAttachmentsSettled} ` +
          `files:${threadAttachments?.length ?? 0}`,
      )
    return threadAttachments ? { threadAttachments, threadAttachmentsSettled } : {}
  }

  /** Removes the date of a snoozed row, as it is the time of its return, which a reply must not quote. */
  const removeReturnTime = (origin: EmailRow | null): EmailRow | null =>
    origin && store.snoozedUntilByThread.get(origin.threadId ?? '') === origin.date
      ? { ...origin, date: '' }
      : origin

  const openComposer = async (mode: NewMode, request: ComposeRequest = {}): Promise<void> => {
    const { origin: chosen = null, source = 'unknown', ...prefill } = request
    // A scheduled message cannot be replied to: it is not in the mailbox yet.
    if (chosen?.scheduledMeta) return
    const ownRequest = { ...request }
    latestRequest = ownRequest
    // False for requests of other windows and the agent, which also reply to messages that are not open here.
    const wasOpen = chosen?.id === store.selectedEmailId
    const isTextDue = chosen !== null && chosen.id === store.awaitedTextId
    const quoted = isTextDue ? await waitForText(chosen) : chosen
    if (isTextDue && !quoted) return
    const isIncomplete = quoted !== null && lacksFiles(quoted, mode)
    const origin = removeReturnTime(isIncomplete ? await readFiles(quoted) : quoted)
    const files = mode === 'forward' && origin ? await copyThreadFiles(origin) : {}
    const hasMovedOn = wasOpen && chosen?.id !== store.selectedEmailId
    if (latestRequest !== ownRequest || hasMovedOn)
      return log.info('[MailWorkspace] Forward superseded during thread attachments wait')

    stashComposer()
    // Otherwise a folder that is still loading would open its last message in place of the composer.
    store.consumePendingRestore()
    const kind = mode === 'replyAll' ? 'reply_all' : mode
    mailTelemetry.composeOpened({ mode: kind, source, hasOrigin: origin !== null })
    actions.startComposeFunnel(mode, origin)
    const session = actions.startSession(mode, origin)
    actions.leaveOpenEmail()
    // Otherwise the pane of several selected messages would cover the composer.
    list.value?.clearSelection()
    state.composer = {
      id: session.id,
      mode,
      originMail: origin,
      ...prefill,
      ...files,
      aiWriteRestore: actions.takeParkedAiWrite(session),
      focusRecipients: false,
    }
    if (origin?.threadId) list.value?.openThread(origin.threadId)
  }

  /** Saves the draft and closes the composer. Call it before anything else is shown in the reading pane. */
  const stashComposer = (): void => {
    if (!state.composer) return
    actions.saveBeforeLeaving()
    actions.parkAiWrite()
    actions.emptyComposer()
    state.pendingArchiveAfterSend = null
  }

  const onComposerClose = (): void => {
    if (!state.composer) return
    actions.endComposeFunnel()
    actions.saveBeforeLeaving()
    actions.forgetParkedAiWrite()
    actions.emptyComposer()
    state.pendingArchiveAfterSend = null
    actions.leaveOpenEmail()
  }

  watch(
    () => state.composerEmailId,
    emailId => {
      store.composerActiveEmailId = emailId
    },
    { flush: 'sync' },
  )
  // False while the pane of several selected messages covers the composer: the next keys are meant for these.
  useKeymapContext('compose.open', () => state.composer !== null && state.bulkSelection.count < 2)
  onScopeDispose(shell.setComposerDismiss(onComposerClose))

  return {
    openComposer,
    /** Saves the draft and closes the composer. Call it before anything else is shown in the reading pane. */
    stashComposer,
    onComposerClose,
  }
}
