// Animates the placeholder of the empty text field, which types one suggested to-do after the other.

import { useTimeoutFn } from '@vueuse/core'
import { ref, watch } from 'vue'
import { cutText } from '#shared/text/cut.ts'
import type { AgentTodo } from '#shared/types/agent-todo.ts'
import { isShownDone } from './feed/todo-facts.ts'

type Placeholder = Readonly<{
  /** Completed and dismissed to-dos are skipped. */
  todos: () => readonly Pick<AgentTodo, 'text' | 'status' | 'staleReason'>[]
  /** While false, the text stays as it is and no timer runs. */
  isRunning: () => boolean
  /** True while no one uses the computer. The current text then stays, because every letter costs a redraw. */
  isUserAway: () => boolean
}>

const HOLD_MS = 1800

/** The returned text is undefined while there is nothing to suggest. */
export const useTypedPlaceholder = ({ todos, isRunning, isUserAway }: Placeholder) => {
  const shown = ref<string>()
  let mode: 'typing' | 'holding' | 'erasing' = 'typing'
  let index = 0
  let length = 0

  /** Returns the delay before the next step in milliseconds. */
  const step = (): number => {
    const list = todos().filter(todo => !isShownDone(todo) && todo.status !== 'dismissed')
    if (list.length === 0) {
      shown.value = undefined
      return 500
    }
    const text = list[index % list.length]?.text ?? ''
    if (!text) {
      index += 1
      return 100
    }
    if (mode === 'holding') {
      if (isUserAway()) return HOLD_MS
      mode = 'erasing'
      return 20
    }
    length = mode === 'typing' ? Math.min(length + 1, text.length) : Math.max(length - 1, 0)
    shown.value = cutText(text, length)
    if (mode === 'typing') {
      if (length < text.length) return 35
      mode = 'holding'
      return HOLD_MS
    }
    if (length > 0) return 14
    mode = 'typing'
    index += 1
    return 350
  }

  const delayMs = ref(0)
  const timer = useTimeoutFn(
    () => {
      delayMs.value = step()
      timer.start()
    },
    delayMs,
    { immediate: false },
  )
  watch(isRunning, runs => (runs ? timer.start() : timer.stop()), { immediate: true })
  return shown
}
