// Opens the feedback form. The picture of the window is taken before the form covers it.

import { nextTick, ref, shallowRef } from 'vue'
import { callMainPlain } from '#renderer/core/bridge.ts'
import { getLogger } from '#renderer/core/logger.ts'

const log = getLogger('FeedbackForm')

export const useFeedbackForm = () => {
  const isOpen = ref(false)
  const screenshot = shallowRef<string | null>(null)
  const timesAsked = ref(0)

  // A second click would take a picture of the form.
  let isOpening = false
  const open = async () => {
    if (isOpening) return
    isOpening = true
    // The menu that was clicked is still on the screen.
    await nextTick()
    await nextFrame()
    await nextFrame()
    const answer = await callMainPlain(main => main.feedback?.captureScreenshot())
    if (!answer.success) log.warn('[Shell] captureScreenshot failed', answer.error)
    screenshot.value = answer.success ? answer.data : null
    isOpen.value = true
    timesAsked.value++
    isOpening = false
  }
  const close = () => {
    isOpen.value = false
  }
  return { isOpen, screenshot, timesAsked, open, close }
}

const nextFrame = () => new Promise(resolve => requestAnimationFrame(resolve))
