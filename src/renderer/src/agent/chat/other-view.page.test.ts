/*
 * Drives a chat view through a simulated bridge to check that messages written elsewhere still
 * appear after a failed reload. The view is resumed, hidden while its run ends as taken over, and
 * shown again while the history cannot be loaded. Only then does the network return, and with it
 * the messages.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { h, nextTick, shallowReactive } from 'vue'
import type { WireRecord } from '#shared/read-fields.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import ChatView from './chat-view.vue'

test('messages from another view appear when the servers answer again', async () => {
  const resumed = recordCalls<[Readonly<{ reqId: string }>]>()
  const history = { isAway: false, asked: 0, messages: [] as readonly WireRecord[] }
  const { push } = openPageBridge({
    mail: { opsGetNetworkState: () => ({ success: true, data: { state: 'offline' } }) },
    nativeAgent: {
      homeProjectMessages() {
        // Counts failed requests too, so the test can wait for the one that is refused.
        history.asked += 1
        if (history.isAway) return { success: false, error: { message: 'offline' } }
        const { messages } = history
        const data = { messages, history: [], currentSessionId: null, compactSessionId: null }
        return { success: true, data }
      },
      resume: resumed.answer,
    },
  })
  // Spread inside the render function, so changing `active` renders the same view again with the
  // new prop instead of mounting another.
  const inputs = shallowReactive({ active: true })
  showComponent({ setup: () => () => h(ChatView, { projectId: 'past', embedded: true, ...inputs }) })
  await expect.poll(() => resumed.calls).toHaveLength(1)
  const { reqId } = resumed.calls[0]?.[0] ?? { reqId: '' }
  push('nativeAgent', 'onEvent', { reqId, kind: 'status', state: 'ready' })
  push('nativeAgent', 'onEvent', { reqId, kind: 'project', projectId: 'past' })
  inputs.active = false
  await nextTick()
  push('nativeAgent', 'onEvent', { reqId, kind: 'done', isTakenOver: true })
  history.isAway = true
  inputs.active = true
  // Waits until the refused request has been made. If the history recovered earlier, this request
  // would already bring the message, and the network event would prove nothing.
  await expect.poll(() => history.asked).toBe(2)

  Object.assign(history, { isAway: false, messages: [{ id: 'a', role: 'assistant', content: 'Said there' }] })
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await expect.element(page.getByText('Said there')).toBeVisible()
})
