/*
 * Runs the invitation lookup inside a mounted component against a scripted bridge. `shown` feeds
 * the preview that `invitationEvents` watches, and `asked` counts the requests that reach the
 * bridge. The script fails twice and then reports that there is no event, so the test can tell a
 * failed request, which is repeated, from a final answer, which is kept.
 */
import { expect, test } from 'vitest'
import { computed, shallowRef } from 'vue'
import type { AgentTodo } from '#shared/types/agent-todo.ts'
import { exampleTodo } from '#tests/support/example-todo.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { restartStores } from '#tests/support/page/restart-stores.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { setUpActionFile } from '#tests/support/set-up-action-file.ts'
import { createFeedContext } from './context.ts'
import { invitationEvents } from './invitation-events.ts'

test('the event of an invitation is requested until the server has said whether there is one', async () => {
  const answers = [
    { success: false, error: { message: 'No connection' } },
    { success: false, error: { message: 'No connection' } },
    { success: true, data: { found: false, reason: 'none' } },
  ] as const
  let asked = 0
  // A fourth request would find no scripted answer and fail the test.
  const { push } = openPageBridge({
    nativeAgent: { homeResolveCalendarEvent: () => answers[asked++] ?? expect.fail('Asked again') },
  })
  restartStores()
  const shown = shallowRef<AgentTodo | null>(null)
  const context = createFeedContext()
  const actions = {
    previewTodo: computed(() => shown.value),
    calendarEventForTodo: () => null,
    todoQuickPills: () => [],
  }
  showComponent({
    setup() {
      setUpActionFile(invitationEvents, context, actions)
      return () => null
    },
  })
  const look = async () => {
    shown.value = exampleTodo({ meta: { eventId: 'e1' } })
    await expect.poll(() => asked).toBeGreaterThan(0)
  }
  await look()
  shown.value = null
  await look()
  await expect.poll(() => asked).toBe(2)
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  // `get` returns undefined while nothing is stored, so null here proves that the answer "no
  // event" was saved. The network push alone causes this third request, as the preview has not
  // changed since the second.
  await expect.poll(() => context.state.inviteEvents.get('todo')).toBeNull()
  await look()
  expect(asked).toBe(3)
})
