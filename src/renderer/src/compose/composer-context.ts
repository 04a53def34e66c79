// What every section of a composer gets: its inputs, its state, its elements, and the changes of the body as events.

import { createEventHook } from '@vueuse/core'
import { computed, type ShallowRef, shallowReactive, shallowRef } from 'vue'
import type { ActionFile, BuiltOn } from '#renderer/core/join-actions.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { useMail } from '#renderer/mail/mail-facade.ts'
import type { ThreadAttachmentEntry } from '#renderer/mail/store/email/state.ts'
import type { Account } from '#shared/types/account.ts'
import type { ComposeAttachmentRef, ComposerMode } from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { MailtoFill } from '#shared/types/window-start.ts'
import { createAiWritePort } from './ai-write/host/composer-port.ts'
import type { AiWriteAgentHandoff } from './ai-write/panel/agent-handoff.ts'
import type { AiWritePanelMethods } from './ai-write/panel-contract.ts'
import type { ParkedAiWriteState } from './ai-write/park-store.ts'
import { useAiWriteSession } from './ai-write/session/session.ts'
import { hasBodyContent, hasHtmlContent } from './editor/body-content-test.ts'
import type { QuoteMode } from './quote-block.ts'
import type { RecipientField } from './recipients/chip-moves.ts'
import type { SendCheckDraftReference } from './saved-draft-reference.ts'
import type { SendCheckAgentHandoff } from './send-check/agent-handoff.ts'

/** The context of one section. `ComposerContext<typeof createBodyInput>` also offers the actions of that section. */
export type ComposerContext<Sections extends ActionFile = never> = BuiltOn<
  ReturnType<typeof createComposerContext>,
  Sections
>

/** A draft that the assistant has written into a file of its own. */
export type AgentDraft = Readonly<{
  to: readonly string[]
  cc: readonly string[]
  bcc: readonly string[]
  /** The same three fields as the assistant has written them: some people may have no address there. */
  written?: Readonly<Record<RecipientField, string | null>>
  subject: string
  html: string | null
  /** The body when `html` is null. */
  text: string
  fromAddress?: string | null
  attachments?: readonly AgentDraftFile[]
  /** The user has edited the draft in an earlier composer: quote and signature are in the body, or were taken out. */
  isEdited?: boolean
  /** That earlier composer had no message to quote, so the quote is still missing. */
  isUnquoted?: boolean
}>

export type AgentDraftFile = Readonly<{
  name: string
  type?: string | null
  size?: number | null
  /** The address from which the server reads the bytes. A file that another message still holds has none. */
  url?: string | null
}> &
  Pick<
    ComposeAttachmentRef,
    'originMessageId' | 'originAttachmentId' | 'orvistoFileId' | 'orvistoPath' | 'isInline' | 'contentId'
  >

export type FocusedPlace = 'people' | 'subject' | 'text' | 'elsewhere'

/** What the host sets. A composer fills in its message only once, so another message needs another composer. */
export type ComposerInputs = {
  mode: ComposerMode
  /** The message that is answered or forwarded; in mode "draft" the stored draft itself. */
  originMail?: EmailRow | null
  accounts: readonly Account[]
  /** The account whose mail the workspace shows. */
  activeAccountId?: string | null
  initialDraft?: AgentDraft | null
  /** How `originMail` is quoted below an `initialDraft`. */
  quoteMode?: QuoteMode | null
  prefillTo?: readonly string[]
  prefillCc?: readonly string[]
  /** An empty subject counts as prefilled too. */
  prefillSubject?: string | null
  prefillBody?: string | null
  /** The files of the whole conversation, which a forward can take along. */
  threadAttachments?: readonly ThreadAttachmentEntry[]
  /** The id of the draft's row, and below it the draft's id on the server, once the host has saved it. */
  currentEmailId?: string | null
  currentDraftId?: string | null
  focusRecipients?: boolean
  /** Where the focus was in the composer that this one replaces. It stays there. */
  focusedPlace?: FocusedPlace | undefined
  /** What the user wants the assistant to write. The panel opens with it, and waits for the user to send it. */
  replyAiPrompt?: string | null
  /** The assistant's panel, as the user left it in this message. */
  aiWriteRestore?: ParkedAiWriteState | null
  /** Whether the host has an agent that can go on with what the user has asked the assistant. */
  allowAgentHandoff?: boolean
  /** Saves the draft so that the agent can read it. Rejects when that fails. */
  prepareSendCheckDraft?: (signal: AbortSignal) => Promise<SendCheckDraftReference>
  /** The host has a send button of its own, and sends the message itself. */
  externalSend?: boolean
  /** The host is sending the message or throwing it away, so nobody may change it. */
  sending?: boolean
  /** The sender cannot be changed while this is set. */
  senderSwitching?: boolean
  disableAutoSave?: boolean
}

