// Shows an answer of the agent beside a text field, to measure what its growth costs.

import '#renderer/styles/all.css'
import { createApp, h, shallowReactive } from 'vue'
import AssistantAnswer from '#renderer/agent/transcript/assistant-answer.vue'

const PIECES_PER_SECOND = 20

const answer = shallowReactive({ content: '', streaming: false })
document.body.innerHTML = '<input><div></div>'
createApp(() => h(AssistantAnswer, answer)).mount('div')

const nextFrame = () => new Promise(resolve => requestAnimationFrame(() => setTimeout(resolve)))

/** Shows a text, as the complete answer or as its beginning. A growing answer pauses after long work. */
const show = async (content: string, streaming: boolean): Promise<void> => {
  for (const text of ['', content]) {
    Object.assign(answer, { content: text, streaming })
    do await nextFrame()
    while ((document.querySelector('.part') !== null) !== (text !== ''))
  }
}

/** Shows the rest of a text in pieces, and returns how long each took to show. */
const streamRest = async (content: string, pieceCount: number): Promise<readonly number[]> => {
  const lags: number[] = []
  let waitingSince = 0
  const observer = new MutationObserver(() => {
    if (waitingSince > 0) lags.push(performance.now() - waitingSince)
    waitingSince = 0
  })
  observer.observe(document.body, { childList: true, characterData: true, subtree: true })
  const shownLength = answer.content.length
  const startedAt = performance.now()
  for (let piece = 1; piece <= pieceCount; piece++) {
    const dueAt = startedAt + (piece * 1000) / PIECES_PER_SECOND
    await new Promise(resolve => setTimeout(resolve, dueAt - performance.now()))
    answer.content = content.slice(0, shownLength + ((content.length - shownLength) * piece) / pieceCount)
    waitingSince ||= performance.now()
  }
  while (waitingSince > 0) await nextFrame()
  observer.disconnect()
  if (!document.body.textContent.includes('The last word')) throw new Error('The answer does not show')
  return lags
}

/** The longest time from a key press until the next frame. Short ones are not counted. */
let slowestKeyMs = 0
new PerformanceObserver(list => {
  for (const { name, duration } of list.getEntries())
    if (name === 'keydown') slowestKeyMs = Math.max(slowestKeyMs, duration)
}).observe({ type: 'event', durationThreshold: 16 } as PerformanceObserverInit)

Object.assign(window, { show, streamRest, readSlowestKey: () => slowestKeyMs })
