// What a window knows of a conversation with the agent: its messages, and the blocks in which they are shown.
// The session client writes these records, the views read them. Records are replaced, never changed in place.

import type { Ref } from 'vue'
import type { AgentEvent } from '#shared/types/agent-event.ts'
import type { DezarudSelection } from '#shared/types/dezarud.ts'

// --- Messages

/** One message of a conversation, stored or streamed. */
export type AgentMessage = Readonly<{
  /** The server's. The user's own message has its client message id until the server has echoed it. */
  id: string
  /** "user", "assistant" or "tool", as the server names it. */
  role: string
  /** For a tool its whole result. */
  content: string
  /** A short label that the user's bubble shows in place of `content`. */
  displayText?: string
  /** In the order of arrival, each id once. Empty unless the assistant speaks. */
  toolCalls: readonly AgentToolCall[]
  /** The call that a tool's message answers. */
  toolCallId?: string
  /** "opencode_tool_error" for a call that failed. Only live messages have it, never those of the history. */
  messageType?: string
  userImages?: readonly string[]
  userFiles?: readonly PrivateFileRef[]
  emailAttachment?: EmailAttachmentRef
  calendarAttachment?: CalendarAttachmentRef
  skill?: SkillRef
  dezarudMention?: DezarudMentionRef
  /** The user wrote it while a turn ran, and that turn took it. */
  injected?: boolean
  /** E-mail drafts that the assistant's calls have delivered. */
  drafts?: readonly DeliveredDraft[]
  /** Calendar actions, likewise. */
  calendarItems?: readonly DeliveredDraft[]
  /** What a call that delivers files has delivered. */
  files?: readonly DeliveredFileRef[]
}>

export type AgentToolCall = Readonly<{
  /** The tool's name when the server gave no id. */
  id: string
  name: string
  /** JSON, or empty. */
  args: string
}>

/** A file of the user in the private storage. */
export type PrivateFileRef = Readonly<{
  privateStorageUrl: string
  name: string
  ext: string
  /** In bytes; 0 when unknown. */
  size: number
}>

/** An e-mail that a prompt is about. Texts are trimmed, and empty when missing. */
export type EmailAttachmentRef = Readonly<{
  subject: string
  from: string
  messageId: string
  threadId: string
  platform: string
  accountEmail: string
  /** The messages of its thread that can be read, oldest first. */
  threadContext?: readonly ThreadContextMessage[]
}>

export type ThreadContextMessage = Readonly<{
  from?: string
  to?: readonly string[]
  date?: string
  /** Plain text. */
  body: string
}>

/** A calendar event that a prompt is about, as far as the prompt's text tells it. */
export type CalendarAttachmentRef = Readonly<{
  title: string
  /** Dates, or dates with times, as the prompt writes them. Empty when missing. */
  startTime: string
  endTime: string
  allDay: boolean
  location: string
  source: string
}>

export type SkillRef = Readonly<{ slug: string; displayName: string }>

/** The agent or channel of a Dezarud team that a message was addressed to. */
export type DezarudMentionRef = Readonly<{
  agentId: string
  displayName: string
  /** The rows of the agent's picture. */
  pixel: readonly string[]
  channelName?: string
}>

export type DeliveredDraft = Readonly<{
  filePath: string
  /** The text that the agent wrote. */
  content: string
  description: string
}>

/** E-mail drafts and calendar actions open in cards of their own. */
export type DeliveredFileKind = 'vedovud' | 'qorcal'

export type DeliveredFileRef = Readonly<{
  name: string
  path: string
  openUrl: string
  description?: string
  kind?: DeliveredFileKind
}>

/** What goes along with a message that the user sends. */
export type SendExtras = Readonly<{
  dezarudMessageId?: string
  /** "current-editor": the prompt has the composer's draft already. */
  draftContext?: string
  /** For the agent only; the user never sees it. */
  clientContext?: string | null
  displayText?: string
  sessionState?: Readonly<Record<string, unknown>>
  emailAttachment?: EmailAttachmentRef
  skill?: SkillRef
  dezarudMention?: DezarudMentionRef
  /** The agent posts it there. */
  dezarudDestination?: DezarudSelection
  /** For a conversation that this message begins. */
  createSessionState?: Readonly<Record<string, unknown>>
  clientMessageId?: string
  /** A button has written it, and can do so again. Its text never goes into the composer. */
  byButton?: boolean
  /** Back in the composer, it has all that the agent needs, and not only what its bubble shows. */
  returnsWhole?: boolean
}>

/** What the user has written and attached. */
export type UserParts = Readonly<{
  text: string
  /** Their addresses. */
  images: readonly string[]
  files: readonly PrivateFileRef[]
}>

/** What nobody has got yet. `destination` is in the team chat; without one it is for the agent alone. */
export type UnsentPrompt = UserParts & Readonly<{ destination?: DezarudSelection | null }>

/** A message as the user has sent it, for another attempt. Nothing in it is reactive. */
export type SendSnapshot = Readonly<{
  prompt: string
  images: readonly string[]
  files: readonly PrivateFileRef[]
  extras: SendExtras
}>

/** A message that the user wrote while a turn ran. It waits above the composer until that turn has taken it. */
export type InjectPill = Readonly<{
  /** Also the client message id. */
  key: string
  prompt: string
  images: readonly string[]
  files: readonly PrivateFileRef[]
  phase: 'unsent' | 'sending' | 'delivered'
  /** Of this attempt. */
  injectId: string | null
  /** The server's id of the message that it became. */
  mintedId: string | null
  /** It has failed too often, and waits for the next turn. */
  parked: boolean
  retries: number
  /** Epoch milliseconds; 0 before the first attempt. */
  sentAt: number
}>

