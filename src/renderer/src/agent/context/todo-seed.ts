import type { AgentTodo } from '#shared/types/agent-todo.ts'

/** Summarises a to-do for a conversation that begins with it. Empty if the to-do has no brief. */
export const todoBriefForChatSeed = ({ brief }: Pick<AgentTodo, 'brief'>): string => {
  if (!brief) return ''
  const sections = brief.sections
    .filter(({ body }) => body.trim())
    .map(({ title, body }) => [title.trim(), body.trim()].filter(Boolean).join('\n'))
  return [brief.intro.trim(), ...sections].filter(Boolean).join('\n\n')
}
