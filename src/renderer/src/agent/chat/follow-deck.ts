// Shows slides in the side pane while the agent makes them.

import { shallowRef, watch } from 'vue'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import { textOf } from '#shared/outside-values.ts'
import { wireNumber } from '#shared/read-fields.ts'
import { useNativeAgentShellStore } from '../agent-shell-store.ts'
import { deckFile } from '../decks/deck-file.ts'
import { deckDirName, deckFromWritePaths } from '../decks/deck-paths.ts'
import type { LiveDeck, QevDeckRef } from '../session/types.ts'
import type { CardContext, ChatContext, FileActions } from './chat-context.ts'

type Slides = readonly string[]

export const useLiveDeck = (
  { inputs, conversation, projectId }: Pick<ChatContext, 'inputs' | 'conversation' | 'projectId'>,
  openFile: FileActions['openFile'],
): Pick<CardContext, 'watchLive'> => {
  const shell = useNativeAgentShellStore()
  const { busy, liveDeck, deckWatch } = conversation
  /** The deck that was opened in this turn. If the user closes it, it stays closed until the turn ends. */
  let openedDeck: string | null = null
  /** The deck that the user has asked for while the agent still reports another one. */
  const wantedDeck = shallowRef<string | null>(null)
  let clicks = 0

  const open = (deck: Omit<QevDeckRef, 'mode' | 'projectId'>): void => {
    openedDeck = deck.name
    openFile(deckFile({ mode: 'slides', projectId: projectId.value ?? '', ...deck }))
  }

  const getShownDeck = (name: string): QevDeckRef | null => {
    const shown = shell.paneFile?._qevDeck
    return shown?.mode === 'slides' && shown.name === name ? shown : null
  }

  /** Adds new slides to the open deck. When the turn ends, the saved slides replace the live ones. */
  const keepUpToDate = (live: LiveDeck): void => {
    const shown = getShownDeck(live.deck)
    if (!shown) return
    const { slides: written, width, height } = describe(live)
    const slides = mergeSlides(shown.slides ?? [], written)
    const changed = { ...shown, slides, width: width || shown.width, height: height || shown.height }
    const isSame =
      slides.length === shown.slides?.length &&
      changed.width === shown.width &&
      changed.height === shown.height
    if (!isSame && shell.paneFile) shell.paneFile = { ...shell.paneFile, _qevDeck: changed }
  }

  const follow = (): void => {
    const live = liveDeck.value
    if (!busy.value) wantedDeck.value = null
    if (!busy.value || !live) {
      openedDeck = null
      return
    }
    keepUpToDate(live)
    const isWanted = wantedDeck.value === live.deck
    if (isWanted) wantedDeck.value = null
    else if (wantedDeck.value || openedDeck === live.deck) return
    if (getShownDeck(live.deck)) {
      openedDeck = live.deck
      return
    }
    open(describe(live))
    if (!isWanted) track('ai_agent_deck_live_auto_opened', { deck: live.deck })
  }
  if (!inputs.embedded) watch([liveDeck, busy, wantedDeck], follow)

  return {
    async watchLive({ agent, deck: named, slides }) {
      const live = liveDeck.value
      const deck = named || live?.deck
      if (!deck) return
      const click = ++clicks
      const isLive = live?.deck === deck
      track('ai_agent_subtask_watch_live', { agent: agent || 'unknown' })
      wantedDeck.value = busy.value && !isLive ? deck : null
      open(isLive ? describe(live) : { name: deck, title: deck, slides, width: 0, height: 0 })
      if (wantedDeck.value && !(await deckWatch(deck)) && click === clicks) wantedDeck.value = null
    },
  }
}

const describe = ({ deck, metaData, fileContents }: LiveDeck) => {
  // After a change of decks, the list still contains slides of the previous one.
  const paths = fileContents
    .map(({ file_path }) => textOf(file_path))
    .filter(path => deckDirName(path) === deck)
  return {
    name: deck,
    title: textOf(metaData.title) || deck,
    slides: deckFromWritePaths(paths)?.slides ?? [],
    width: wireNumber(metaData.width),
    height: wireNumber(metaData.height),
  }
}

/**
 * Adds new slides in order. The agent may have written only some of the deck's slides in this turn, so each new one goes
 * before its successor if that is already there.
 */
const mergeSlides = (shown: Slides, written: Slides): Slides =>
  written.reduceRight((slides, slide, index) => {
    if (slides.includes(slide)) return slides
    const next = slides.indexOf(written[index + 1] ?? '')
    return slides.toSpliced(next < 0 ? slides.length : next, 0, slide)
  }, shown)
