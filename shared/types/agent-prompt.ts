// The parts of a prompt to the agent, and the user's answers to it.

/** A file of the user. The agent can read it only with an address in the private storage. */
export type AgentPromptFile = Readonly<{
  privateStorageUrl?: string
  name: string
  ext: string
  size: number
}>

/** The answers that the user has chosen or written, one list for each question. */
export type AgentQuestionAnswers = readonly (readonly string[])[]

export type AgentPermissionReply = 'once' | 'always' | 'reject'
