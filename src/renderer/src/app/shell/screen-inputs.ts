// The props of the screens. The mail screen takes everything from the shell host instead.

import { computed, type Ref, ref, watch } from 'vue'
import type { ShellMode } from '#renderer/core/shell-host.ts'

type Inputs = Readonly<Partial<Record<ShellMode, Readonly<Record<string, unknown>>>>>

export const useScreenInputs = (activeMode: Ref<ShellMode>, others: () => Inputs) => {
  /** What has led to the calendar this time; undefined when the user went there. */
  const calendarOpenSource = ref<string>()
  watch(activeMode, mode => {
    if (mode !== 'calendar') calendarOpenSource.value = undefined
  })

  const inputs = computed((): Inputs => {
    const isActive = (mode: ShellMode) => activeMode.value === mode
    return {
      catch: { active: isActive('catch') },
      calendar: { active: isActive('calendar'), openSource: calendarOpenSource.value },
      ...others(),
    }
  })

  return {
    inputs,
    showCalendar(openSource: string): void {
      calendarOpenSource.value = openSource
      activeMode.value = 'calendar'
    },
  }
}
