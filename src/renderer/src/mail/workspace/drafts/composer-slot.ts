// The place of the composer: how a message comes there, and how it leaves again without being sent.

import { until } from '@vueuse/core'
import { onScopeDispose, watch } from 'vue'
import { useKeymapContext } from '#renderer/core/keymap/contexts.ts'
import { acquireShortcutSuspension } from '#renderer/core/keymap/suspension.ts'
import { featureFunnel } from '#renderer/core/telemetry/feature-funnel.ts'
import { mailTelemetry } from '#renderer/core/telemetry/mail-telemetry.ts'
import { providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import type { ComposerMode } from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { deriveGroupReadParams } from '../../group-read.ts'
import { lacksFiles, MAX_WAIT_FOR_FILES_MS, readFilesOf } from '../../quoted-files.ts'
import type { WorkspaceContext } from '../workspace-context.ts'
import {
  type ComposeRequest,
  type ComposerSlotState,
  type DraftSession,
  EMPTY_BASELINE,
} from './draft-session.ts'

type Context = WorkspaceContext<
  | 'emptyComposer'
  | 'forgetParkedAiWrite'
  | 'hydrateDraftSyncStatus'
  | 'leaveOpenEmail'
  | 'parkAiWrite'
  | 'saveBeforeLeaving'
  | 'startSession'
  | 'stashComposer'
  | 'takeParkedAiWrite'
>

type NewMode = Exclude<ComposerMode, 'draft'>
type Funnel = Readonly<{
  feature: (typeof FEATURES)[NewMode]
  use: Parameters<typeof featureFunnel.start>[1]
}>

const FEATURES = { new: 'compose', reply: 'reply', replyAll: 'reply_all', forward: 'forward' } as const

export const createComposerSlot = (context: Context) => {
  const { store, state, mail, shell, list, composerRef, findAccount, actions, log } = context
  let lastSessionId = 0
  let latestRequest: ComposeRequest | null = null
  /** Of the message that is being written. */
  let funnel: Funnel | null = null

  /** An answer quotes the text, which can come after the headers. Null when the user has moved on, or it fails. */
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

  /** A forward can take along the files of the whole conversation, as far as that is the open one. */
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

  const startFunnel = (mode: NewMode, origin: EmailRow | null): void => {
    const accountId = origin?.accountId || store.activeAccountId
    const accountProvider = accountId ? providerKindFromAccountId(accountId) : undefined
    funnel = { feature: FEATURES[mode], use: { surface: 'composer', accountProvider } }
    featureFunnel.start(funnel.feature, funnel.use)
  }

  const startSession = (mode: ComposerMode, originMail: EmailRow | null): DraftSession => {
    const draft = mode === 'draft' ? originMail : null
    const session: DraftSession = {
      id: ++lastSessionId,
      mode,
      originMail,
      emailId: draft?.id ?? null,
      draftId: draft?.draftId ?? null,
      senderAccountId: draft?.accountId ?? null,
      senderAccountEmail: draft?.accountEmail ?? null,
      replyToMessageId:
        mode === 'reply' || mode === 'replyAll'
          ? (originMail?.id ?? null)
          : (draft?.replyToMessageId ?? null),
      forwardFromMessageId: mode === 'forward' ? (originMail?.id ?? null) : null,
      baseline: EMPTY_BASELINE,
      baselineReady: false,
      firstSavePromise: null,
      updateInFlight: false,
      pendingDirty: false,
      forceSaveOnce: false,
      discarding: false,
    }
    state.session = session
    state.composerEmailId = session.emailId
    state.composerDraftId = session.draftId
    state.composerSaveStatus = draft ? 'saved' : 'idle'
    state.composerDraftSavedAt = draft?.date ?? null
    if (draft) void actions.hydrateDraftSyncStatus(session)
    return session
  }

  /** A row of the snoozed mail has it for a date, and the answer would quote that when the message cannot be loaded. */
  const withoutReturnTime = (origin: EmailRow | null): EmailRow | null =>
    origin && store.snoozedUntilByThread.get(origin.threadId ?? '') === origin.date
      ? { ...origin, date: '' }
      : origin

  const openComposer = async (mode: NewMode, request: ComposeRequest = {}): Promise<void> => {
    const { origin: chosen = null, source = 'unknown', ...prefill } = request
    // One that waits to be sent is none of the mailbox yet. Beside a list of such, other windows still answer mail.
    if (chosen?.scheduledMeta) return
    const ownRequest = { ...request }
    latestRequest = ownRequest
    // Other windows and the agent also answer messages that are not open here.
    const wasOpen = chosen?.id === store.selectedEmailId
    const isTextDue = chosen !== null && chosen.id === store.awaitedTextId
    const quoted = isTextDue ? await waitForText(chosen) : chosen
    if (isTextDue && !quoted) return
    const isIncomplete = quoted !== null && lacksFiles(quoted, mode)
    const origin = withoutReturnTime(isIncomplete ? await readFiles(quoted) : quoted)
    const files = mode === 'forward' && origin ? await copyThreadFiles(origin) : {}
    const hasMovedOn = wasOpen && chosen?.id !== store.selectedEmailId
    if (latestRequest !== ownRequest || hasMovedOn)
      return log.info('[MailWorkspace] Forward superseded during thread attachments wait')

    actions.stashComposer()
    // The message that a loading folder is to open would take the composer's place.
    store.consumePendingRestore()
    const kind = mode === 'new' ? mode : FEATURES[mode]
    mailTelemetry.composeOpened({ mode: kind, source, hasOrigin: origin !== null })
    startFunnel(mode, origin)
    const session = actions.startSession(mode, origin)
    actions.leaveOpenEmail()
    // Else the pane of several selected messages would cover the composer.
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

  const endComposeFunnel = (outcome?: 'ok' | 'cancelled'): void => {
    if (funnel && outcome === 'ok') featureFunnel.ok(funnel.feature, funnel.use)
    if (funnel && outcome === 'cancelled')
      featureFunnel.fail(funnel.feature, { ...funnel.use, reason: 'cancelled' })
    funnel = null
  }

  const onComposerClose = (): void => {
    if (!state.composer) return
    endComposeFunnel()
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
  // The pane of several selected messages covers a draft that a key has opened, and the next keys are meant for those.
  useKeymapContext('compose.open', () => state.composer !== null && state.bulkSelection.count < 2)
  onScopeDispose(shell.setComposerDismiss(onComposerClose))

  return {
    startSession,
    openComposer,
    endComposeFunnel,
    onComposerClose,

    stashComposer(): void {
      if (!state.composer) return
      actions.saveBeforeLeaving()
      actions.parkAiWrite()
      actions.emptyComposer()
      state.pendingArchiveAfterSend = null
    },

    emptyComposer(): void {
      state.composer = null
      state.session = null
      state.composerEmailId = null
      state.composerDraftId = null
      state.composerSending = false
      state.composerUploading = false
      // It is unmounted a little later, and must not be taken for the next one until then.
      composerRef.value = null
    },
  }
}
