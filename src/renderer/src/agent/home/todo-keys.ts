import { CommandId } from '#renderer/core/keymap/command-ids.ts'
import { useCommands } from '#renderer/core/keymap/commands.ts'
import { type ContextSnapshot, useKeymapContext } from '#renderer/core/keymap/contexts.ts'
import { isOverlayOpen } from '#renderer/core/overlay-contexts.ts'
import type { AgentHomeFeed } from './feed/todo-feed.ts'

/** A message that is being written lies on the mail screen, and does not count here. */
const inAgentTodoNav = (contexts: ContextSnapshot): boolean =>
  contexts.has('agent.todoNav') && !isOverlayOpen(contexts)

/** With the arrows the preview goes from one to-do to the next. */
export const useTodoKeys = (feed: AgentHomeFeed, isActive: () => boolean): void => {
  useKeymapContext(
    'agent.todoNav',
    () => isActive() && feed.previewRailVisible && feed.navigableTodos.length > 0,
  )
  useCommands(() => [
    {
      id: CommandId.AgentTodoNext,
      category: 'nav',
      titleKey: 'shortcuts.nextTodo',
      when: inAgentTodoNav,
      run: () => feed.navigateTodos(1),
    },
    {
      id: CommandId.AgentTodoPrevious,
      category: 'nav',
      titleKey: 'shortcuts.previousTodo',
      when: inAgentTodoNav,
      run: () => feed.navigateTodos(-1),
    },
  ])
}
