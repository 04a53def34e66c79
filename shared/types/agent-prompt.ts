// What goes to the agent with a prompt.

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
