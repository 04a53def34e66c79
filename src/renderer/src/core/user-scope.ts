// The page is not reloaded at sign-out. Whatever a store holds of a user, or has started for one, it therefore gets
// from its user scope, which ends all of it at once.

import { tryOnScopeDispose } from '@vueuse/core'
import { shallowReactive } from 'vue'
import { listenToMain, readFromMain } from './bridge.ts'
import { isolate } from './i18n/isolate.ts'
import { i18n } from './i18n/messages.ts'
import { dismissToast, showToast, type ToastSpec, useAppToast } from './toasts.ts'

type Stop = () => void

export type UserScope = Readonly<{
  /**
   * A record that has its first values again after a sign-out. Each field is a shallow ref: replace a list, map or set,
   * never change it in place. A number that fences stale work does not belong here, because it would start over.
   */
  state<State extends object>(createFirstState: () => State): State
  /** Returns a test whether the same user is still signed in. Call this before a wait, and the test after it. */
  fence(): () => boolean
  /** Like `fence`, for requests that can overlap: it also fails once a later one of the same subject has started. */
  fenceLatest(subject: string): () => boolean
  /** What these three start ends at sign-out at the latest, whichever component has called them. */
  setTimeout(run: () => void, delayMs: number): Stop
  listen: typeof listenToMain
  showToast(spec: ToastSpec): string
  /**
   * Prepares to tell the user of a failure; call it before the wait. The returned function shows the failure, also when
   * the screen has closed by then, but never to the next user.
   */
  prepareFailure(about?: string): (logKey: string, text?: string) => void
  /** Runs at every sign-out, before the states are emptied. */
  onSignOut(run: () => void): void
  /** Does what a sign-out does. */
  end(): void
}>

/** Creates the scope of a store. Called once, while the store is set up. */
export const useUserScope = (): UserScope => {
  let generation = 0
  let toastIds: readonly string[] = []
  const latestRequests = new Map<string, symbol>()
  const running = new Set<Stop>()
  const signOutHooks: (() => void)[] = []
  const resets: (() => void)[] = []

  const own = (stop: Stop): Stop => {
    const release = () => {
      if (running.delete(release)) stop()
    }
    running.add(release)
    return release
  }

  const end = () => {
    generation++
    latestRequests.clear()
    for (const id of toastIds) dismissToast(id)
    for (const step of [...running, ...signOutHooks, ...resets]) step()
  }
  listenToMain(main => main.auth?.onLoggedOut(end))
  tryOnScopeDispose(end)

  const fence = () => {
    const started = generation
    return () => generation === started
  }
  const showUserToast = (spec: ToastSpec): string => {
    const id = showToast(spec)
    toastIds = [...toastIds.filter(isToastShown), id]
    return id
  }

  return {
    state(createFirstState) {
      const state = shallowReactive(createFirstState())
      resets.push(() => Object.assign(state, createFirstState()))
      return state
    },
    fence,
    fenceLatest(subject) {
      const request = Symbol(subject)
      latestRequests.set(subject, request)
      return () => latestRequests.get(subject) === request
    },
    setTimeout(run, delayMs) {
      const timer = setTimeout(() => {
        cancel()
        run()
      }, delayMs)
      const cancel = own(() => clearTimeout(timer))
      return cancel
    },
    listen(subscribe) {
      const stop = readFromMain(subscribe)
      return own(() => stop?.())
    },
    showToast: showUserToast,
    prepareFailure(about) {
      const isSameUser = fence()
      return (logKey, text = i18n.global.t(logKey)) => {
        if (isSameUser())
          showUserToast({ tone: 'error', text, ...(about && { subtext: isolate(about) }), logKey })
      }
    },
    onSignOut: run => void signOutHooks.push(run),
    end,
  }
}

const isToastShown = (toastId: string): boolean => useAppToast().toasts.value.some(({ id }) => id === toastId)
