// The types of a prompt: what the user has entered, and what is sent.

import type { CalendarAttachPayload } from '#renderer/core/ports/calendar-attachment.ts'
import type { AgentQuestionAnswers } from '#shared/types/agent-prompt.ts'
import type { DezarudSelection } from '#shared/types/dezarud.ts'
import type { EmailAttachmentRef, PrivateFileRef, UnsentPrompt, WebToolCall } from '../../session/types.ts'

/** The complete content of a prompt when it is sent. */
export type AgentSubmitPayload = Readonly<{
  /** Trimmed. May be empty. */
  text: string
  /** The addresses of the pictures, in the order in which they were added. */
  images: readonly string[]
  files: readonly PrivateFileRef[]
  skill: SkillSelection | null
  attachContext: AttachContext | null
  /** Resolved: the channel exists. */
  dezarudDestination: DezarudSelection | null
}>

export type SkillSelection = Readonly<{
  slug: string
  displayName: string
  /** Markdown, never empty. */
  bodyMd: string
  icon?: string
}>

/**
 * The parts of a conversation's first message that was written on the home. They return to the composer when the user stops
 * that message.
 */
export type SeedParts = Readonly<{ skill: SkillSelection | null; event: CalendarAttachPayload | null }>

/** What the prompt is about. The title shows as a chip. */
export type AttachContext = Readonly<{ title: string }> &
  (
    | Readonly<{ kind: 'email'; attachment: EmailAttachmentRef }>
    /** The host keeps the event itself. */
    | Readonly<{ kind: 'calendar' }>
    /** A draft, as a block of text that the host appends to the prompt. */
    | Readonly<{ kind: 'ai-write' | 'send-check'; content: string; files?: readonly PrivateFileRef[] }>
  )

/** A picture or file of the prompt. Its upload runs while the user writes. */
export type AttachmentChip = Readonly<{
  id: string
  kind: 'image' | 'file'
  name: string
  /** In lower case, without the dot. Empty if the name has no extension. */
  ext: string
  size: number
  /** The address of a picture after the upload. */
  url: string
  /** An object URL for the thumbnail of a picture. Must be revoked when the chip is removed. */
  previewUrl: string
  /** The address of a file after the upload. */
  privateStorageUrl: string
  uploading: boolean
  failed: boolean
}>

// --- The entries of the menu behind "/"

export type SlashCommand = SkillCommand | BuiltInCommand

export type SkillCommand = Readonly<{
  action: 'skill'
  /** The same as `slug`. */
  name: string
  slug: string
  label: string
  /** A description of the skill. */
  sub: string
  /** True for skills of the library, false for the user's own. */
  preset: boolean
  group: 'email' | 'other'
  /** The instructions. For the user's own skills they are loaded when the skill is chosen. */
  prompt: string
}>

export type BuiltInCommand = Readonly<{
  action: 'command'
  name: BuiltInCommandName
  label: string
  sub: string
}>

/** "new" begins a new conversation. */
export type BuiltInCommandName = 'new'

// --- The composer as its hosts see it

export type AgentPromptComposerProps = Readonly<{
  placeholder?: string | undefined
  /** The agent is answering, so there is a button that stops it. */
  running?: boolean
  /** The host accepts no prompt now. The user can still write and attach files. */
  submitBlocked?: boolean
  /** An attached e-mail or event can be sent without any text. */
  allowContextOnly?: boolean
  /** A team's agent is answering, which accepts no files and has its own model. */
  textOnly?: boolean
  /** The next prompt begins a conversation, so a sandbox is prepared while the user types. */
  prewarmOnType?: boolean
  /** The user can address a Dezarud agent or channel. */
  offerDezarud?: boolean
  /** The question that the agent is waiting to have answered. */
  question?: WebToolCall | null
  /** The name of this place in usage events. */
  telemetrySource?: string
}>

export type AgentPromptComposerEvents = {
  submit: [payload: AgentSubmitPayload]
  command: [name: BuiltInCommandName]
  /** Asks to stop the agent. */
  stop: []
  /** The answer to `question`, whose call has the id `callId`. */
  answer: [requestId: string, answers: AgentQuestionAnswers, callId: string]
}

/** What a host can do with the composer through a template ref. */
export type AgentPromptComposer = Readonly<{
  getPrefillState(options?: PrefillOptions): PrefillState
  /** Also removes the destination in the team chat, which belonged to the previous text. */
  setText(text: string): void
  setAttachContext(context: AttachContext | null, options?: AttachOptions): void
  /** Also null after the user has removed the context. */
  readAttachContext(): AttachContext | null
  setSkill(skill: SkillSelection | null): void
  readSkill(): SkillSelection | null
  /** Inserts a prompt that was sent but not received before the text that the user has written since. */
  takeBack(unsent: UnsentPrompt): void
  /** What the user has entered so far. Empty for a question about a draft, which makes little sense without the draft. */
  readUnsent(): UnsentPrompt
  /**
   * Removes attachments that are still uploading, so that another prompt can be sent. The returned function restores them.
   */
  setUploadsAside(): () => void
  /** Whether a sent prompt still waits for its files or its channel. */
  isLeaving(): boolean
  /** Inserts what has been dictated so far. */
  finishDictation(): void
  focus(): void
  submit(options?: SubmitOptions): void
  /** Empties the composer for a question about a draft. */
  prepareHandoff(): void
}>

/** "blocked": nothing can be inserted now. "occupied": inserting would replace the user's input. */
export type PrefillState = 'blocked' | 'occupied' | 'empty'

/** `ignoreAutomaticContext`: does not count a context that the host attached automatically. */
export type PrefillOptions = Readonly<{ ignoreAutomaticContext?: boolean }>

/** `automatic`: the host attaches the context without the user's request. `focus`: false leaves the focus where it is. */
export type AttachOptions = Readonly<{ focus?: boolean; automatic?: boolean }>

/** `via`: "slash" for a skill that is sent as soon as it is chosen. `focus`: false leaves the focus where it is. */
export type SubmitOptions = Readonly<{ via?: 'slash'; focus?: boolean }>
