// The column in which the user talks to the assistant without leaving a workspace. The signed-in frame provides the dock;
// without one the workspaces offer no such column.

import { type Component, type InjectionKey, inject } from 'vue'
import type { CalendarAttachPayload } from './calendar-attachment.ts'

export type DockWorkspace = 'mail' | 'calendar'

/** An e-mail as the assistant is told of it. Unknown fields are empty. */
export type AgentEmailRef = Readonly<{
  subject: string
  from: string
  messageId: string
  threadId: string
  platform: 'gmail' | 'outlook' | 'imap'
  accountEmail: string
}>

export type AgentDockContext =
  | Readonly<{ kind: 'email'; email: AgentEmailRef }>
  | Readonly<{ kind: 'calendar'; event: CalendarAttachPayload }>

/** What a workspace hands over to the assistant. Without `prefill` and `continuation` it is sent at once. */
export type AgentSeedRequest = Readonly<{
  text: string
  /** What the conversation shows in place of the text. */
  displayText?: string
  /** The e-mail that the text is about. The dock tells the assistant. */
  email?: AgentEmailRef
  /** Put into the composer of a new conversation, with the text. The user sends it. */
  prefill?: Readonly<{ kind: 'ai-write'; title: string; content: string }>
  /** Asked in the conversation that is already open. */
  continuation?: AgentComposerHandoff
}>

/**
 * What the user wants to ask the assistant about a draft. Without a kind it comes from the panel that writes drafts for
 * the user.
 */
export type AgentComposerHandoff = Readonly<{
  kind?: 'send-check'
  question: string
  title: string
  /** The draft and what led to the question, for the agent alone. */
  context: string
  /** The draft itself, if only this device has it. */
  files?: readonly Readonly<{ name: string; ext: 'json'; size: number; privateStorageUrl: string }>[]
}>

/** The state of the column in one workspace. Reactive. */
export type AgentDockSlot = {
  open: boolean
  /** Pixels. The dock keeps it across restarts. */
  width: number
  /** What the workspace offers to the assistant at the moment. */
  readonly context: AgentDockContext | null
  telemetrySource: string | null
  /** A text or task for the assistant to start with. Null once the assistant has taken it. */
  seed: AgentSeedRequest | null
  /** Rises with every seed. */
  readonly seedNonce: number
  /** Rises whenever a conversation about something else is to begin. */
  readonly resetNonce: number
  /** The user has just opened it, or asked about something there. The column then takes the keyboard and resets this. */
  isAboutToWrite: boolean
}

export type AgentDock = Readonly<{
  slots: Readonly<Record<DockWorkspace, AgentDockSlot>>
  /** The component of the column. It takes `workspace` and `visible`, and emits `close`. */
  panel: Component
  /** Opens or closes the column for the user. A layout that has to close it writes `open` instead. */
  toggle(workspace: DockWorkspace): void
  /** Hands something over to the assistant as soon as the column is open. A later one replaces it. */
  seed(workspace: DockWorkspace, seed: AgentSeedRequest): void
  /** Tells the dock what the workspace offers to the assistant. The getter may read reactive state. */
  bindContext(workspace: DockWorkspace, getter: () => AgentDockContext | null): void
  /** Opens the column with a new conversation about this. `source` tells in usage reports where the user did that. */
  attach(workspace: DockWorkspace, context: AgentDockContext, source: string): void
}>

export const AGENT_DOCK_KEY: InjectionKey<AgentDock> = Symbol('agentDock')

export const useAgentDock = (): AgentDock | null => inject(AGENT_DOCK_KEY, null)
