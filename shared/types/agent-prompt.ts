// What goes to the agent with a prompt.

import type { DezarudSelection } from './dezarud.ts'

/** A file of the user; without an address in the private storage the agent cannot read it. */
export type AgentPromptFile = Readonly<{
  privateStorageUrl?: string
  name: string
  ext: string
  size: number
}>

/** The chosen or written answers, one list for each question. */
export type AgentQuestionAnswers = readonly (readonly string[])[]

export type AgentPermissionReply = 'once' | 'always' | 'reject'

/** What the user has written, and nobody has got yet. */
export type UnsentAgentPrompt = Readonly<{
  /** Of the conversation to which it belongs. Null: to the next new one. */
  projectId: string | null
  text: string
  images: readonly string[]
  files: readonly Required<AgentPromptFile>[]
  /** In the team chat. Without one it is for the agent alone. */
  destination?: DezarudSelection | null
}>
