// What the user has put into a prompt, and what leaves the composer when they send it.

import type { CalendarAttachPayload } from '#renderer/core/ports/calendar-attachment.ts'
import type { AgentQuestionAnswers } from '#shared/types/agent-prompt.ts'
import type { DezarudSelection } from '#shared/types/dezarud.ts'
import type { EmailAttachmentRef, PrivateFileRef, UnsentPrompt, WebToolCall } from '../../session/types.ts'

/** All that a prompt holds when the user sends it. */
export type AgentSubmitPayload = Readonly<{
  /** Trimmed; may be empty. */
  text: string
  /** The addresses of the pictures, in the order in which they were added. */
  images: readonly string[]
  files: readonly PrivateFileRef[]
  skill: SkillSelection | null
  attachContext: AttachContext | null
  /** Final: it names a channel that exists. */
  dezarudDestination: DezarudSelection | null
}>

export type SkillSelection = Readonly<{
  slug: string
  displayName: string
  /** Markdown; never empty. */
  bodyMd: string
  icon?: string
}>

/** What the home has put into the first message of a conversation. The composer gets it back when the user stops that. */
export type SeedParts = Readonly<{ skill: SkillSelection | null; event: CalendarAttachPayload | null }>

/** What the prompt is about. Its title shows as a chip. */
export type AttachContext = Readonly<{ title: string }> &
  (
    | Readonly<{ kind: 'email'; attachment: EmailAttachmentRef }>
    /** The host keeps the event. */
    | Readonly<{ kind: 'calendar' }>
    /** A draft, as a block of text that the host puts below the prompt. */
    | Readonly<{ kind: 'ai-write' | 'send-check'; content: string; files?: readonly PrivateFileRef[] }>
  )

/** A picture or file of the prompt. It is uploaded while the user writes. */
export type AttachmentChip = Readonly<{
  id: string
  kind: 'image' | 'file'
  name: string
  /** In lower case, without the dot; empty for a name without one. */
  ext: string
  /** In bytes. */
  size: number
  /** Of a picture, once it is uploaded. */
  url: string
  /** An object URL of a picture, for its thumbnail. Whoever drops the chip revokes it. */
  previewUrl: string
  /** Of a file, once it is uploaded. */
  privateStorageUrl: string
  uploading: boolean
  failed: boolean
}>

// --- What the menu behind "/" offers

export type SlashCommand = SkillCommand | BuiltInCommand

export type SkillCommand = Readonly<{
  action: 'skill'
  /** The slug. */
  name: string
  slug: string
  label: string
  /** What the skill does. */
  sub: string
  /** From the library. Any other one is the user's own. */
  preset: boolean
  group: 'email' | 'other'
  /** An own skill's is read when it is chosen. */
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

// --- The composer, as its hosts know it

export type AgentPromptComposerProps = Readonly<{
  placeholder?: string | undefined
  /** The agent answers: there is a button that stops it. */
  running?: boolean
  /** The host cannot take a prompt now. The user goes on writing and attaching. */
  submitBlocked?: boolean
  /** An attached e-mail or event can be sent without a word. */
  allowContextOnly?: boolean
  /** An agent of a team answers. It takes no files, and has a model of its own. */
  textOnly?: boolean
  /** The next prompt begins a conversation, so a sandbox is got ready while the user writes. */
  prewarmOnType?: boolean
  /** The user can address a Dezarud agent or channel. */
  offerDezarud?: boolean
  /** What the agent waits to hear. */
  question?: WebToolCall | null
  /** Where prompts are reported to come from. */
  telemetrySource?: string
}>

export type AgentPromptComposerEvents = {
  submit: [payload: AgentSubmitPayload]
  command: [name: BuiltInCommandName]
  /** The agent is to stop. */
  stop: []
  /** To `question`, whose call has the id `callId`. */
  answer: [requestId: string, answers: AgentQuestionAnswers, callId: string]
}

/** What a host does with its composer, through a template ref. */
export type AgentPromptComposer = Readonly<{
  getPrefillState(options?: PrefillOptions): PrefillState
  /** What the user had written was for somebody in the team chat; this is not. */
  setText(text: string): void
  setAttachContext(context: AttachContext | null, options?: AttachOptions): void
  /** Null as well once the user has taken it out. */
  readAttachContext(): AttachContext | null
  setSkill(skill: SkillSelection | null): void
  readSkill(): SkillSelection | null
  /** Puts what was sent already, and nobody has got, before what the user has written since. */
  takeBack(unsent: UnsentPrompt): void
  /** What the user has put in so far. Nothing of a question about a draft, which says little without the draft. */
  readUnsent(): UnsentPrompt
  /** While another prompt leaves from here. The result puts back the files that are not uploaded yet. */
  setUploadsAside(): () => void
  /** The user has sent it, and it waits for its files or its channel. */
  isLeaving(): boolean
  /** What has been spoken so far becomes text. */
  finishDictation(): void
  focus(): void
  submit(options?: SubmitOptions): void
  /** Empties it for a draft that is handed over. */
  prepareHandoff(): void
}>

/** "blocked": nothing may be put in now. "occupied": that would replace what the user has put in. */
export type PrefillState = 'blocked' | 'occupied' | 'empty'

/** `ignoreAutomaticContext`: what the host attached by itself does not count as the user's. */
export type PrefillOptions = Readonly<{ ignoreAutomaticContext?: boolean }>

/** `automatic`: the host attaches it by itself. `focus`: false leaves the focus where it is. */
export type AttachOptions = Readonly<{ focus?: boolean; automatic?: boolean }>

/** `via`: "slash" for a skill that is sent as soon as it is chosen. `focus`: as above. */
export type SubmitOptions = Readonly<{ via?: 'slash'; focus?: boolean }>
