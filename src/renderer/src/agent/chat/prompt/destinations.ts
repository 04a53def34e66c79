// Chooses the recipient of a prompt in the team chat: the user types "@" or "#" in the text, or presses a button.

import { useEventListener } from '@vueuse/core'
import { computed, nextTick, type Ref, shallowRef, watch } from 'vue'
import { type CaretRect, measureCaretRect } from '#renderer/composables/caret-rect.ts'
import { findMentionTrigger, type MentionTrigger } from '#renderer/composables/mention-token.ts'
import { callMain } from '#renderer/core/bridge.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { dismissToast } from '#renderer/core/toasts.ts'
import type { DezarudSelection } from '#shared/types/dezarud.ts'
import { useNativeAgentShellStore } from '../../agent-shell-store.ts'
import { toPlainDezarudSelection } from '../../dezarud/destination.ts'
import { channelLabel } from '../../dezarud/destination-items.ts'
import { useDezarudDirectoryStore } from '../../dezarud/directory-store.ts'
import type { AgentPromptComposerProps } from './composer-state.ts'
import type { PromptContent } from './prompt-content.ts'

type Composer = Readonly<{
  inputs: AgentPromptComposerProps
  content: PromptContent
  box: Readonly<Ref<HTMLTextAreaElement | null>>
  isSlashMenuOpen: () => boolean
}>

/** The open menu, beside the token that is being typed or beside the button. */
export type DestinationMenu =
  | Readonly<{ trigger: MentionTrigger; caretRect: CaretRect | null }>
  | Readonly<{ trigger?: never; anchor: Element }>

export const useDestinationMenu = ({ inputs, content, box, isSlashMenuOpen }: Composer) => {
  const directory = useDezarudDirectoryStore()
  const menu = shallowRef<DestinationMenu | null>(null)
  /** Where the token begins for which the user has closed the explanation of the team chat. */
  let dismissedStart: number | null = null

  const modeOf = (trigger: MentionTrigger | undefined) => (trigger?.sigil === '#' ? 'channel' : 'agent')
  const hasNobodyFor = (trigger: MentionTrigger | undefined): boolean => {
    const { dezarudAgents, dezarudChannels, dezarudDirectoryResolved } = directory
    const choices = modeOf(trigger) === 'channel' ? dezarudChannels : dezarudAgents
    return dezarudDirectoryResolved && choices.length === 0
  }
  const isPromo = computed(() => menu.value !== null && hasNobodyFor(menu.value.trigger))

  const open = (opened: DestinationMenu): void => {
    const isNew = menu.value === null
    menu.value = opened
    if (isNew) void directory.loadCachedDezarudDirectory().then(() => directory.refreshDezarudDirectory())
  }
  const close = (): void => {
    menu.value = null
  }
  const dismiss = (): void => {
    if (isPromo.value) dismissedStart = menu.value?.trigger?.start ?? null
    close()
  }

  /** Returns null when no menu should be open. */
  const findTrigger = (): DestinationMenu | null => {
    const field = box.value
    if (!field || field !== document.activeElement || !inputs.offerDezarud) return null
    if (isSlashMenuOpen() || content.destination.value) return null
    const caret = field.selectionStart
    const trigger = findMentionTrigger(field.value, caret)
    if (trigger?.start !== dismissedStart) dismissedStart = null
    if (!trigger || (dismissedStart !== null && hasNobodyFor(trigger))) return null
    return { trigger, caretRect: measureCaretRect(field, caret) }
  }
  /** Called after every change of the text and every move of the caret. */
  const syncDezarudTrigger = (): void => {
    const found = findTrigger()
    if (found) open(found)
    else close()
  }
  watch(content.text, syncDezarudTrigger, { flush: 'post' })
  useEventListener(box, 'selectionchange', syncDezarudTrigger)
  useEventListener(box, 'blur', () => menu.value?.trigger && dismiss())
  const follow = (): void => {
    if (menu.value?.trigger) syncDezarudTrigger()
  }
  useEventListener(window, ['resize', 'scroll'], follow, { capture: true, passive: true })

  return {
    menu,
    /** There is no one to choose, so the menu explains the team chat. */
    isPromo,
    mode: computed(() => modeOf(menu.value?.trigger)),
    openFromButton: (anchor: Element) => open({ anchor }),
    dismiss,

    async selectDezarudDestination(selection: DezarudSelection): Promise<void> {
      const trigger = menu.value?.trigger
      content.setDestination(toPlainDezarudSelection(selection))
      close()
      // Closing a menu beside the button returns the focus to the button first.
      await nextTick()
      const field = box.value
      field?.focus()
      if (!field || !trigger) return
      field.setSelectionRange(trigger.start, trigger.end)
      // Can be undone, unlike setting a new value.
      document.execCommand('delete')
    },
  }
}

let failureToast = ''
/** Hides the last error message, because the user is sending again, perhaps to another recipient. */
export const withdrawDestinationFailure = (): void => dismissToast(failureToast)

/** Finds the channel that the prompt goes to. If it no longer exists, shows an error and returns null. */
export const resolveDezarudDestination = async (
  selection: DezarudSelection,
): Promise<DezarudSelection | null> => {
  const { fence, showToast } = useNativeAgentShellStore()
  const isSameUser = fence()
  const answer = await callMain(main => main.nativeAgent?.dezarudResolve(toPlainDezarudSelection(selection)))
  if (!isSameUser()) return null
  if (answer.success) return answer.data
  const name = selection.agent?.displayName || `#${channelLabel(selection.channelName ?? '')}`
  const logKey = 'agent.dezarud.destinationFailed'
  failureToast = showToast({ tone: 'error', text: i18n.global.t(logKey, { name }), logKey })
  return null
}
