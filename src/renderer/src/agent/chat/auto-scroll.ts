// Keeps a transcript at its end while an answer grows, until the user scrolls up, opens a card or selects text in it.

import { useEventListener } from '@vueuse/core'
import { nextTick, type Ref, readonly, ref, watch } from 'vue'

const STICK_THRESHOLD_PX = 40
const KEYS_UP: readonly string[] = ['ArrowUp', 'PageUp', 'Home']

const isAtEndOf = ({ scrollTop, scrollHeight, clientHeight }: HTMLElement): boolean =>
  scrollHeight - clientHeight - scrollTop <= STICK_THRESHOLD_PX

export const useChatAutoScroll = (container: Readonly<Ref<HTMLElement | null | undefined>>) => {
  /** Whether to offer a way back to the end. */
  const toBottomVisible = ref(false)
  let userScrolled = false
  let hasSelection = false
  /** The wheel or a key was used last to go up. That counts also in small steps, and while the answer grows. */
  let isGoingUp = false
  let lastContentHeight = 0
  /** Where the view was put last, until it has scrolled there. */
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
    const element = currentTarget as HTMLElement
    const { scrollTop, scrollHeight } = element
    const isOwn = scrollTop === ownOffset
    const growth = scrollHeight - lastContentHeight
    const isAtEnd = isAtEndOf(element)
    ownOffset = undefined
    lastContentHeight = scrollHeight
    // Content that changes can move the view by itself, but what grows never moves it to its end.
    if (!isOwn && isGoingUp && growth >= 0) userScrolled = true
    else if (!isOwn && (growth === 0 || (growth > 0 && isAtEnd))) userScrolled = !isAtEnd
    showButton()
  }
  useEventListener(container, 'scroll', onScroll, { passive: true })
  const onWheel = ({ deltaY }: WheelEvent): void => {
    isGoingUp = deltaY < 0 && container.value?.scrollTop !== 0
  }
  useEventListener(container, 'wheel', onWheel, { passive: true })
  // The scrollbar goes both ways.
  useEventListener(container, 'pointerdown', () => {
    isGoingUp = false
  })
  // After a click on the text no element has the focus.
  useEventListener(document, 'keydown', ({ key, target }) => {
    const isHere = target === document.body || container.value?.contains(target as Node)
    isGoingUp = KEYS_UP.includes(key) && isHere === true
  })

  /** What the user opens is read from its beginning, until it is closed again. */
  const stayAt = async (toggle: Element): Promise<void> => {
    await nextTick()
    // A field that has opened has the focus now. With the end in view, its buttons show too.
    if (!container.value || toggle !== document.activeElement) return
    userScrolled = !isAtEndOf(container.value)
    showButton()
  }
  useEventListener(container, 'click', ({ target }) => {
    const toggle = target instanceof Element && target.closest('[aria-expanded]')
    if (toggle) void stayAt(toggle)
  })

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
    // No event tells that the selected text has been replaced.
    hasSelection &&= isTextSelected()
    if (!element || userScrolled || hasSelection) return
    element.scrollTo({ top: element.scrollHeight, behavior: 'instant' })
    ownOffset = element.scrollTop
    lastContentHeight = element.scrollHeight
    toBottomVisible.value = false
  }

  /** Follows again, whatever the user has done. */
  const jumpToBottom = (): void => {
    userScrolled = false
    hasSelection = false
    isGoingUp = false
    autoScrollToBottom()
  }

  return {
    toBottomVisible: readonly(toBottomVisible),
    autoScrollToBottom,
    resetToBottom: jumpToBottom,
    jumpToBottom,
  }
}
