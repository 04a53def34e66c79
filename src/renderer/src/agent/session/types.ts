// The types of a conversation with the agent: its messages, and the blocks in which the transcript shows them. The session
// modules write these records, and the views read them. Records are replaced, never changed in place.

import type { Ref } from 'vue'
import type { AgentEvent } from '#shared/types/agent-event.ts'
import type { DezarudSelection } from '#shared/types/dezarud.ts'

// --- Messages

/** One message of a conversation, either stored or streamed. */
export type AgentMessage = Readonly<{
  /** The server's id. A message of the user has its client message id instead, until the server has repeated it. */
  id: string
  /** "user", "assistant" or "tool", as sent by the server. */
  role: string
  /** For a tool, the complete result. */
  content: string
  /** The bubble shows this short label instead of `content`. */
  displayText?: string
  /** In order of arrival, with unique ids. Empty unless the role is "assistant". */
  toolCalls: readonly AgentToolCall[]
  /** The call whose result this message contains. */
  toolCallId?: string
  /** "opencode_tool_error" for a failed call. Missing in messages of the history. */
  messageType?: string
  userImages?: readonly string[]
  userFiles?: readonly PrivateFileRef[]
  emailAttachment?: EmailAttachmentRef
  calendarAttachment?: CalendarAttachmentRef
  skill?: SkillRef
  dezarudMention?: DezarudMentionRef
  /** The user wrote the message while a turn was running, and that turn accepted it. */
  injected?: boolean
  /** E-mail drafts that calls of this message have delivered. */
  drafts?: readonly DeliveredDraft[]
  /** Calendar actions that calls of this message have delivered. */
  calendarItems?: readonly DeliveredDraft[]
  /** The receipts of delivered files. */
  files?: readonly DeliveredFileRef[]
}>

export type AgentToolCall = Readonly<{
  /** The tool's name if the server has sent no id. */
  id: string
  name: string
  /** JSON, or an empty text. */
  args: string
}>

/** A file in the user's private storage. */
export type PrivateFileRef = Readonly<{
  privateStorageUrl: string
  name: string
  ext: string
  /** The size in bytes, or 0 when unknown. */
  size: number
}>

/** The e-mail that a prompt is about. Missing texts are empty. */
export type EmailAttachmentRef = Readonly<{
  subject: string
  from: string
  messageId: string
  threadId: string
  platform: string
  accountEmail: string
  /** The readable messages of the e-mail's conversation. The oldest comes first. */
  threadContext?: readonly ThreadContextMessage[]
}>

export type ThreadContextMessage = Readonly<{
  from?: string
  to?: readonly string[]
  date?: string
  /** Plain text. */
  body: string
}>

/** The calendar event that a prompt is about, as read from the text of the prompt. */
export type CalendarAttachmentRef = Readonly<{
  title: string
  /** Dates with or without times, in the format of the prompt. Empty when missing. */
  startTime: string
  endTime: string
  allDay: boolean
  location: string
  source: string
}>

export type SkillRef = Readonly<{ slug: string; displayName: string }>

/** The recipient of a message in a Dezarud team: an agent or a channel. */
export type DezarudMentionRef = Readonly<{
  agentId: string
  displayName: string
  /** The rows of the agent's pixel picture. */
  pixel: readonly string[]
  channelName?: string
}>

export type DeliveredDraft = Readonly<{
  filePath: string
  /** The text that the agent has written. */
  content: string
  description: string
}>

/** The kinds of files that open in a card of their own: e-mail drafts and calendar actions. */
export type DeliveredFileKind = 'vedovud' | 'qorcal'

export type DeliveredFileRef = Readonly<{
  name: string
  path: string
  openUrl: string
  description?: string
  kind?: DeliveredFileKind
}>

/** Data that accompanies a message of the user. */
export type SendExtras = Readonly<{
  dezarudMessageId?: string
  /** "current-editor": the prompt already contains the draft of the composer. */
  draftContext?: string
  /** Context for the agent, which the user does not see. */
  clientContext?: string | null
  displayText?: string
  sessionState?: Readonly<Record<string, unknown>>
  emailAttachment?: EmailAttachmentRef
  skill?: SkillRef
  dezarudMention?: DezarudMentionRef
  /** The recipient to whom the agent posts the message. */
  dezarudDestination?: DezarudSelection
  /** The initial state of a conversation that begins with this message. */
  createSessionState?: Readonly<Record<string, unknown>>
  clientMessageId?: string
  /** A button has sent the message and can send it again, so its text never returns to the composer. */
  byButton?: boolean
  /** If the message returns to the composer, it includes the text that only the agent should see. */
  returnsWhole?: boolean
}>

/** The text and the attachments of a user's message. */
export type UserParts = Readonly<{
  text: string
  /** The addresses of the pictures. */
  images: readonly string[]
  files: readonly PrivateFileRef[]
}>

