// The user's own prompts for the writing assistant, for the composer and the settings.

import { defineStore } from 'pinia'
import { toRefs } from 'vue'
import { callMain, listenToMain } from '#renderer/core/bridge.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import type { AiShortcut, AiShortcutPatch, NewAiShortcut } from '#shared/types/ai-write.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { createOnce, deleteOnce, hasNewEntry } from './create-once.ts'

type Shortcuts = readonly AiShortcut[]

const log = getLogger('AiShortcuts')

export const useAiShortcuts = defineStore('aiShortcuts', () => {
  const user = useUserScope()
  const state = user.state(() => ({ shortcuts: [] as Shortcuts, isLoaded: false, isLoading: false }))
  // `lastChange` is the tail of the queue of changes. It starts out resolved, so the first change
  // need not wait.
  const activity = user.state(() => ({
    firstLoad: null as Promise<void> | null,
    lastChange: Promise.resolve(false),
  }))
  // Another endpoint means another server, with settings of its own.
  listenToMain(main => main.auth?.onLoginEndpointChanged(user.end))

  // Puts a new array in place rather than editing the old one. `read` relies on this to notice
  // that the list has changed.
  const takeList = (shortcuts: Shortcuts): void => {
    Object.assign(state, { shortcuts, isLoaded: true })
  }

  const read = async (): Promise<IpcResult<Shortcuts>> => {
    const isSameUser = user.fence()
    // Kept to compare by identity after the wait. If a create puts a newer array in the state
    // meanwhile, this answer is still returned but no longer stored.
    const { shortcuts } = state
    const answer = await callMain(main => main.aiShortcuts?.list())
    // A change that came meanwhile has brought a newer list.
    if (answer.success && isSameUser() && state.shortcuts === shortcuts) takeList(answer.data)
    return answer
  }

  const loadFirst = async (): Promise<void> => {
    const isSameUser = user.fence()
    state.isLoading = true
    const answer = await read()
    // After a change of user the flags belong to the next one, whose own load may be running, so
    // they are left alone.
    if (!isSameUser()) return
    if (!answer.success)
      log.warn(`[AiShortcuts] initial load failed reason:${answer.error.code ?? 'ipc_error'}`)
    state.isLoading = false
    // After a failure `isLoaded` is still false, and clearing the promise lets the next
    // `ensureLoaded` try again.
    activity.firstLoad = null
  }

  /**
   * Sends the changes one after the other. Each is answered with the whole list, and an older one must not arrive last.
   */
  const change = (request: () => Promise<IpcResult<Shortcuts | null>>): Promise<boolean> => {
    // The fence is set when the change is queued, not when it is sent, so a change still waiting
    // at a sign-out is dropped instead of being sent for the next user.
    const isSameUser = user.fence()
    const send = async (): Promise<boolean> => {
      if (!isSameUser()) return false
      const answer = await request()
      if (!isSameUser()) return false
      if (!answer.success) return false
      // An answer without a list still means success. The list is then read without waiting, so
      // the caller may get true before the state shows the change.
      if (answer.data) takeList(answer.data)
      else void read()
      return true
    }
    activity.lastChange = activity.lastChange.then(send)
    return activity.lastChange
  }

  return {
    ...toRefs(state),
    async ensureLoaded(): Promise<void> {
      if (state.isLoaded) return
      // Callers that come while the first load is running share its promise, and one request
      // serves them all.
      activity.firstLoad ??= loadFirst()
      await activity.firstLoad
    },
    async refresh(): Promise<void> {
      await read()
    },
    // These three return whether the server has accepted the change.
    create: (shortcut: NewAiShortcut) =>
      change(() => {
        // Read when this change has its turn, so entries made by earlier changes in the queue are
        // already known and cannot pass for this one.
        const { isLoaded, shortcuts } = state
        return createOnce<Shortcuts | null>({
          create: main => main.aiShortcuts?.create(shortcut),
          list: main => main.aiShortcuts?.list(),
          // Without a loaded list every entry would look new, and an old prompt with the same
          // content would be taken for the created one.
          isMade: listed => isLoaded && hasNewEntry(shortcuts, listed ?? [], shortcut),
        })
      }),
    update: (id: string, patch: AiShortcutPatch) =>
      change(() => callMain(main => main.aiShortcuts?.update({ id, patch }))),
    remove: (id: string) =>
      change(() =>
        deleteOnce<Shortcuts | null>({
          remove: main => main.aiShortcuts?.delete({ id }),
          list: main => main.aiShortcuts?.list(),
          // A missing list proves nothing, so the entry counts as still there and the deletion as
          // failed.
          isListed: listed => listed?.some(shortcut => shortcut.id === id) ?? true,
        }),
      ),
  }
})
