/*
 * Runs the composable in an effect scope without a component and changes its reactive sources step
 * by step. Each change waits for the watchers before the index is read.
 */
import { expect, test } from 'vitest'
import { effectScope, nextTick, reactive } from 'vue'
import { afterUse } from '#tests/support/after-use.ts'
import { useFollowedSlide } from './followed-slide.ts'

const follow = () => {
  const live = reactive({ deck: 'Plan', count: 3, agentIndex: 0 as number | null })
  const scope = effectScope()
  afterUse(() => scope.stop())
  const active = scope.run(() =>
    useFollowedSlide({ deck: () => live.deck, count: () => live.count, agentIndex: () => live.agentIndex }),
  )
  if (!active) throw new Error('The scope has ended')
  const change = async (changed: Partial<typeof live>) => {
    Object.assign(live, changed)
    await nextTick()
    return active.value
  }
  return { active, change }
}

test('follows the agent, even to a slide that does not exist yet', async () => {
  const { change } = follow()
  // The agent is at index 3 of 3 slides, so the last one, 2, is shown. The wish for 3 is
  // remembered and met once a fourth slide exists.
  expect(await change({ agentIndex: 3 })).toBe(2)
  expect(await change({ count: 4 })).toBe(3)
  expect(await change({ agentIndex: null, count: 5 })).toBe(3)
  expect(await change({ count: 2 })).toBe(1)
})

test("the user's choice stays until the agent moves on, and another deck begins at its first slide", async () => {
  const { active, change } = follow()
  await change({ agentIndex: 2 })
  active.value = 0
  expect(await change({ count: 6 })).toBe(0)
  expect(await change({ agentIndex: 4 })).toBe(4)
  // The agent's index is still 4, so its watcher does not run and the reset to 0 stands. In the
  // next step both change, and the new index must survive the reset.
  expect(await change({ deck: 'Care' })).toBe(0)
  expect(await change({ deck: 'Fence', agentIndex: 1 })).toBe(1)
})
