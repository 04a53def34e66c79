// The types with which the files in `sample/scenes/` describe what the agent does.

import type { UserStore } from '../store/user-store.ts'
import type { PermissionReply, PromptParts } from './client-frames.ts'
import type { Delivery } from './delivery.ts'

export type Question = Readonly<{
  header: string
  question: string
  options: readonly Readonly<{ label: string; description: string }>[]
  multiple?: boolean
}>

/** The agent's request to connect a mailbox. */
export type MailboxRequest = Readonly<{ reason: string; email: string; profile: string }>
export type MailboxAnswer = Readonly<{
  outcome: 'connected' | 'skipped' | 'failed'
  /** Details of the failure, if the user has asked for help with it. */
  facts: string | undefined
}>

export type Halfway = () => void | Promise<void>

/** A deck of slides that grows on the user's canvas. */
export type SceneDeck = Readonly<{ writeSlide(index: number, html: string): Promise<void> }>

export type HelperActivity = Readonly<{
  kind: 'tool' | 'term' | 'diff' | 'text' | 'status' | 'error' | 'deck'
  title: string
  /** The state of the activity. Absent means "running". */
  state?: 'pending' | 'completed' | 'error'
  tool?: string
  /** Identifies a step. All activities of one step share it. */
  step?: string
  detail?: Readonly<Record<string, unknown>>
}>

/** A sub-agent that does a part of the work. Each step throws when the user stops the helper or the turn. */
export type SceneHelper = Readonly<{
  tell(activity: HelperActivity): void
  wait(ms: number): Promise<void>
  /** Opens a slide deck that stays hidden until the user asks to see it. */
  openDeck(name: string): SceneDeck
}>

/** What a scene can let the agent do. Each step throws at once when the user stops the turn. */
export type SceneAgent = Readonly<{
  /** The user's text that began the turn. */
  prompt: string
  /** The text of the prompt, and the pictures and files that came with it. */
  parts: PromptParts
  /** Details that the application has sent along with the text. */
  sessionState: Readonly<Record<string, unknown>>
  askId: string
  projectId: string
  /** The user's mail, calendars and files. */
  store: UserStore
  /** The origin at which the application reaches this backend. */
  origin: string
  /** Streams one message of Markdown. `halfway` runs in the middle of it. */
  say(text: string, happenings?: Readonly<{ halfway: Halfway }>): Promise<void>
  /** Shows a tool call and, when `work` is done, its result. */
  callTool(
    name: string,
    parameters: object,
    work?: (signal: AbortSignal) => string | Promise<string>,
  ): Promise<string>
  /** Gives work to a helper. Returns its result, which is an error when the user has stopped the helper. */
  delegate(
    task: Readonly<{ description: string; prompt: string; helper: string }>,
    work: (helper: SceneHelper) => Promise<string>,
  ): Promise<string>
  /** Adds files to the conversation without a message. */
  save(files: readonly Delivery[]): void
  /** Adds files to the conversation and presents them to the user. */
  deliver(files: readonly Delivery[]): Promise<void>
  /** Asks the user. Returns one list of answers for each question. */
  ask(questions: readonly Question[]): Promise<readonly (readonly string[])[]>
  /** Asks to connect a mailbox over IMAP. */
  askForMailbox(request: MailboxRequest): Promise<MailboxAnswer>
  askPermission(permission: string, patterns: readonly string[]): Promise<PermissionReply>
  /** Waits only if a person watches. */
  wait(ms: number): Promise<void>
  /**
   * Waits until the user adds something to the running turn. Where a person watches, waits no longer than
   * `ms`.
   */
  waitForAddition(ms: number): Promise<void>
  /** Changes a live field of the conversation. */
  setField(name: string, value: unknown): void
  openDeck(name: string): SceneDeck
  /** Ends the turn with an error. */
  fail(message: string, code?: string): never
  /** Breaks every connection to this conversation. The turn goes on. */
  cutConnection(): void
  /** Ends the sandbox properly, and the turn with it. */
  sayGoodbye(reason: string): never
}>

type Named = Readonly<{
  name: string
  /** The beginning of a prompt that the application words itself. It plays the scene too. */
  opening?: string
  /** Texts anywhere in such a prompt that play the scene. */
  markers?: readonly string[]
}>
export type PlayedScene = Named & Readonly<{ play(agent: SceneAgent): Promise<void>; refusal?: never }>
type RefusedPrompt = Named & Readonly<{ refusal: Readonly<{ code: string; message: string }> }>

/** A scripted behaviour of the agent: a prompt that begins with the scene's name plays it, or is refused. */
export type Scene = PlayedScene | RefusedPrompt
