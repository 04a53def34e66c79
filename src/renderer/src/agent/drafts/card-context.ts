// The shared state of a draft's card: the file that the agent has written, what has happened to it since, and the composer.

import { computed, shallowReactive, shallowRef } from 'vue'
import type { AcceptedAiDraft } from '#renderer/compose/composer-context.ts'
import type { QuoteMode } from '#renderer/compose/quote-block.ts'
import { readFromMain } from '#renderer/core/bridge.ts'
import type { ActionFile, BuiltOn } from '#renderer/core/join-actions.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { getLocalFileOrigins } from '#renderer/core/uploaded-files.ts'
import { resolveAccountForEmailContext } from '#renderer/mail/account-for-email.ts'
import { useMail } from '#renderer/mail/mail-facade.ts'
import { useReturnedSends } from '#renderer/mail/returned-sends.ts'
import { parseVedovudFile, type VedovudDraft } from '#shared/agent/email-draft-file.ts'
import { sameEmail } from '#shared/mail/addresses.ts'
import type { Account } from '#shared/types/account.ts'
import type { VedovudDraftParams } from '#shared/types/agent-mail.ts'
import type {
  ComposeAttachmentRef,
  ComposeDraftSnapshot,
  ReconciledAttachment,
  SavedAttachment,
} from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'
import {
  readVedovudTerminalContent,
  type VedovudDraftBinding,
  type VedovudFileScope,
} from './draft-binding.ts'
import { type DraftEnd, useOpenDrafts } from './open-drafts.ts'

export type DraftCardInputs = Readonly<{
  /** The text of the file. */
  content: string
  /** Without `projectId` and `path`, nothing is written back to the file. */
  projectId?: string | null | undefined
  path?: string | null | undefined
}>

/** The complete draft, for saving, sending, scheduling and writing it back. */
export type AgentDraftParams = VedovudDraftParams &
  Readonly<{ accountId: string }> &
  Pick<ComposeDraftSnapshot, 'openNames'>

/** What the card uses of its composer, which must be mounted. */
export type DraftComposer = Readonly<{
  snapshot(): ComposeDraftSnapshot
  /**
   * Accepts the assistant's suggestion that is on screen, because a send needs a final text. Returns false when the message
   * has to wait, and the composer then says why.
   */
  commitForSend(): boolean
  /** Returns true if a name without an address is among the recipients. The composer tells the user. */
  stopAtOpenName(): boolean
  flushPendingForClose(): void
  /** Resolves with the files that have been uploaded in the meantime. Returns null when there is nothing to wait for. */
  waitForUploads(): Promise<readonly ComposeAttachmentRef[]> | null
  applyReconciledAttachments(
    reconciled: readonly ReconciledAttachment[],
    savedAttachments?: readonly SavedAttachment[],
  ): void
  reviewBeforeSend(intent?: 'send' | 'check'): Promise<boolean>
  cancelSendCheck(): void
  isSendCheckCurrent(): boolean
  /** Whether the user wants a review before each send. */
  readonly sendCheckEnabled: boolean
  readonly sendCheckBusy: boolean
  readonly scheduleAllowed: boolean
  peekAiDraftBaseline(): AcceptedAiDraft | null
  /** Returns the baseline and forgets it. */
  consumeAiDraftBaseline(): AcceptedAiDraft | null
}>

/** Each field is a shallow ref, so a list must be replaced, never changed in place. */
const createCardState = () => ({
  accounts: [] as readonly Account[],
  /** The draft that an earlier card of this file has saved. */
  storedDraft: null as VedovudDraftBinding | null,
  /** The sender's account when the composer opens. */
  activeAccountId: null as string | null,
  /** The message that is answered or forwarded. */
  originMail: null as EmailRow | null,
  /** The current draft from the Drafts folder. The composer then opens with it instead of the file. */
  mailboxDraft: null as EmailRow | null,
  /** The message that contains the draft's files now. Gmail creates a new message with every save. */
  mailboxDraftId: null as string | null,
  /** The file lacks changes that the user has made in Drafts. */
  isFileBehind: false,
  /** An earlier draft of this file was sent or discarded elsewhere. */
  hasLeftDrafts: false,
  /** The quoted message cannot be read, so the server adds the quote. */
  serverQuoteFallback: false,
  /** The composer shows only when this is true. */
  ready: false,
  canScheduleSend: false,

  /** The current text of the file was written by an earlier card, not by the agent. */
  isOwnText: false,
  /** That card could not read the quoted message. */
  isUnquoted: false,
  /** The user has edited the text since the card was opened. */
  isEdited: false,
  /** The agent or another card has written a newer text. The file keeps it, and this text is saved only in the mailbox. */
  superseded: false,
  sendState: 'idle' as 'idle' | 'sending' | 'sent' | 'error',
  saveState: 'idle' as 'idle' | 'saving' | 'saved' | 'error',
  discarding: false,
  senderSwitching: false,
  /**
   * Whether the draft that was left behind in another account has files that exist nowhere else. Null unless the sender has
   * changed.
   */
  formerHoldsFiles: null as Promise<boolean> | null,
  /** `uploading` and `canSend` as last reported by the composer. */
  uploading: false,
  canSend: false,
  /** The number of running saves. */
  saveRequests: 0,
  /** Identifies the text that was last saved, or first shown. */
  saveBaseline: null as string | null,
  /** The assistant learns from the difference between this text and the one that the user sends. */
  agentDraftBaseline: null as string | null,
  /** The text that was last written to the file. */
  lastWrittenContent: null as string | null,

  /** What has happened to the draft in this card, for example that it was sent. */
  end: null as DraftEnd | null,
})