/** A message that no one has received. `destination` is its recipient in the team chat; without one, it is for the agent. */
export type UnsentPrompt = UserParts & Readonly<{ destination?: DezarudSelection | null }>

/** The original message of the user, kept for another attempt. Contains no reactive objects. */
export type SendSnapshot = Readonly<{
  prompt: string
  images: readonly string[]
  files: readonly PrivateFileRef[]
  extras: SendExtras
}>

/** A message that the user has written while a turn is running. It waits above the composer until the turn accepts it. */
export type InjectPill = Readonly<{
  /** Also used as the client message id. */
  key: string
  prompt: string
  images: readonly string[]
  files: readonly PrivateFileRef[]
  phase: 'unsent' | 'sending' | 'delivered'
  /** Identifies the current attempt. */
  injectId: string | null
  /** The id that the server has given the message. */
  mintedId: string | null
  /** Too many attempts have failed, so the message waits for the next turn. */
  parked: boolean
  retries: number
  /** In epoch milliseconds. 0 before the first attempt. */
  sentAt: number
}>

/** The messages that wait for a running turn. The conversation reports the events of that turn to the queue. */
export type InjectQueue = Readonly<{
  pills: Readonly<Ref<readonly InjectPill[]>>
  enqueue(prompt: string, images?: readonly string[], files?: readonly PrivateFileRef[]): string
  onReady(): void
  onTurnStarted(askId: string | undefined): void
  onTurnEnded(): void
  onAck(ack: Extract<AgentEvent, { kind: 'inject-ack' }>): void
  /** Whether the server's message is one of these. If so, marks it as added to the turn. */
  claimEcho(messageId: string, clientMessageId: string): boolean
  hasInFlight(): boolean
  dismiss(key: string): void
  takeForEdit(key: string): string | null
  /**
   * Both functions empty the queue and return the messages that the server has not confirmed ("unsent" and "sending").
   * `takeForStop` is for a user who stops the turn.
   */
  takeForStop(): readonly InjectPill[]
  reset(): readonly InjectPill[]
}>

/** The slides that the agent is making. */
export type LiveDeck = Readonly<{
  /** The name of the deck. */
  deck: string
  metaData: Readonly<Record<string, unknown>>
  fileContents: readonly Readonly<Record<string, unknown>>[]
  isAsking: boolean
}>

/** The progress of starting the agent's sandbox. */
export type QevBootRecord = Readonly<{
  /** The turn for which the sandbox is starting. */
  ask_id: string
  /** "cold" for a new sandbox, "warm" for an existing one. */
  mode: string
  phases: readonly QevBootPhase[]
  completed_at_ms?: number
}>

export type QevBootPhase = Readonly<{
  id: string
  /** "running", "done" or "error". Any other value means that the phase has not begun. */
  status: string
  started_at_ms?: number
  ended_at_ms?: number
}>

// --- Calls in the form that the views use

export type WebToolCall = Readonly<{
  id: string
  function: Readonly<{
    name: string
    /** JSON, or an empty text. */
    arguments: string
  }>
}>

/** A step of the agent that has no card of its own. */
export type StepItem = Readonly<{
  /** The id of the call. */
  id: string
  toolCall: WebToolCall
  resultMessage: AgentMessage | null
}>

// --- Blocks

/** One element of the transcript. Its `key` stays the same while the conversation streams, and after it was loaded again. */
export type TranscriptBlock =
  | UserBlock
  | ProseBlock
  | StepGroupBlock
  | InteractiveBlock
  | TaskBlock
  | TodoBlock
  | WidgetBlock
  | RenderResultBlock
  | HtmlArtifactBlock
  | EmailReferenceResultBlock
  | TurnEmailSourcesBlock
  | TurnFilesBlock
  | TurnActionsBlock

export type UserBlock = Readonly<{
  type: 'user'
  key: string
  /** The short label if the message has one. */
  content: string
  msgId: string
  images?: readonly string[]
  files?: readonly PrivateFileRef[]
  emailAttachment?: EmailAttachmentRef
  calendarAttachment?: CalendarAttachmentRef
  skill?: SkillRef
  dezarudMention?: DezarudMentionRef
  injected?: true
}>

export type ProseBlock = Readonly<{ type: 'prose'; key: string; content: string; msgId: string }>

export type StepGroupBlock = Readonly<{
  type: 'step-group'
  key: string
  /** The id of the assistant's first message in the turn. */
  turnId: string
  items: readonly StepItem[]
}>

/** A question or a permission request. */
export type InteractiveBlock = Readonly<{
  type: 'interactive'
  key: string
  toolCall: WebToolCall
  resultMessage: AgentMessage | null
}>

/** Work that the agent has given to a helper. */
export type TaskBlock = Readonly<{
  type: 'task'
  key: string
  toolCall: WebToolCall
  resultMessage: AgentMessage | null
}>

/** The agent's plan. */
export type TodoBlock = Readonly<{ type: 'todo'; key: string; toolCall: WebToolCall }>

