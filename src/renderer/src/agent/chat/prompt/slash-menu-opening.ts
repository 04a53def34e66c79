// When the menu behind "/" is open.

import { computed, type Ref, ref, watch } from 'vue'
import { whenUserIsBack } from '#renderer/composables/user-back.ts'
import { useVelmoraSkills } from '../../skills-store.ts'
import { useSlashCommands } from './slash-skills.ts'

export const useSlashMenu = (text: Readonly<Ref<string>>) => {
  const { commands, isLoading, loadSlashSkills } = useSlashCommands()
  const { refresh } = useVelmoraSkills()
  /** With Escape, for as long as there is a text. */
  const isClosed = ref(false)
  const isOpen = computed(() => !isClosed.value && text.value.startsWith('/') && !text.value.includes('\n'))
  watch(isOpen, opened => opened && loadSlashSkills())
  whenUserIsBack(() => void refresh())
  watch(text, value => {
    if (value === '') isClosed.value = false
  })

  return {
    commands,
    isOpen,
    close(): void {
      isClosed.value = true
    },
    /** A skill that is not in the menu yet. Sent, it would be a message of one odd word. */
    mayNameSkill: (): boolean => isOpen.value && isLoading.value && !/\s/.test(text.value),
  }
}
