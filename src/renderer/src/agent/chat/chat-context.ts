// What the modules of a chat view share: the open conversation, and the actions that its cards can request.

import type { Ref } from 'vue'
import type { CalendarAttachPayload } from '#renderer/core/ports/calendar-attachment.ts'
import type { DezarudSelection, DezarudTarget } from '#shared/types/dezarud.ts'
import type { AgentReceiver } from '../agent-file-modal-store.ts'
import type { ProducedFile } from '../cards/delivered-file.ts'
import type { InboxRules } from '../inbox-rules/use-inbox-rules.ts'
import type {
  AgentPaneFile,
  EmailAttachmentRef,
  PrivateFileRef,
  QevDeckRef,
  RenderKind,
  SkillRef,
  TranscriptBlock,
  TurnEmailSourcesBlock,
  WebToolCall,
} from '../session/types.ts'
import type { useConversation } from '../session/use-conversation.ts'
import type { AgentPromptComposer, AttachContext, SeedParts } from './prompt/composer-state.ts'

// --- The view as its hosts see it

/** A host creates a new view for each conversation. Properties that begin with `seed` are read only once. */
export type ChatViewProps = Readonly<{
  /** True in a column beside mail or calendar. Otherwise the agent has a screen and a side pane of its own. */
  embedded?: boolean
  /** The team's agent that runs the conversation. Null for the user's own agent. */
  executionTarget?: DezarudTarget | null
  /** True while the host does not know yet which agent runs the conversation. */
  executionTargetPending?: boolean
  /** Whether the user can see the view. */
  active?: boolean
  /** The past conversation to continue. */
  projectId?: string | null

  /** The first message of a new conversation. If it is missing, the user writes one. */
  seed?: string
  seedImages?: readonly string[]
  seedFiles?: readonly PrivateFileRef[]
  /** The text that the bubble shows instead of `seed`. */
  seedDisplay?: string | null
  seedSessionState?: Readonly<Record<string, unknown>> | null
  seedCreateSessionState?: Readonly<Record<string, unknown>> | null
  seedEmailAttachment?: EmailAttachmentRef | null
  seedSkill?: SkillRef | null
  seedDezarudDestination?: DezarudSelection | null
  seedParts?: SeedParts | null
  /** Put into the composer, but not sent. */
  prefill?: Readonly<{ text: string; context: AttachContext }> | null

  /** What the user has open in the mail or calendar. */
  attachEmail?: EmailAttachmentRef | null
  attachCalendar?: CalendarAttachPayload | null
  /** The name of this place in usage events. */
  telemetrySource?: string
}>

export type ChatViewEvents = {
  /** The user wants to begin another conversation. */
  'new-chat': []
  /** The server has created the conversation. */
  project: [projectId: string]
  /** Another agent runs the conversation from now on. Null means the user's own one. */
  'execution-target': [target: DezarudTarget | null]
}

/** What a host can do with the view through a template ref. */
export type ChatViewHandle = Readonly<{
  /** Puts a question about a draft into the composer as soon as the composer is free. */
  receiveComposerHandoff: AgentReceiver
}>

// --- The view as its own modules see it

export type ChatContext = Readonly<{
  inputs: ChatViewProps
  conversation: ReturnType<typeof useConversation>
  /** Known even before a past conversation has loaded. Null while the server does not know the conversation. */
  projectId: Readonly<Ref<string | null>>
  /** The blocks on screen. A block that has not changed stays the same object. */
  blocks: Readonly<Ref<readonly TranscriptBlock[]>>
  /** The user's first message, including what only the agent reads. Empty until there is one. */
  firstPrompt: Readonly<Ref<string>>
  /** Null while the composer is not on screen. */
  composer: Readonly<Ref<AgentPromptComposer | null>>
  /** The agent's question that shows in place of the composer or above it. */
  question: Readonly<Ref<WebToolCall | null>>
  /** Whether the user has answered this question in this window. The result may still be missing. */
  isAnswered: (callId: string) => boolean
  /** Receives questions about a draft that was opened from this view. */
  agentReceiver: Readonly<Ref<AgentReceiver | null>>
  /** Called before anything is sent, so that the user sees the answer. */
  scrollToEnd: () => void
}>

/** What the cards of the transcript need in addition. */
export type CardContext = ChatContext &
  FileActions &
  SkillActions &
  ImapNotices &
  Readonly<{
    /** The id of the message that is growing, or null. */
    growingMessageId: Readonly<Ref<string | null>>
    /** Whether the running turn still works on this block. False after the turn was stopped. */
    isAwaited: (key: string) => boolean
    /** The key of the last block while a turn is running, or null. */
    runningEndKey: Readonly<Ref<string | null>>
    /** The key of the user's message that began the last turn, or null. */
    turnKey: Readonly<Ref<string | null>>
    /** Whether the user can answer this request now. */
    isLive: (callId: string) => boolean
    inboxRules: InboxRules
    /** The block below which the card of the rules shows, or null. */
    inboxRulesKey: Readonly<Ref<string | null>>
    /** True when a card shows the proposed rule, so that its JSON is hidden. */
    hidesRuleDrafts: Readonly<Ref<boolean>>
    /** Sends the message again that the agent has not received. */
    sendUndelivered: () => void
    /** Inserts the beginning of a prompt before the text that the user has written. */
    fillComposer: (text: string) => void
    /** Shows the slides that a helper of the agent is making. */
    watchLive: (
      canvas: Readonly<{ agent: string; deck: string | null; slides: readonly string[] }>,
    ) => Promise<void>
    /** Asks the agent to keep only the relevant e-mails. */
    filterRelevant: (sources: TurnEmailSourcesBlock) => void
  }>

export type FileActions = Readonly<{
  /** The names of files that are being opened. Reactive. */
  openingFiles: ReadonlySet<string>
  openProducedFile: (file: ProducedFile) => Promise<void>
  /** Opens a file beside the conversation, or over the window when the conversation itself is in a column. */
  openFile: (file: AgentPaneFile) => void
  openRuleSample: (email: Readonly<{ id: string; subject: string }>) => void
  previewRenderResult: (target: QevDeckRef & Readonly<{ kind: RenderKind | 'unknown' }>) => void
  /** Opens the page in the browser. */
  openRenderResult: (target: Readonly<{ url: string; kind: RenderKind | 'unknown' }>) => void
}>

export type SkillActions = Readonly<{
  /** Maps file names to states. Reactive. */
  skillInstallStates: ReadonlyMap<string, 'installing' | 'installed'>
  canInstallSkills: Readonly<Ref<boolean>>
  installSkill: (file: ProducedFile) => Promise<void>
  downloadSkill: (file: ProducedFile) => Promise<void>
  isSkillDownloaded: (file: ProducedFile) => boolean
}>

/** Tells the agent about an account that was connected, or could not be, after its question was answered. */
export type ImapNotices = Readonly<{
  reportConnected: (callId: string, address: string) => void
  reportHandedBack: (address: string, facts: string) => void
}>
