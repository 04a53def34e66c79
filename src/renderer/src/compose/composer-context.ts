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

/** `ComposerContext<typeof createBodyInput>` is for a section that builds on that one, and calls its actions. */
export type ComposerContext<Sections extends ActionFile = never> = BuiltOn<
  ReturnType<typeof createComposerContext>,
  Sections
>

/** A draft that the assistant has written into a file of its own. */
export type AgentDraft = Readonly<{
  to: readonly string[]
  cc: readonly string[]
  bcc: readonly string[]
  /** The same three as it has written them: some people may have no address there. */
  written?: Readonly<Record<RecipientField, string | null>>
  subject: string
  html: string | null
  /** Used when `html` is null. */
  text: string
  fromAddress?: string | null
  attachments?: readonly AgentDraftFile[]
  /** By the user, in an earlier composer. Quote and signature are in it, or were taken out. */
  isEdited?: boolean
  /** The quote was not to be had in that composer. */
  isUnquoted?: boolean
}>

export type AgentDraftFile = Readonly<{
  name: string
  type?: string | null
  size?: number | null
  /** Where the server reads the bytes. None for a file that another message still holds. */
  url?: string | null
}> &
  Pick<
    ComposeAttachmentRef,
    'originMessageId' | 'originAttachmentId' | 'orvistoFileId' | 'orvistoPath' | 'isInline' | 'contentId'
  >

export type FocusedPlace = 'people' | 'subject' | 'text' | 'elsewhere'

/** What the host sets. The fill reads it once, so another message needs another composer. */
export type ComposerInputs = {
  mode: ComposerMode
  /** The message that is answered or forwarded; in mode "draft" the stored draft itself. */
  originMail?: EmailRow | null
  accounts: readonly Account[]
  /** The mailbox that the workspace shows. */
  activeAccountId?: string | null
  initialDraft?: AgentDraft | null
  /** How `originMail` is quoted below an `initialDraft`. */
  quoteMode?: QuoteMode | null
  prefillTo?: readonly string[]
  prefillCc?: readonly string[]
  /** Empty text counts too. */
  prefillSubject?: string | null
  prefillBody?: string | null
  /** The files of the conversation, for a forward to take along. */
  threadAttachments?: readonly ThreadAttachmentEntry[]
  /** The draft's row and its id on the server, once the host has saved it. */
  currentEmailId?: string | null
  currentDraftId?: string | null
  focusRecipients?: boolean
  /** For a composer that takes the place of another one: where the focus was. It stays there. */
  focusedPlace?: FocusedPlace | undefined
  /** What the user wants the assistant to write. It is asked nothing yet. */
  replyAiPrompt?: string | null
  /** The assistant's panel, as the user left it in this message. */
  aiWriteRestore?: ParkedAiWriteState | null
  /** The host has an agent that can go on with what the user has asked the assistant. */
  allowAgentHandoff?: boolean
  /** Saves the draft, for the agent to read it. Rejects when that fails. */
  prepareSendCheckDraft?: (signal: AbortSignal) => Promise<SendCheckDraftReference>
  /** The host has a send button of its own and sends. */
  externalSend?: boolean
  /** The host sends the message, or throws it away. Nobody can change it meanwhile. */
  sending?: boolean
  /** While it is set, the sender cannot be changed. */
  senderSwitching?: boolean
  disableAutoSave?: boolean
}

export type SentMessage = Readonly<{
  messageId: string
  platform: string
  /** With both the host can offer to take the send back. */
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
  /** Mode "draft" only: nothing but the user changes the draft from now on. */
  'baseline-ready': []
  'inline-inheritance-done': []
  /** These three come once at creation, and at every change. */
  canSendChange: [canSend: boolean]
  sendingChange: [isSending: boolean]
  uploadingChange: [isUploading: boolean]
  sendShortcut: []
  /** From the account that writes here. */
  'compose-to': [address: string, fill: MailtoFill]
  'continue-in-agent': [handoff: AiWriteAgentHandoff | SendCheckAgentHandoff]
  /** Something has changed. A picture of the signature or the quote comes by itself, and not by the user. */
  dirty: [isByUser: boolean]
  /** Two seconds after the last change. */
  autosave: []
  /** The user sends from another account now. */
  'sender-change': [accountId: string]
  /** The draft is kept. */
  close: []
  /** The draft is thrown away. */
  discard: []
}

