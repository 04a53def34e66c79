/*
 * Checks how the conversation list folds and returns when elements beside it need its space. Each
 * neighbour runs useHistoryColumn in its own effect scope, while all of them share one fresh shell
 * store. Tests change a neighbour's state and read the resulting historyCollapsed.
 */
import { createPinia, setActivePinia } from 'pinia'
import { expect, onTestFinished, test, vi } from 'vitest'
import { effectScope, nextTick, reactive } from 'vue'
import { useNativeAgentShellStore } from './agent-shell-store.ts'
import { useHistoryColumn } from './history-column.ts'

const openColumn = () => {
  setActivePinia(createPinia())
  const shell = useNativeAgentShellStore()
  const addNeighbour = () => {
    const state = reactive({ isActive: true, needsRoom: false })
    // Acts like an element that closes: once asked, it needs no room any more.
    const makeRoom = vi.fn(() => {
      state.needsRoom = false
    })
    const scope = effectScope()
    scope.run(() =>
      useHistoryColumn({ isActive: () => state.isActive, needsRoom: () => state.needsRoom, makeRoom }),
    )
    onTestFinished(() => scope.stop())
    // The composable's watcher runs only after the current step, so the result is read one tick
    // later.
    const change = async (changed: Partial<typeof state>) => {
      Object.assign(state, changed)
      await nextTick()
      return shell.historyCollapsed
    }
    return { change, makeRoom, close: () => scope.stop() }
  }
  return { shell, addNeighbour }
}

test('the list is hidden while its space is needed, and only comes back if the user has not hidden it', async () => {
  const { shell, addNeighbour } = openColumn()
  const [pane, preview] = [addNeighbour(), addNeighbour()]
  expect(await pane.change({ needsRoom: true })).toBe(true)
  expect(await preview.change({ needsRoom: true })).toBe(true)
  expect(await pane.change({ needsRoom: false })).toBe(true)
  // The preview was the last one in need. Stopping its scope withdraws that need at once, without
  // a tick.
  preview.close()
  expect(shell.historyCollapsed).toBe(false)

  // Now the user hides the list, so the pane's later need and release must not bring it back.
  shell.toggleHistory()
  await pane.change({ needsRoom: true })
  expect(await pane.change({ needsRoom: false })).toBe(true)
})

test('opening the list closes whatever has needed its space, and behind another screen the list never changes', async () => {
  const { shell, addNeighbour } = openColumn()
  const pane = addNeighbour()
  await pane.change({ needsRoom: true })
  shell.toggleHistory()
  await nextTick()
  expect(pane.makeRoom).toHaveBeenCalledOnce()
  expect(shell.historyCollapsed).toBe(false)

  // The need arises behind another screen and takes effect only when the agent's screen returns.
  expect(await pane.change({ isActive: false, needsRoom: true })).toBe(false)
  expect(await pane.change({ isActive: true })).toBe(true)
})