export type SentMessage = Readonly<{
  messageId: string
  platform: string
  /** The host can offer to undo the send when it has both this and `undoUntil`. */
  opId?: string
  undoUntil?: number
  subject: string
  accountId: string
}>

export type ScheduledMessage = Readonly<{ scheduledActionId: string; scheduledAt: string; platform: string }>

export type Departure =
  | Readonly<{ kind: 'sent'; message: SentMessage }>
  | Readonly<{ kind: 'scheduled'; message: ScheduledMessage }>

export type ComposerEvents = {
  sent: [message: SentMessage]
  scheduled: [message: ScheduledMessage]
  /** From now on only the user changes the draft. Only in mode "draft". */
  'baseline-ready': []
  'inline-inheritance-done': []
  /** This event and the next two come once at creation, and at every change. */
  canSendChange: [canSend: boolean]
  sendingChange: [isSending: boolean]
  uploadingChange: [isUploading: boolean]
  sendShortcut: []
  /** The user wants to write to this address, from the account of this message. */
  'compose-to': [address: string, fill: MailtoFill]
  'continue-in-agent': [handoff: AiWriteAgentHandoff | SendCheckAgentHandoff]
  /**
   * The message has changed. A picture of the signature or the quote arrives by itself, so that is no change by the
   * user.
   */
  dirty: [isByUser: boolean]
  /** The draft should be saved: two seconds after the last change, and ten seconds after the first at the latest. */
  autosave: []
  /** The user sends from another account now. */
  'sender-change': [accountId: string]
  /** The user leaves the message and keeps the draft. */
  close: []
  /** The user throws the draft away. */
  discard: []
}

export type ComposerEmit = <Name extends keyof ComposerEvents>(
  name: Name,
  ...payload: ComposerEvents[Name]
) => void

export type AcceptedAiDraft = Readonly<{ aiHtml: string }>

/** What the composer asks of one row of recipients. */
export type RecipientRow = Readonly<{
  flush(): void
  peekEmails(): string[]
  /** The typed text, if it holds no address. */
  openName: string
  hasFocus(): boolean
  focusInput(): void
  /** Types a name into the row, so that the suggestions search for it. */
  prefill(text: string): void
  /**
   * Leaves names without an address in the row. They hold the message back until each has one. The focus stays where it
   * is.
   */
  writeNames(names: readonly string[]): void
}>

/**
 * The state that several sections of a composer share. Lists are replaced, never changed in place: only the fields are
 * reactive.
 */
