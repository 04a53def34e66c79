import type { AgentPaneFile, QevDeckRef } from '../session/types.ts'

/** A deck, or a document of pages, as a file on show. */
export const deckFile = (deck: QevDeckRef): AgentPaneFile => ({
  name: deck.title || deck.name,
  kind: 'qev-deck',
  _qevDeck: deck,
})
