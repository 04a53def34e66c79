// What the files of a chat view share: the conversation on show, and what its cards can ask for.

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

// --- The view, as its hosts know it

/** A host makes a new view for each conversation. What begins it is read once. */
export type ChatViewProps = Readonly<{
  /** In a column beside mail or calendar. Otherwise the agent has a screen and a side pane of its own. */
  embedded?: boolean
  /** The agent of a team that runs the conversation. Without one it is the user's own. */
  executionTarget?: DezarudTarget | null
  /** The host does not know yet who runs it. */
  executionTargetPending?: boolean
  /** The user can see it. */
  active?: boolean
  /** A conversation of the past, to go on with. */
  projectId?: string | null

  /** The first message of a new conversation. Without one the user writes it. */
  seed?: string
  seedImages?: readonly string[]
  seedFiles?: readonly PrivateFileRef[]
  /** Shown in place of the text. */
  seedDisplay?: string | null
  seedSessionState?: Readonly<Record<string, unknown>> | null
  seedCreateSessionState?: Readonly<Record<string, unknown>> | null
  seedEmailAttachment?: EmailAttachmentRef | null
  seedSkill?: SkillRef | null
  seedDezarudDestination?: DezarudSelection | null
  seedParts?: SeedParts | null
  /** For the composer. It is not sent. */
  prefill?: Readonly<{ text: string; context: AttachContext }> | null

  /** What the user has before them in the mail or calendar. */
  attachEmail?: EmailAttachmentRef | null
  attachCalendar?: CalendarAttachPayload | null
  /** Where prompts are reported to come from. */
  telemetrySource?: string
}>

export type ChatViewEvents = {
  /** The user wants to begin another conversation. */
  'new-chat': []
  /** The server knows the conversation by now. */
  project: [projectId: string]
  /** Who runs it from now on; null is the user's own agent. */
  'execution-target': [target: DezarudTarget | null]
}

/** What a host does with its view, through a template ref. */
export type ChatViewHandle = Readonly<{
  /** Puts a question about a draft into the composer as soon as that is free. */
  receiveComposerHandoff: AgentReceiver
}>

// --- The view, as its files know it

export type ChatContext = Readonly<{
  inputs: ChatViewProps
  conversation: ReturnType<typeof useConversation>
  /** Also before a conversation of the past has been read. Null for one that the server does not know yet. */
  projectId: Readonly<Ref<string | null>>
  /** As they are drawn. One that has not changed stays the same object. */
  blocks: Readonly<Ref<readonly TranscriptBlock[]>>
  /** The first message of the user, with what only the agent reads. Empty until there is one. */
  firstPrompt: Readonly<Ref<string>>
  /** Null while it is not on show. */
  composer: Readonly<Ref<AgentPromptComposer | null>>
  /** What the composer asks the user for the agent. */
  question: Readonly<Ref<WebToolCall | null>>
  /** The user has answered that question in this window. Its result may not be there yet. */
  isAnswered: (callId: string) => boolean
  /** Takes questions about a draft that was opened from here. */
  agentReceiver: Readonly<Ref<AgentReceiver | null>>
  /** Comes before whatever is sent, so that the user sees the answer. */
  scrollToEnd: () => void
}>

/** What the cards of the transcript show and ask for besides that. */
export type CardContext = ChatContext &
  FileActions &
  SkillActions &
  ImapNotices &
  Readonly<{
    /** The message that grows, or null. */
    growingMessageId: Readonly<Ref<string | null>>
    /** The turn that runs has these steps, this helper or result. Nothing comes any more of one that was stopped. */
    isAwaited: (key: string) => boolean
    /** Of the last block while a turn runs, or null. */
    runningEndKey: Readonly<Ref<string | null>>
    /** The message of the user that has begun the last turn, or null. */
    turnKey: Readonly<Ref<string | null>>
    /** The user can answer this request now. */
    isLive: (callId: string) => boolean
    inboxRules: InboxRules
    /** The block below which their card stands, or null. */
    inboxRulesKey: Readonly<Ref<string | null>>
    /** A card shows the rule that the agent proposes, in place of its JSON. */
    hidesRuleDrafts: Readonly<Ref<boolean>>
    /** Sends the message again that the agent has not taken. */
    sendUntaken: () => void
    /** Puts a beginning into the composer, before what the user has written there. */
    fillComposer: (text: string) => void
    /** Follows the deck that a helper of the agent is making. */
    watchLive: (
      canvas: Readonly<{ agent: string; deck: string | null; slides: readonly string[] }>,
    ) => Promise<void>
    /** Asks the agent to keep only the e-mails that matter. */
    filterRelevant: (sources: TurnEmailSourcesBlock) => void
  }>

export type FileActions = Readonly<{
  /** The names of those that are on their way. Reactive. */
  openingFiles: ReadonlySet<string>
  openProducedFile: (file: ProducedFile) => Promise<void>
  /** Beside the conversation, or over the window when that stands in a column itself. */
  openFile: (file: AgentPaneFile) => void
  openRuleSample: (email: Readonly<{ id: string; subject: string }>) => void
  previewRenderResult: (target: QevDeckRef & Readonly<{ kind: RenderKind | 'unknown' }>) => void
  /** In the browser. */
  openRenderResult: (target: Readonly<{ url: string; kind: RenderKind | 'unknown' }>) => void
}>

export type SkillActions = Readonly<{
  /** By the name of the file. Reactive. */
  skillInstallStates: ReadonlyMap<string, 'installing' | 'installed'>
  canInstallSkills: Readonly<Ref<boolean>>
  installSkill: (file: ProducedFile) => Promise<void>
  downloadSkill: (file: ProducedFile) => Promise<void>
  isSkillDownloaded: (file: ProducedFile) => boolean
}>

/** The agent hears of a mailbox that was connected, or could not be, after its question was answered. */
export type ImapNotices = Readonly<{
  tellConnected: (callId: string, address: string) => void
  tellHandedBack: (address: string, facts: string) => void
}>
