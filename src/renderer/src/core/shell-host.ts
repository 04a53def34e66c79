// What the signed-in window offers to the screens inside it.

import {
  computed,
  type InjectionKey,
  inject,
  onScopeDispose,
  provide,
  type Ref,
  ref,
  shallowReactive,
  shallowRef,
  watch,
} from 'vue'
import { registerDismiss } from './dismiss-command.ts'

/**
 * The screens of the signed-in window; `catch` is the assistant's home. The rail offers the first four. Only the window
 * itself opens the others.
 */
export type ShellMode = 'catch' | 'mail' | 'calendar' | 'brain' | 'onboarding' | 'referral'

export type ShellHost = Readonly<{
  /** Which screen shows. Screens may write it. */
  activeMode: Ref<ShellMode>
  /** Whether the command palette is open. The mail screen shows it. */
  isCommandPaletteOpen: Ref<boolean>
  /** Sets how Escape closes the composer. Returns how to take that back. */
  setComposerDismiss: (dismiss: () => void) => () => void
  /**
   * Closes the settings, the search, and any message or file over the window. Call it before showing something that
   * they would hide. One that is just saving or removing something stays open.
   */
  closeOverlays: () => void
  /** How often `closeOverlays` was called. */
  redirectCount: Readonly<Ref<number>>
}>

const SHELL_HOST: InjectionKey<ShellHost> = Symbol('shellHost')

/** Provides a host for each sign-in, so that nothing is left for the next user. */
export const provideShellHost = (closeOverlays: () => void = () => {}): ShellHost => {
  const redirectCount = shallowRef(0)
  const host: ShellHost = {
    activeMode: ref('mail'),
    isCommandPaletteOpen: ref(false),
    closeOverlays() {
      redirectCount.value++
      closeOverlays()
    },
    redirectCount,
    setComposerDismiss: dismiss => registerDismiss('composer', dismiss),
  }
  provide(SHELL_HOST, host)
  return host
}

const IS_SCREEN_SHOWN: InjectionKey<() => boolean> = Symbol('isScreenShown')

/** Tells the components of a screen whether it is shown: it stays mounted while another one is. */
export const provideScreenShown = (isShown: () => boolean): void => provide(IS_SCREEN_SHOWN, isShown)

/**
 * Whether the screen of this component is shown, for what it draws over the window and has to hide with it. True
 * outside of any screen.
 */
export const useScreenShown = (): (() => boolean) => inject(IS_SCREEN_SHOWN, () => true, false)

/**
 * Does the same as `useScreenShown` for a dialog. One that belongs to no screen belongs to the one over which it opens.
 */
export const useDialogScreenShown = (): (() => boolean) => {
  const isScreenShown = inject(IS_SCREEN_SHOWN, null)
  const activeMode = inject(SHELL_HOST, null)?.activeMode
  const openedOver = activeMode?.value
  return isScreenShown ?? (() => activeMode?.value === openedOver)
}

const BUSY_DIALOGS: InjectionKey<Set<() => boolean>> = Symbol('busyDialogs')

/**
 * Whether a dialog inside the calling component is busy. The component must stay open then: closed with a dialog that
 * is saving, it would lose the words that a server refuses.
 */
export const provideBusyDialogs = (): Readonly<Ref<boolean>> => {
  const dialogs = shallowReactive(new Set<() => boolean>())
  provide(BUSY_DIALOGS, dialogs)
  return computed(() => [...dialogs].some(isBusy => isBusy()))
}

/** Tells the component around a dialog whether the dialog is busy. Each dialog calls it. */
export const registerBusyDialog = (isBusy: () => boolean): void => {
  const dialogs = inject(BUSY_DIALOGS, null)
  dialogs?.add(isBusy)
  onScopeDispose(() => dialogs?.delete(isBusy))
}

/** Runs when a notice or a link has led the user to something else, often on the same screen. */
export const whenRedirected = (leave: () => void): void => {
  const host = inject(SHELL_HOST, null)
  watch(() => host?.redirectCount.value, leave, { flush: 'post' })
}

/**
 * Closes a menu or the like when the user is led elsewhere, where it would cover something or be left behind on a
 * hidden screen. Only for what holds nothing that the user has written.
 */
export const closeWhenRedirected = (close: () => void): void => {
  whenRedirected(close)
  watch(useScreenShown(), isShown => isShown || close(), { flush: 'post' })
}

export const useShellHost = (): ShellHost => {
  const host = inject(SHELL_HOST)
  if (!host) throw new Error('This component only works inside the signed-in frame')
  return host
}
