// What the signed-in frame offers to the screens inside it.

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
import { fillDismissSlot } from './dismiss-command.ts'

/** The agent's mode is `catch`. The rail offers the first four; the shell alone enters the others. */
export type ShellMode = 'catch' | 'mail' | 'calendar' | 'brain' | 'onboarding' | 'referral'

export type ShellHost = Readonly<{
  /** Which screen shows. Screens may write it. */
  activeMode: Ref<ShellMode>
  /** The mail screen shows it. */
  isCommandPaletteOpen: Ref<boolean>
  /** How Escape closes the composer. Answers how to take it back. */
  setComposerDismiss: (dismiss: () => void) => () => void
  /**
   * For whoever shows something that the settings, the search, a message or a file over the window would hide. One that
   * is just saving or removing something stays.
   */
  closeOverlays: () => void
  /** How often that was asked for. */
  timesLedOn: Readonly<Ref<number>>
}>

const SHELL_HOST: InjectionKey<ShellHost> = Symbol('shellHost')

/** One for each time that somebody is signed in: nothing is left for the next user. */
export const provideShellHost = (closeOverlays: () => void = () => {}): ShellHost => {
  const timesLedOn = shallowRef(0)
  const host: ShellHost = {
    activeMode: ref('mail'),
    isCommandPaletteOpen: ref(false),
    closeOverlays() {
      timesLedOn.value++
      closeOverlays()
    },
    timesLedOn,
    setComposerDismiss: dismiss => fillDismissSlot('composer', dismiss),
  }
  provide(SHELL_HOST, host)
  return host
}

const IS_SCREEN_SHOWN: InjectionKey<() => boolean> = Symbol('isScreenShown')

/** For one of the screens, which stays mounted while another mode shows. */
export const provideScreenShown = (isShown: () => boolean): void => provide(IS_SCREEN_SHOWN, isShown)

/** For what a screen draws over the window: it would stay there. Without a mode of its own, a screen always shows. */
export const useScreenShown = (): (() => boolean) => inject(IS_SCREEN_SHOWN, () => true, false)

/** The same for a dialog. One that belongs to no screen belongs to the one over which it opens. */
export const useDialogScreenShown = (): (() => boolean) => {
  const isScreenShown = inject(IS_SCREEN_SHOWN, null)
  const activeMode = inject(SHELL_HOST, null)?.activeMode
  const openedOver = activeMode?.value
  return isScreenShown ?? (() => activeMode?.value === openedOver)
}

const BUSY_DIALOGS: InjectionKey<Set<() => boolean>> = Symbol('busyDialogs')

/** For what opens dialogs of its own: closed with one that is saving, it would lose the words that a server refuses. */
export const provideBusyDialogs = (): Readonly<Ref<boolean>> => {
  const dialogs = shallowReactive(new Set<() => boolean>())
  provide(BUSY_DIALOGS, dialogs)
  return computed(() => [...dialogs].some(isBusy => isBusy()))
}

/** Called by each dialog. */
export const tellWhetherBusy = (isBusy: () => boolean): void => {
  const dialogs = inject(BUSY_DIALOGS, null)
  dialogs?.add(isBusy)
  onScopeDispose(() => dialogs?.delete(isBusy))
}

/** A notice or a link has led the user to something else, often on the same screen. */
export const whenLedOn = (leave: () => void): void => {
  const host = inject(SHELL_HOST, null)
  watch(() => host?.timesLedOn.value, leave, { flush: 'post' })
}

/** For what would cover that, or be left behind on a hidden screen, and holds nothing of the user's. */
export const closeWhenLedOn = (close: () => void): void => {
  whenLedOn(close)
  watch(useScreenShown(), isShown => isShown || close(), { flush: 'post' })
}

export const useShellHost = (): ShellHost => {
  const host = inject(SHELL_HOST)
  if (!host) throw new Error('This component only works inside the signed-in frame')
  return host
}