/** The quoted message, and how it is quoted. If the file names two messages, the answered one counts. */
export type QuoteIntent = Readonly<{ mode: QuoteMode; targetId: string }>

const quoteIntentOf = (draft: VedovudDraft | null): QuoteIntent | null => {
  if (draft?.replyToMessageId)
    return { mode: draft.replyAll ? 'replyAll' : 'reply', targetId: draft.replyToMessageId }
  return draft?.forwardFromMessageId ? { mode: 'forward', targetId: draft.forwardFromMessageId } : null
}

const endInFile = (draft: VedovudDraft | null): DraftEnd | null => {
  if (!draft) return null
  const { sentAt, sentMessageId: messageId, scheduledAt, discardedAt, to } = draft
  if (sentAt) return { kind: 'sent', at: sentAt, to, messageId, accountId: null, email: draft.account }
  if (scheduledAt) return { kind: 'scheduled', at: scheduledAt, actionId: draft.scheduledActionId ?? null }
  return discardedAt ? { kind: 'discarded' } : null
}

export const createDraftCardContext = (inputs: DraftCardInputs) => {
  const scope: VedovudFileScope = { projectId: inputs.projectId ?? '', path: inputs.path ?? '' }
  // The project can lag behind the changes that this window has written.
  const text = readVedovudTerminalContent(scope, inputs.content) ?? inputs.content
  const parse = (content: string): VedovudDraft | null =>
    parseVedovudFile(
      content,
      getLocalFileOrigins(),
      readFromMain(main => main.app?.getStorageHosts()),
    )
  const parsed = parse(text)
  const state = shallowReactive(createCardState())
  const composer = shallowRef<DraftComposer | null>(null)
  const openDrafts = useOpenDrafts()
  const earlierEnd = openDrafts.endOf(scope)
  const returnedSends = useReturnedSends()
  const end = computed((): DraftEnd | null => {
    const latestEnd = openDrafts.endOf(scope)
    const reached = state.end ?? (latestEnd === earlierEnd ? endInFile(parsed) : (latestEnd ?? null))
    const isReturned = reached?.kind === 'scheduled' && returnedSends.ids.includes(reached.actionId ?? '')
    return isReturned ? { kind: 'returned' } : reached
  })
  return {
    inputs,
    scope,
    /** Null when the text is no draft. */
    parsed,
    parse,
    /** The text is one that an earlier card could not save. */
    isUnsavedText: text !== inputs.content,
    quoteIntent: quoteIntentOf(parsed),
    state,
    end,
    /** Nothing can be done with the draft any more. */
    isClosed: computed(() => end.value !== null),
    finish(reached: DraftEnd): void {
      state.end = reached
      openDrafts.reportEnd(scope, reached)
    },
    /** The provider of this address, for usage events. */
    platformOf(email: string): string {
      const { accounts, activeAccountId } = state
      const active = accounts.find(({ id }) => id === activeAccountId)
      if (active && sameEmail(active.email, email)) return active.platform || 'unknown'
      const resolution = resolveAccountForEmailContext({ accounts, email })
      return (resolution.status === 'resolved' && resolution.account.platform) || 'unknown'
    },
    showMailboxDraft(draft: EmailRow, isFileBehind: boolean): void {
      // The draft already contains the quote.
      const unchanged = { serverQuoteFallback: false, isEdited: false, saveBaseline: null }
      const shown = { mailboxDraft: draft, mailboxDraftId: draft.id, isFileBehind }
      Object.assign(state, { ...unchanged, saveState: 'idle', ...shown })
    },
    composer,
    mail: useMail(),
    log: getLogger('AgentComposerHost'),
  }
}

/**
 * For a section that uses the actions of another one. For example, `DraftCardContext<typeof createDraftSaving>` gives access
 * to those of `createDraftSaving`.
 */
export type DraftCardContext<Files extends ActionFile = never> = BuiltOn<
  ReturnType<typeof createDraftCardContext>,
  Files
>

export type WriteBack =
  | Readonly<{ sent: true; sentAt: string; sentMessageId: string | null }>
  | Readonly<{
      sent: false
      scheduledAt?: string
      scheduledActionId?: string | null
      discardedAt?: string
    }>
