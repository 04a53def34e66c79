import type { AgentPaneFile, QevDeckRef } from '../session/types.ts'

/** Describes a deck, or a document of pages, as a file that can be opened. */
export const deckFile = (deck: QevDeckRef): AgentPaneFile => ({
  name: deck.title || deck.name,
  kind: 'qev-deck',
  _qevDeck: deck,
})
