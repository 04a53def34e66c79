import { useEventListener } from '@vueuse/core'
import { callMain } from './bridge.ts'

/** Whether a person has done this: clicks of scripts and repeats of a held key don't count. */
const countsAsActivity = (event: Event): boolean =>
  event.isTrusted && !(event instanceof KeyboardEvent && event.repeat)

/** Tells the main process that somebody uses the window. How often that is reported is decided there. */
export const installActivityPing = (): void => {
  const ping = (event: Event) => {
    if (countsAsActivity(event)) void callMain(main => main.tracking?.activeInteraction())
  }
  useEventListener(document, ['click', 'keydown'], ping, { capture: true })
}