export type ComposerEmit = <Name extends keyof ComposerEvents>(
  name: Name,
  ...payload: ComposerEvents[Name]
) => void

export type AcceptedAiDraft = Readonly<{ aiHtml: string }>

/** What the frame asks of a row of recipients. */
export type RecipientRow = Readonly<{
  flush(): void
  peekEmails(): string[]
  /** What is typed there, if it holds no address. */
  openName: string
  hasFocus(): boolean
  focusInput(): void
  /** Lets the suggestions search for a name. */
  prefill(text: string): void
  /** They wait there for an address, and hold the message back. The focus stays where it is. */
  leaveNames(names: readonly string[]): void
}>

/** Each field is a shallow ref: a list is replaced, never changed in place. What one section needs stays there. */
const createComposerState = () => ({
  /** Display forms: a name and the address in angle brackets, or the address alone. */
  to: [] as readonly string[],
  cc: [] as readonly string[],
  bcc: [] as readonly string[],
  ccOpen: false,
  bccOpen: false,
  headerCollapsed: false,
  subject: '',
  /** Follows the editor after every change. */
  body: '',
  /** Neither text nor a picture. */
  bodyIsEmpty: true,
  bodyStartsLeftToRight: false,
  /** By the user, since the fill. */
  isBodyEdited: false,
  /** By the user, anything of the message. */
  isEdited: false,
  attachments: [] as readonly ComposeAttachmentRef[],
  userTouchedAttachments: false,
  /** Picked, dropped or pasted, but not in the list yet: they are still being converted or measured. */
  filesOnTheirWay: 0,
  /** What did not get into the message, one a line. */
  attachmentError: null as string | null,
  /** The list follows the server, not the user. */
  suppressAttachmentsWatch: false,

  fromAccountId: null as string | null,
  /** Id of the chosen identity. */
  fromIdentityKey: '',
  /** By the user, and not by the first choice. */
  isFromPicked: false,
  /** The user's own addresses with which the recipients of a reply were found. */
  sessionSelfAddrs: null as readonly string[] | null,

  error: null as string | null,
  isSending: false,
  /** Sent or scheduled: nothing sends it again while the host closes the composer. */
  hasLeft: false,
  /** The last text of the assistant that the user has accepted. */
  aiDraftBaseline: null as AcceptedAiDraft | null,
  /** Both for recipients that the assistant names. */
  aiLookupEpoch: 0,
  isCommittingForSend: false,
  /** Accepted answers whose recipients are still searched by their names. */
  aiLookupsRunning: 0,
  /** A review looks for messages of the conversation that have come since then. */
  sendCheckComposeStartedAt: 0,
  /** While a review runs, no name of a recipient and no signature may arrive in the message. */
  holdRecipientNames: false,
  /** It lies over the text. */
  showTranslatePreview: false,
  /** Until the first render after the fill: changes are not the user's. */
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

    /** The body has changed. Like the next, it runs its listeners at once, in the order of the composer's list. */
    bodyChanged: createEventHook<Event | undefined>(),
    /** The message has changed: not only the assistant's panel, which stands in the body too. */
    bodyEdited: createEventHook(),

    /** The components fill these while they are mounted. */
    root: shallowRef<HTMLElement | null>(null),
    bodyArea: shallowRef<HTMLElement | null>(null),
    /** The editable body. Vue never touches its children. */
    editor,
    aiPanel,
    recipientRows,
    /** A row with the typed text that is no chip yet, as far as it is an address. */
    recipientsOf: (field: RecipientField): readonly string[] =>
      recipientRows[field].value?.peekEmails() ?? [...state[field]],

    isReply,
    bodyHasContent: (): boolean => (editor.value ? hasBodyContent(editor.value) : hasHtmlContent(state.body)),
    /** How the origin is quoted. Null quotes nothing. */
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