const createComposerState = () => ({
  /** Each entry is a name with the address in angle brackets, or the address alone. */
  to: [] as readonly string[],
  cc: [] as readonly string[],
  bcc: [] as readonly string[],
  ccOpen: false,
  bccOpen: false,
  headerCollapsed: false,
  subject: '',
  /** The HTML of the message. It follows the editor after every change. */
  body: '',
  /** The body has neither text nor a picture. */
  bodyIsEmpty: true,
  bodyStartsLeftToRight: false,
  /** The user has changed the body since the composer filled it. */
  isBodyEdited: false,
  /** The user has changed anything of the message. */
  isEdited: false,
  attachments: [] as readonly ComposeAttachmentRef[],
  userTouchedAttachments: false,
  /** Counts the files that were picked, dropped or pasted, but are still being converted or measured. */
  filesOnTheirWay: 0,
  /** The files that did not get into the message, one a line. */
  attachmentError: null as string | null,
  /** Set while the list of files follows the server, and not the user. */
  suppressAttachmentsWatch: false,

  fromAccountId: null as string | null,
  /** The `id` of the chosen `FromIdentityOption`. */
  fromIdentityKey: '',
  /** The user has picked the sender. At first the composer does. */
  isFromPicked: false,
  /** The user's own addresses with which the recipients of a reply were found. */
  sessionSelfAddrs: null as readonly string[] | null,

  error: null as string | null,
  isSending: false,
  /** The message was sent or scheduled: nothing may send it again while the host closes the composer. */
  hasLeft: false,
  /** The last text of the assistant that the user has accepted. */
  aiDraftBaseline: null as AcceptedAiDraft | null,
  /** Described at `AiWriteLookups`, like `isCommittingForSend`. */
  aiLookupEpoch: 0,
  isCommittingForSend: false,
  /** Counts the accepted answers whose recipients are still being searched by name. */
  aiLookupsRunning: 0,
  /**
   * The time at which the message was filled in. A review looks for messages of the conversation that have come since.
   */
  sendCheckComposeStartedAt: 0,
  /** Set while a review runs: no name of a recipient and no signature may arrive in the message. */
  holdRecipientNames: false,
  /** The preview of the translation lies over the text. */
  showTranslatePreview: false,
  /** True until the first render after the fill: until then changes are not the user's. */
  priming: true,
  composerUnmounted: false,
})

export const createComposerContext = (inputs: Readonly<ComposerInputs>, emit: ComposerEmit) => {
  const state = shallowReactive(createComposerState())
  const recipientRows: Readonly<Record<RecipientField, ShallowRef<RecipientRow | null>>> = {
    to: shallowRef(null),
    cc: shallowRef(null),
    bcc: shallowRef(null),
  }
  const isReply = computed(() => inputs.mode === 'reply' || inputs.mode === 'replyAll')
  const editor = shallowRef<HTMLElement | null>(null)
  const aiSession = useAiWriteSession(editor)
  const aiPanel = shallowRef<AiWritePanelMethods | null>(null)

  return {
    inputs,
    emit,
    state,
    mail: useMail(),
    log: getLogger('InlineComposer'),
    aiWrite: createAiWritePort(aiSession, aiPanel, state),
    aiSession,

    /**
     * Fires when the body has changed. Like `bodyEdited`, it runs its listeners at once, in the order of the sections
     * in `composer.ts`.
     */
    bodyChanged: createEventHook<Event | undefined>(),
    /** Fires when the message itself has changed, and not only the assistant's panel, which stands in the body too. */
    bodyEdited: createEventHook(),

    /** The components fill these while they are mounted. */
    root: shallowRef<HTMLElement | null>(null),
    bodyArea: shallowRef<HTMLElement | null>(null),
    /** The editable body. Vue never touches its children. */
    editor,
    aiPanel,
    recipientRows,
    /** The recipients of a row, with the typed text that is no chip yet, as far as it is an address. */
    recipientsOf: (field: RecipientField): readonly string[] =>
      recipientRows[field].value?.peekEmails() ?? [...state[field]],

    isReply,
    bodyHasContent: (): boolean => (editor.value ? hasBodyContent(editor.value) : hasHtmlContent(state.body)),
    /** How the origin is quoted, or null for no quote. */
    effectiveQuoteKind: computed((): QuoteMode | null => {
      const { mode, initialDraft, quoteMode } = inputs
      if (mode === 'reply' || mode === 'replyAll' || mode === 'forward') return mode
      return initialDraft ? (quoteMode ?? null) : null
    }),
    selectedAccount: computed(
      (): Account | null => inputs.accounts.find(({ id }) => id === state.fromAccountId) ?? null,
    ),
  }
}
