/*
 * Opens a rule conversation whose first message, the seed, is hidden until older messages can be
 * loaded, and checks that the draft appears after the network returns. Two flags drive it:
 * isOnline decides whether loading succeeds, and isWhole whether the seed is visible.
 */
import { expect, test } from 'vitest'
import { computed, effectScope, nextTick, ref } from 'vue'
import { useInternalUser } from '#renderer/core/internal-user.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { openConversations } from '#tests/support/store/open-conversations.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { buildEmailRuleCreatorSeed } from '../../rules/rule-seeds.ts'
import { useRuleChat } from './rule-chat.ts'

test('a rule whose conversation was opened offline gets its card once the servers answer', async () => {
  const { open, window } = await openConversations()
  const user = useInternalUser()
  await waitFor('the user', () => user.dogfoodLoaded)
  const whole = open()
  whole.startNew(buildEmailRuleCreatorSeed('Star every letter about boats'))
  await whole.untilIdle()
  const [isOnline, isWhole] = [ref(false), ref(false)]
  const messages = computed(() => whole.messages.value.slice(isWhole.value ? 0 : 1))
  const scope = effectScope()
  afterUse(() => scope.stop())
  const rule = scope.run(() =>
    useRuleChat({
      inputs: { projectId: whole.projectId.value },
      conversation: {
        ...whole,
        messages,
        hasOlderMessages: computed(() => !isWhole.value),
        // While offline this reports an error and leaves the conversation cut, so it has to be
        // called again after the network returns.
        async loadOlderMessages() {
          isWhole.value = isOnline.value
          return isOnline.value ? null : { message: 'offline' }
        },
      },
      projectId: whole.projectId,
      firstPrompt: computed(() => messages.value.find(({ role }) => role === 'user')?.content ?? ''),
      scrollToEnd() {},
      composer: ref(null),
    }),
  )
  window.push('onOpsNetworkStateChanged', { state: 'offline' })
  await nextTick()
  // No draft can exist yet, because the slice from 1 still hides the seed.
  expect(rule?.draft).toBeNull()
  // Set before the event is pushed, since the retry that follows may read the flag at once.
  isOnline.value = true
  window.push('onOpsNetworkStateChanged', { state: 'online' })
  await expect.poll(() => rule?.draft).not.toBeNull()
})
