// Remembers what the application has confirmed about the agent: conversations with their prompts and files,
// messages and to-dos.

import type { Desk } from '../desks.ts'
import type { Possible } from '../possible.ts'

export type TalkState = Readonly<{
  isThere: boolean
  name: string
  /** The text of the file that the agent has delivered, as the user has last saved it. */
  notes: string
}>

export type Talk = Readonly<{
  projectId: string
  /**
   * The prompts of the conversation, each with whether the agent has confirmed it. An unconfirmed one may
   * have arrived, but only once.
   */
  prompts: Map<string, boolean>
}> & { possible: Possible<TalkState> }

export type Letter = Readonly<{ desk: Desk; subject: string; isSent: boolean }>

export type TodoState = Readonly<{ status: 'active' | 'completed' | 'dismissed' }>

export class Assignments {
  readonly talks: Talk[] = []
  /** First prompts whose request was cut off. Each may have started a conversation. */
  readonly lostPrompts: string[] = []
  readonly letters: Letter[] = []
  readonly todos = new Map<string, Possible<TodoState>>()
}