/** The messages that wait for a running turn. The conversation tells the queue what happens to that turn. */
export type InjectQueue = Readonly<{
  pills: Readonly<Ref<readonly InjectPill[]>>
  enqueue(prompt: string, images?: readonly string[], files?: readonly PrivateFileRef[]): string
  onReady(): void
  onTurnStarted(askId: string | undefined): void
  onTurnEnded(): void
  onAck(ack: Extract<AgentEvent, { kind: 'inject-ack' }>): void
  /** Whether the server's message is one of these. Then it is marked as added to the turn. */
  claimEcho(messageId: string, clientMessageId: string): boolean
  hasInFlight(): boolean
  dismiss(key: string): void
  takeForEdit(key: string): string | null
  /**
   * Both empty the queue, and answer what the server has not confirmed ("unsent" and "sending"). `takeForStop` is for a
   * user who stops the turn.
   */
  takeForStop(): readonly InjectPill[]
  reset(): readonly InjectPill[]
}>

/** The slides that the agent is making, as far as they are written. */
export type LiveDeck = Readonly<{
  /** Its name. */
  deck: string
  metaData: Readonly<Record<string, unknown>>
  fileContents: readonly Readonly<Record<string, unknown>>[]
  isAsking: boolean
}>

/** How far the agent's sandbox has started. */
export type QevBootRecord = Readonly<{
  /** The turn that the sandbox starts for. */
  ask_id: string
  /** "cold" for a fresh sandbox, "warm" for one that ran before. */
  mode: string
  phases: readonly QevBootPhase[]
  completed_at_ms?: number
}>

export type QevBootPhase = Readonly<{
  id: string
  /** "running", "done", "error", or another word for a phase that has not begun. */
  status: string
  started_at_ms?: number
  ended_at_ms?: number
}>

// --- Calls, as the views read them

export type WebToolCall = Readonly<{
  id: string
  function: Readonly<{
    name: string
    /** JSON, or empty. */
    arguments: string
  }>
}>

/** One step of the agent without a card of its own. */
export type StepItem = Readonly<{
  /** The call's. */
  id: string
  toolCall: WebToolCall
  resultMessage: AgentMessage | null
}>

// --- Blocks

/** One thing in the transcript. `key` stays the same while the conversation streams and after it was loaded anew. */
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
  /** The short label, when the message has one. */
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
  /** The turn's first message of the assistant. */
  turnId: string
  items: readonly StepItem[]
}>

/** A question, or a request for permission. */
export type InteractiveBlock = Readonly<{
  type: 'interactive'
  key: string
  toolCall: WebToolCall
  resultMessage: AgentMessage | null
}>

/** Work that the agent gave to a sub-agent. */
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
  /** Null for a tool that we do not know. */
  kind: RenderKind | null
  toolName: string
  /** Only of a success. */
  data: RenderCardData | null
  /** A failure that is not worth a card. */
  quietFailure: boolean
  /** The block before it has failed in the same way. */
  repeatFailure: boolean
}>

export type HtmlArtifactBlock = Readonly<{ type: 'html-artifact'; key: string; artifact: HtmlArtifact }>

/** Marks the e-mails of one command. Not drawn: those of a turn are gathered in one block of sources. */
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
  /** All that the assistant wrote in the turn. */
  text: string
  msgId: string
}>

// --- What blocks hold

/** A file that a turn has produced. */
export type TurnFile = Readonly<{
  name: string
  path: string
  kind?: DeliveredFileKind
  /** The text that the agent wrote. */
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

/** Texts are empty, and numbers 0, when the result does not tell them. */
export type RenderCardData = Readonly<{
  kind: RenderKind | null
  toolName: string
  icon: RenderIcon
  title: string
  projectId: string
  slideCount: number
  deckName: string
  docFormat: string
  /** Their paths in the project. */
  slides: readonly string[]
  rev: string
  slideWidth: number
  slideHeight: number
  docName: string
}>

export type WidgetPayload = Readonly<{ widgetCode: string; title: string }>

export type HtmlArtifact = Readonly<{ htmlUrl: string; fileName: string; title?: string }>

/** An e-mail that the agent has looked at. Texts are empty when its command did not print them. */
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
  /** The short name under which the agent knows it. */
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

/** A file of a project, or what is known of it. */
export type AgentFileRecord = Readonly<{
  name: string
  path?: string
  kind?: string
  /** Signed; it ends after a while. */
  downloadUrl?: string
  mtime?: string
  description?: string
  size?: number
  projectId?: string
}>

/** A file on show, in the side pane or in the dialog. */
export type AgentPaneFile = Readonly<{
  /** May hold folders. */
  name: string
  path?: string
  /** Changes are written back to this project. Without it nothing is. */
  projectId?: string
  /** The project's word for it; "email" for an e-mail that was referred to, "qev-deck" for a deck or document. */
  kind?: string
  /** Of a file that is text. */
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
  /** Paths of the slides in the project, in order. */
  slides?: readonly string[]
  /** Of a slide, in CSS pixels; 0 when unknown. */
  width?: number
  height?: number
  /** Makes the addresses of each revision its own. */
  rev?: string
}>
