import { CommandId } from '#renderer/core/keymap/command-ids.ts'
import { useCommands } from '#renderer/core/keymap/commands.ts'
import { type ContextSnapshot, useKeymapContext } from '#renderer/core/keymap/contexts.ts'
import { isOverlayOpen } from '#renderer/core/overlay-contexts.ts'
import type { AgentHomeFeed } from './feed/todo-feed.ts'

/** Unlike elsewhere, an open composer does not disable these keys, because it is on the mail screen. */
const inAgentTodoNav = (contexts: ContextSnapshot): boolean =>
  contexts.has('agent.todoNav') && !isOverlayOpen(contexts)

/** Moves the preview between to-dos with the arrow keys. */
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
