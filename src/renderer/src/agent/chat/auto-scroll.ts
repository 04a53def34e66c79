// Keeps a transcript at its end while an answer grows, until the user scrolls up or selects text in it.

import { useEventListener } from '@vueuse/core'
import { type Ref, readonly, ref, watch } from 'vue'

const STICK_THRESHOLD_PX = 40

export const useChatAutoScroll = (container: Readonly<Ref<HTMLElement | null | undefined>>) => {
  /** Whether to show the button that leads back to the end. */
  const toBottomVisible = ref(false)
  let userScrolled = false
  let hasSelection = false
  let lastContentHeight = 0
  /** The offset of the last automatic scroll, until its scroll event has arrived. */
  let ownOffset: number | undefined

  const showButton = (): void => {
    toBottomVisible.value = userScrolled
  }

  watch(
    container,
    element => {
      lastContentHeight = element?.scrollHeight ?? 0
      ownOffset = undefined
      showButton()
    },
    { immediate: true, flush: 'sync' },
  )

  const onScroll = ({ currentTarget }: Event): void => {
    const { scrollTop, scrollHeight, clientHeight } = currentTarget as HTMLElement
    // A change of the content can also move the view.
    const isByUser = scrollTop !== ownOffset && scrollHeight === lastContentHeight
    if (isByUser) userScrolled = scrollHeight - clientHeight - scrollTop > STICK_THRESHOLD_PX
    ownOffset = undefined
    lastContentHeight = scrollHeight
    showButton()
  }
  useEventListener(container, 'scroll', onScroll, { passive: true })

  const isTextSelected = (): boolean => {
    const selection = document.getSelection()
    const isInside = (node: Node | null | undefined): boolean =>
      container.value?.contains(node ?? null) ?? false
    return (
      selection?.isCollapsed === false && (isInside(selection.anchorNode) || isInside(selection.focusNode))
    )
  }
  useEventListener(document, 'selectionchange', () => {
    hasSelection = isTextSelected()
  })

  const autoScrollToBottom = (): void => {
    const element = container.value
    // No event reports that the selected text has been replaced.
    hasSelection &&= isTextSelected()
    if (!element || userScrolled || hasSelection) return
    element.scrollTo({ top: element.scrollHeight, behavior: 'instant' })
    ownOffset = element.scrollTop
    lastContentHeight = element.scrollHeight
    toBottomVisible.value = false
  }

  /** Follows the answer again, even after the user has scrolled up or selected text. */
  const jumpToBottom = (): void => {
    userScrolled = false
    hasSelection = false
    autoScrollToBottom()
  }

  return {
    toBottomVisible: readonly(toBottomVisible),
    autoScrollToBottom,
    resetToBottom: jumpToBottom,
    jumpToBottom,
  }
}
