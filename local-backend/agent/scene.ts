// What the files in `sample/scenes/` are written with.

import type { UserStore } from '../store/user-store.ts'
import type { PermissionReply, PromptParts } from './client-frames.ts'
import type { Delivery } from './delivery.ts'

export type Question = Readonly<{
  header: string
  question: string
  options: readonly Readonly<{ label: string; description: string }>[]
  multiple?: boolean
}>

/** Of a mailbox that the agent wants to read. */
export type MailboxRequest = Readonly<{ reason: string; email: string; profile: string }>
export type MailboxAnswer = Readonly<{
  outcome: 'connected' | 'skipped' | 'failed'
  /** How the attempt has failed, if the user has asked for help with it. */
  facts: string | undefined
}>

export type Halfway = () => void | Promise<void>

/** A deck of slides that grows on the user's canvas. */
export type SceneDeck = Readonly<{ writeSlide(index: number, html: string): Promise<void> }>

export type HelperActivity = Readonly<{
  kind: 'tool' | 'term' | 'diff' | 'text' | 'status' | 'error' | 'deck'
  title: string
  /** "running" when absent. */
  state?: 'pending' | 'completed' | 'error'
  tool?: string
  /** What is told of one step has the same. */
  step?: string
  detail?: Readonly<Record<string, unknown>>
}>

/** Who does a part of the agent's work. Each step ends with an exception when the user stops the helper or the turn. */
export type SceneHelper = Readonly<{
  tell(activity: HelperActivity): void
  wait(ms: number): Promise<void>
  /** It shows once the user asks to see it. */
  openDeck(name: string): SceneDeck
}>

/** What a scene can let the agent do. Each step ends at once, with an exception, when the user stops the turn. */
export type SceneAgent = Readonly<{
  /** The user's text that began the turn. */
  prompt: string
  /** That text, and the pictures and files that came with it. */
  parts: PromptParts
  /** What the application has told beside the text. */
  sessionState: Readonly<Record<string, unknown>>
  askId: string
  projectId: string
  /** The user's mail, calendars and files. */
  store: UserStore
  /** Where the application reaches this backend. */
  origin: string
  /** Streams one message of Markdown. In its middle something can happen. */
  say(text: string, happenings?: Readonly<{ halfway: Halfway }>): Promise<void>
  /** Shows a call and, when `work` is done, its result. */
  callTool(
    name: string,
    parameters: object,
    work?: (signal: AbortSignal) => string | Promise<string>,
  ): Promise<string>
  /** Answers the result of the call, which is an error when the user has stopped the helper. */
  delegate(
    task: Readonly<{ description: string; prompt: string; helper: string }>,
    work: (helper: SceneHelper) => Promise<string>,
  ): Promise<string>
  /** Puts files into the conversation, without a word about it. */
  save(files: readonly Delivery[]): void
  /** Writes files and hands them over to the user. */
  deliver(files: readonly Delivery[]): Promise<void>
  /** One list of answers for each question. */
  ask(questions: readonly Question[]): Promise<readonly (readonly string[])[]>
  /** Asks to connect a mailbox over IMAP. */
  askForMailbox(request: MailboxRequest): Promise<MailboxAnswer>
  askPermission(permission: string, patterns: readonly string[]): Promise<PermissionReply>
  /** Takes time only where a person watches. */
  wait(ms: number): Promise<void>
  /** Until the user adds something to the running turn. Where a person watches, no longer than `ms`. */
  waitForAddition(ms: number): Promise<void>
  /** Changes a live field of the conversation. */
  setField(name: string, value: unknown): void
  openDeck(name: string): SceneDeck
  /** Ends the turn with an error. */
  fail(message: string, code?: string): never
  /** Breaks every connection to this conversation. The turn goes on. */
  cutConnection(): void
  /** Ends the sandbox in good order, and with it the turn. */
  sayGoodbye(reason: string): never
}>

type Named = Readonly<{
  name: string
  /** Likewise the beginning of a prompt that the application words itself. */
  opening?: string
  /** Likewise what such a prompt holds anywhere. */
  markers?: readonly string[]
}>
export type PlayedScene = Named & Readonly<{ play(agent: SceneAgent): Promise<void>; refusal?: never }>
type RefusedPrompt = Named & Readonly<{ refusal: Readonly<{ code: string; message: string }> }>

/** A prompt that begins with the name plays it, or is refused. */
export type Scene = PlayedScene | RefusedPrompt
