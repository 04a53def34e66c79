// The data with which a viewer shows a deck while the agent is making it.

import { textOf } from '#shared/outside-values.ts'
import { wholeNumber, wireNumber } from '#shared/read-fields.ts'
import type { LiveDeck, QevDeckRef } from '../session/types.ts'
import { deckDirName } from './deck-paths.ts'
import { DEFAULT_SLIDE_SIZE } from './deck-payload.ts'

type Fields = Readonly<Record<string, unknown>>

export type LiveSlide = Readonly<{
  /** Stays the same while the slide is being written. */
  key: string
  /** Empty until the agent has written something. */
  html: string
  width: number
  height: number
  isFinished: boolean
  phase: string
}>

type SlideState = 'empty' | 'writing' | 'ready'
type DeckState = 'editing' | 'idle'

/** Whether the open file is the deck that the agent is working on. */
export const isLiveDeckActiveFor = (
  live: LiveDeck | null | undefined,
  shown: QevDeckRef | undefined,
): live is LiveDeck => Boolean(live?.isAsking && shown?.mode === 'slides' && shown.name === live.deck)

export const liveCanvasSize = ({ width, height }: Fields) => ({
  width: wireNumber(width) > 0 ? wireNumber(width) : DEFAULT_SLIDE_SIZE.width,
  height: wireNumber(height) > 0 ? wireNumber(height) : DEFAULT_SLIDE_SIZE.height,
})

export const mapLiveSlides = (fileContents: readonly Fields[], metaData: Fields): readonly LiveSlide[] => {
  const canvas = liveCanvasSize(metaData)
  // After a change of decks, slides of the previous one stay in the list until the new deck has as many.
  const isOwn = ({ file_path: path }: Fields): boolean =>
    [null, metaData.current_deck].includes(deckDirName(textOf(path)))
  return fileContents.slice(0, fileContents.findLastIndex(isOwn) + 1).map((item, index) => {
    const { content, width, height, is_finished, phase } = isOwn(item) ? item : {}
    const html = textOf(content)
    return {
      key: liveSlideKey(item, index),
      html: html.trim() && html,
      width: wireNumber(width) || canvas.width,
      height: wireNumber(height) || canvas.height,
      isFinished: Boolean(is_finished),
      phase: textOf(phase),
    }
  })
}

const liveSlideKey = ({ file_path: path }: Fields, index: number): string => textOf(path) || `${index}`

/** The slide that the agent is working on. It may not exist yet. */
export const liveShowIndex = (live: LiveDeck | null): number | null => {
  const index = wholeNumber(live?.metaData.show_index)
  return index !== undefined && index >= 0 ? index : null
}

export const deriveSlideState = (
  slide: LiveSlide | undefined,
  index: number,
  agentIndex: number | null,
  isRunning: boolean,
): SlideState => {
  if (!slide) return 'empty'
  if (slide.phase === 'ready' || slide.isFinished) return slide.html ? 'ready' : 'empty'
  if (slide.html) return isRunning ? 'writing' : 'ready'
  return isRunning && (slide.phase === 'writing' || index === agentIndex) ? 'writing' : 'empty'
}

export const deriveDeckState = (
  slides: readonly LiveSlide[],
  agentIndex: number | null,
  isRunning: boolean,
): DeckState => {
  const states = new Set(slides.map((slide, index) => deriveSlideState(slide, index, agentIndex, isRunning)))
  const isHalfDone = isRunning && states.has('ready') && states.has('empty')
  return states.has('writing') || isHalfDone ? 'editing' : 'idle'
}
