/*
 * Checks what a dock column remembers: its width, through storage that is new for each test, and
 * its context, through a getter that reads a ref.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { shallowRef } from 'vue'
import type { AgentEmailRef } from '#renderer/core/ports/agent-dock.ts'
import { createMemoryStorage } from '#tests/support/memory-storage.ts'
import { createAgentDock } from './agent-dock.ts'

beforeEach(() => void vi.stubGlobal('localStorage', createMemoryStorage()))

/**
 * Each call builds a new dock, so a width set on one and read from the next must have passed
 * through storage.
 */
const openDock = () => createAgentDock({}).slots.mail

test('a column keeps its last width, within its bounds', () => {
  expect(openDock().width).toBe(320)
  for (const [left, found] of [
    [412, 412],
    [9999, 640],
    [12, 252],
    [Number.NaN, 320],
  ] as const) {
    // The raw number is stored and corrected on reading: 9999 comes back as 640, 12 as 252, and
    // NaN as the default 320.
    openDock().width = left
    expect(openDock().width).toBe(found)
  }
})

test('a column gets a new context for another message, but not for a new copy of the same one', () => {
  const dock = createAgentDock({})
  const describe = (messageId: string) => ({ messageId, subject: 'Fence' }) as AgentEmailRef
  const open = shallowRef(describe('m1'))
  dock.bindContext('mail', () => ({ kind: 'email', email: open.value }))
  const first = dock.slots.mail.context
  open.value = describe('m1')
  expect(dock.slots.mail.context).toBe(first)
  open.value = describe('m2')
  expect(dock.slots.mail.context).toEqual({ kind: 'email', email: open.value })
})
