// What every section of a draft's card gets: the file that the agent has written, what has become of it so far, and the
// composer.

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
  /** Without these two nothing is written back. */
  projectId?: string | null | undefined
  path?: string | null | undefined
}>

/** The draft as the card saves, sends, schedules and writes it back. */
export type AgentDraftParams = VedovudDraftParams &
  Readonly<{ accountId: string }> &
  Pick<ComposeDraftSnapshot, 'openNames'>

/** The mounted composer. */
export type DraftComposer = Readonly<{
  snapshot(): ComposeDraftSnapshot
  /** Accepts what the assistant shows, as a send needs it. False when the message has to wait: the composer says why. */
  commitForSend(): boolean
  /** True while a name that stands for nobody is among the recipients. The composer tells the user. */
  stopAtOpenName(): boolean
  flushPendingForClose(): void
  /** Answers the files that have come in since. Null when there is nothing to wait for. */
  untilUploadsEnd(): Promise<readonly ComposeAttachmentRef[]> | null
  applyReconciledAttachments(
    reconciled: readonly ReconciledAttachment[],
    savedAttachments?: readonly SavedAttachment[],
  ): void
  reviewBeforeSend(intent?: 'send' | 'check'): Promise<boolean>
  cancelSendCheck(): void
  isSendCheckCurrent(): boolean
  /** The user wants a review before each send. */
  readonly sendCheckEnabled: boolean
  readonly sendCheckBusy: boolean
  readonly scheduleAllowed: boolean
  peekAiDraftBaseline(): AcceptedAiDraft | null
  /** Also forgets it. */
  consumeAiDraftBaseline(): AcceptedAiDraft | null
}>

/** Each field is a shallow ref: a list is replaced, never changed in place. */
const createCardState = () => ({
  accounts: [] as readonly Account[],
  /** The draft that an earlier card of the file has saved. */
  storedDraft: null as VedovudDraftBinding | null,
  /** Where the composer starts. */
  activeAccountId: null as string | null,
  /** The message that is answered or forwarded. */
  originMail: null as EmailRow | null,
  /** The draft as it stands in Drafts. The composer begins with it, and not with the file. */
  mailboxDraft: null as EmailRow | null,
  /** The message that holds its files by now: at Gmail each save makes another one. */
  mailboxDraftId: null as string | null,
  /** The file lacks what the user has written there. */
  isFileBehind: false,
  /** The draft that an earlier save has made was sent or thrown away elsewhere. */
  hasLeftDrafts: false,
  /** That message cannot be read, so the server adds the quote. */
  serverQuoteFallback: false,
  /** Until then the composer is not shown. */
  ready: false,
  canScheduleSend: false,

  /** An earlier card has written the file as it is, and not the agent. */
  isOwnText: false,
  /** That card could not read the message that is quoted. */
  isUnquoted: false,
  /** By the user, since the card is open. */
  isEdited: false,
  /** The file has a newer text, of the agent or of another card. It stays, and only the mailbox gets this one. */
  superseded: false,
  sendState: 'idle' as 'idle' | 'sending' | 'sent' | 'error',
  saveState: 'idle' as 'idle' | 'saving' | 'saved' | 'error',
  discarding: false,
  senderSwitching: false,
  /** Whether the draft in the mailbox that the user has left last alone has a file of the message. */
  formerHoldsFiles: null as Promise<boolean> | null,
  /** These two as the composer has last reported them. */
  uploading: false,
  canSend: false,
  /** Saves that have not settled. */
  saveRequests: 0,
  /** The key of what was saved last, or first shown. */
  saveBaseline: null as string | null,
  /** The text with which the one that the user sends is compared, so that the assistant learns from the difference. */
  agentDraftBaseline: null as string | null,
  /** The text of the file since the last write-back. */
  lastWrittenContent: null as string | null,

  /** What has become of the draft in this card. */
  end: null as DraftEnd | null,
})

/** Of two targets the answered message counts. */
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
  // The project can lag behind what this window has written.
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
    /** Words of an earlier card that were not saved. */
    isUnsavedText: text !== inputs.content,
    quoteIntent: quoteIntentOf(parsed),
    state,
    end,
    /** Nothing can be done with the draft any more. */
    isClosed: computed(() => end.value !== null),
    finish(reached: DraftEnd): void {
      state.end = reached
      openDrafts.tellEnd(scope, reached)
    },
    /** For usage events. */
    platformOf(email: string): string {
      const { accounts, activeAccountId } = state
      const active = accounts.find(({ id }) => id === activeAccountId)
      if (active && sameEmail(active.email, email)) return active.platform || 'unknown'
      const resolution = resolveAccountForEmailContext({ accounts, email })
      return (resolution.status === 'resolved' && resolution.account.platform) || 'unknown'
    },
    showMailboxDraft(draft: EmailRow, isFileBehind: boolean): void {
      // The quote is in it.
      const unchanged = { serverQuoteFallback: false, isEdited: false, saveBaseline: null }
      const shown = { mailboxDraft: draft, mailboxDraftId: draft.id, isFileBehind }
      Object.assign(state, { ...unchanged, saveState: 'idle', ...shown })
    },
    composer,
    mail: useMail(),
    log: getLogger('AgentComposerHost'),
  }
}

/** `DraftCardContext<typeof createDraftSaving>` is for a section that builds on that one, and calls its actions. */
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
