// Assembles the slides that the agent is making from the fields that it sends.

import { isRecord, textOf } from '#shared/outside-values.ts'
import { filledText } from '#shared/read-fields.ts'
import type { LiveDeck } from '../session/types.ts'

type Fields = Readonly<Record<string, unknown>>

/** The state of one turn. `meta_data` describes the deck, and `file_contents` has an item for each slide. */
export type LiveSessionState = { meta_data?: Fields; file_contents?: readonly Fields[] }

const SLIDE_FIELD = /^session_state\.file_contents\[(\d+)\](?:\.(\w+))?$/
/** Protects the memory: the list grows up to the named slide, and the number could be wrong. */
const MAXIMUM_INDEX = 999

/** Changes the given state, but replaces the slides in it, so that views see which one has changed. */
export const applyLiveField = (
  state: LiveSessionState,
  fieldName: string,
  value: unknown,
  mode: 'set' | 'append' = 'set',
): LiveSessionState => {
  if (fieldName === 'session_state.meta_data' && isRecord(value)) state.meta_data = value
  const [, position, attribute] = SLIDE_FIELD.exec(fieldName) ?? []
  const index = Number(position)
  if (!(index <= MAXIMUM_INDEX)) return state

  const slides = [...(state.file_contents ?? [])]
  while (slides.length <= index) slides.push({})
  slides[index] = changeSlide(slides[index] ?? {}, attribute, value, mode)
  state.file_contents = slides
  return state
}

const changeSlide = (
  slide: Fields,
  attribute: string | undefined,
  value: unknown,
  mode: 'set' | 'append',
): Fields => {
  if (!attribute) return isRecord(value) ? value : slide
  if (attribute !== 'content') return { ...slide, [attribute]: value }
  return { ...slide, content: (mode === 'append' ? textOf(slide.content) : '') + textOf(value) }
}

/** Returns null until the deck has a name and a slide. */
export const extractLiveDeck = (
  { meta_data: metaData, file_contents: fileContents = [] }: LiveSessionState,
  isAsking: boolean,
): LiveDeck | null => {
  const deck = filledText(metaData?.current_deck)
  return metaData && deck && fileContents.length > 0 ? { deck, metaData, fileContents, isAsking } : null
}
