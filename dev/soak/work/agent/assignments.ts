// What the application has promised of the agent so far: conversations with their prompts and files, letters, to-dos.

import type { Desk } from '../desks.ts'
import type { Possible } from '../possible.ts'

export type TalkState = Readonly<{
  isThere: boolean
  name: string
  /** The text of the file that the agent has delivered. */
  notes: string
}>

export type Talk = Readonly<{
  projectId: string
  /** With whether the agent has confirmed it. Another one may have reached the agent, at most once. */
  prompts: Map<string, boolean>
}> & { possible: Possible<TalkState> }

export type Letter = Readonly<{ desk: Desk; subject: string; isSent: boolean }>

export type TodoState = Readonly<{ status: 'active' | 'completed' | 'dismissed' }>

export class Assignments {
  readonly talks: Talk[] = []
  /** Of conversations whose begin was cut off. Each may have become one. */
  readonly lostPrompts: string[] = []
  readonly letters: Letter[] = []
  readonly todos = new Map<string, Possible<TodoState>>()
}
