/*
 * Plays a scripted turn in which four slides are put on a canvas one at a time and saved as files,
 * then rendered, and then a single slide is replaced and the deck rendered again. Both versions go
 * by the same deck name, and only the content and the revision number, 1 and then 2, tell them
 * apart.
 */
import type { Scene } from '../../agent/scene.ts'
import { renderedSlides, type SampleDeck, slideFiles } from '../slides.ts'

const TIDE_CURVE =
  '<svg viewBox="0 -10 1000 320" width="1000"><path d="M0 150 C 125 -50 125 -50 250 150 S 375 350 500 150 S 625 -50 750 150 S 875 350 1000 150" fill="none" stroke="#2a7f9e" stroke-width="12"/></svg>'

const DECK: SampleDeck = {
  name: 'Opening evening',
  slides: [
    ['The footbridge opens', 'Thursday, at high tide'],
    ['When the boats come', TIDE_CURVE],
    ['Who speaks', 'Priya for the city, Grace for the harbour, and nobody longer than five minutes'],
    ['If it rains', 'We meet under the crane. The band plays anyway.'],
  ],
}
const CORRECTED_SLIDE = 2
/**
 * `with` copies the list before it replaces index 2, the third slide, so DECK keeps its first
 * wording for the next time the scene plays.
 */
const CORRECTED: SampleDeck = {
  ...DECK,
  slides: DECK.slides.with(CORRECTED_SLIDE, ['Who speaks', 'Grace first, then Priya. Five minutes each.']),
}

/** Writes slide after slide while the user watches, shows the deck, and then corrects one slide. */
const deck: Scene = {
  name: 'deck',
  async play(agent) {
    const { projectId } = agent
    const canvas = agent.openDeck(DECK.name)
    const write = async (version: SampleDeck, index: number) => {
      const file = slideFiles(version)[index]
      // An index for which slideFiles has no file is skipped without an error.
      if (!file) return
      await canvas.writeSlide(index, file.content)
      await agent.callTool('write', { filePath: file.path, content: file.content }, () => {
        agent.save([file])
        return 'Wrote the file.'
      })
    }
    const show = (version: SampleDeck, rev: number) =>
      agent.callTool('render_slides', { deck: DECK.name }, () => renderedSlides(projectId, version, rev))

    await agent.say('I make four slides for the opening. You can watch me.')
    // Waiting for each write keeps the slides in order, from index 0 to 3.
    for (const index of DECK.slides.keys()) await write(DECK, index)
    await show(DECK, 1)
    await agent.say('Grace wants to speak first. I change that slide.')
    await write(CORRECTED, CORRECTED_SLIDE)
    await show(CORRECTED, 2)
    await agent.say('The slides are ready.')
  },
}

export default deck