export type WidgetBlock = Readonly<{ type: 'widget'; key: string }> & WidgetPayload

export type RenderResultBlock = Readonly<{
  type: 'render-result'
  key: string
  state: RenderState
  /** Null for an unknown tool. */
  kind: RenderKind | null
  toolName: string
  /** Null unless the call has succeeded. */
  data: RenderCardData | null
  /** A failure that is not worth a card. */
  quietFailure: boolean
  /** The previous block has failed in the same way. */
  repeatFailure: boolean
}>

export type HtmlArtifactBlock = Readonly<{ type: 'html-artifact'; key: string; artifact: HtmlArtifact }>

/** The e-mails that one command has found. Not drawn, because a separate block lists all e-mails of a turn. */
export type EmailReferenceResultBlock = Readonly<{
  type: 'email-reference-result'
  key: string
  toolCall: WebToolCall
  references: readonly AgentEmailReference[]
  scanTotal?: number
  refusalReason?: string
}>

export type TurnEmailSourcesBlock = Readonly<{
  type: 'turn-email-sources'
  key: string
  references: readonly AgentEmailReference[]
  unavailableReason?: string
  scanTotal?: number
}>

export type TurnFilesBlock = Readonly<{ type: 'turn-files'; key: string; files: readonly TurnFile[] }>

export type TurnActionsBlock = Readonly<{
  type: 'turn-actions'
  key: string
  /** Everything that the assistant has written in the turn. */
  text: string
  msgId: string
}>

// --- The contents of blocks

/** A file that a turn has produced. */
export type TurnFile = Readonly<{
  name: string
  path: string
  kind?: DeliveredFileKind
  /** The text that the agent has written. */
  content?: string
  description?: string
  openUrl?: string
}>

export type RenderState = 'pending' | 'success' | 'error'

export type RenderKind =
  | 'slides'
  | 'deck'
  | 'doc'
  | 'generated_image'
  | 'image'
  | 'video'
  | 'map'
  | 'stock'
  | 'phone_call'
  | 'past_projects'
  | 'widget'
  | 'search'
  | 'scholar'

export type RenderIcon = 'presentation' | 'document' | 'image' | 'chart' | 'generic'

/** Missing texts are empty, and missing numbers are 0. */
export type RenderCardData = Readonly<{
  kind: RenderKind | null
  toolName: string
  icon: RenderIcon
  title: string
  projectId: string
  slideCount: number
  deckName: string
  docFormat: string
  /** The paths of the slides in the project. */
  slides: readonly string[]
  rev: string
  slideWidth: number
  slideHeight: number
  docName: string
}>

export type WidgetPayload = Readonly<{ widgetCode: string; title: string }>

export type HtmlArtifact = Readonly<{ htmlUrl: string; fileName: string; title?: string }>

/** An e-mail that the agent has looked at. Texts that its command did not print are empty. */
export type AgentEmailReference = Readonly<{
  message_id: string
  thread_id: string
  conversation_id: string
  group_id: string
  account_id: string
  account_email: string
  platform: string
  subject: string
  from: string
  date: string
  snippet: string
  unread?: boolean
  /** The short name that the agent uses for the e-mail. */
  agent_handle?: string
  relevance?: RelevanceVerdict
}>

export type RelevanceVerdict = Readonly<{
  verdict: 'matched' | 'uncertain'
  probability?: number
  confidence?: number
  reason?: string
}>

// --- Files

/** A file of a project. Some fields may be unknown. */
export type AgentFileRecord = Readonly<{
  name: string
  path?: string
  kind?: string
  /** A signed address that expires after a while. */
  downloadUrl?: string
  mtime?: string
  description?: string
  size?: number
  projectId?: string
}>

/** An open file, in the side pane or in the dialog. */
export type AgentPaneFile = Readonly<{
  /** May include folders. */
  name: string
  path?: string
  /** Changes are written back to this project. Without it, they are not saved. */
  projectId?: string
  /** The project's type of the file, or else "email" for a referenced e-mail and "qev-deck" for a deck or document. */
  kind?: string
  /** Only for text files. */
  content?: string
  downloadUrl?: string
  _emailEnvelope?: EmailEnvelopeRef
  _qevDeck?: QevDeckRef
}>

export type EmailEnvelopeRef = Readonly<{
  platform: string
  account_id: string
  account_email: string
  message_id: string
  thread_id: string
  subject?: string
}>

/** A slide deck, or a document of pages. */
export type QevDeckRef = Readonly<{
  mode: 'slides' | 'doc'
  projectId: string
  name: string
  title?: string
  /** The paths of the slides in the project, in order. */
  slides?: readonly string[]
  /** The size of each slide in CSS pixels, or 0 when unknown. */
  width?: number
  height?: number
  /** Part of the slides' addresses, so that a new revision is loaded again. */
  rev?: string
}>
